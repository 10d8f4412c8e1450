/** One way to every answer, whether the model runs in the cloud or on this computer. */
import type { ChatBody } from "../../lib/modelChat/concessions.ts";
import { loadedModelsAt, loadedWindows, windowIn } from "../../lib/modelChat/listedModels.ts";
import { mannersOf } from "../../lib/modelChat/manners.ts";
import { type AnsweringServer, requestAnswer } from "../../lib/modelChat/requestAnswer.ts";
import { withLessBefore } from "../../lib/modelChat/saidBefore.ts";
import { reasonInBody } from "../../lib/modelChat/serverError.ts";
import { streamChat } from "../controlPlane/chat.ts";
import { modelRequestParams } from "../models/index.ts";
import { isLocalModelId, parseLocalModelId } from "./modelIds.ts";
import { listModels } from "./servers.ts";

export interface CompletionMessage {
  role: "system" | "user" | "assistant";
  content: string;
}

type TextStream = AsyncGenerator<string, void, undefined>;

export interface ReplyListener {
  /** Told who really answers, where the cloud chooses. */
  onServed?: (modelId: string) => void;
  /** What came so far were the model's thoughts: the answer begins anew. */
  onRetracted?: (() => void) | undefined;
}

export function streamChatReply(
  modelId: string,
  messages: CompletionMessage[],
  signal?: AbortSignal,
  { onServed, onRetracted }: ReplyListener = {},
): TextStream {
  // A local id is settled here, before the cloud is asked at all. `onServed` isn't handed on, so
  // it is never called for a local model.
  if (isLocalModelId(modelId)) return streamFromThisComputer(modelId, messages, { signal, onRetracted });
  return streamChat(messages, [], signal, {
    model: modelRequestParams(modelId),
    // An empty or missing `model` in the meta is passed over, so the listener is told only real
    // names.
    onMeta: ({ model }) => model && onServed?.(model),
    onRetracted,
  });
}

async function* streamFromThisComputer(
  modelId: string,
  messages: CompletionMessage[],
  options: LocalOptions,
): TextStream {
  const local = parseLocalModelId(modelId);
  // Thrown inside a generator: the caller gets the error when it asks for the first text, not when
  // it calls `streamChatReply`.
  if (!local) throw new Error("Local models must run on this computer (localhost).");
  yield* streamLocalCompletion(local, messages, options);
}

/** The name in what is said of a failure. */
const NAME = "The local model";

function localServer(base: string): AnsweringServer<LocalRequest> {
  const manners = mannersOf(base);
  return {
    name: NAME,
    manners,
    complete(request, signal) {
      const headers = { "content-type": "application/json" };
      const send = (body: string) =>
        fetch(`${base}/chat/completions`, { method: "POST", headers, body, signal });
      // The callback turns a failed reply into a reason and an error for the user. With status 500
      // and the reason "out of memory", the sentence is "The local model didn't answer (500): out
      // of memory"; without a reason, it ends in "(500). Is it still running?".
      return manners.concessions.ask(request as unknown as ChatBody, send, async (reply) => {
        const reason = reasonInBody(await reply.text());
        const sentence = `${NAME} didn't answer (${reply.status})`;
        return {
          reason,
          error: new Error(reason ? `${sentence}: ${reason}` : `${sentence}. Is it still running?`),
        };
      });
    },
    async seenTokens(model) {
      // null means that no list has been kept yet. An empty list isn't kept either, so the next
      // call asks the server again; once there is one, it is reused.
      const listed = manners.loadedModels === null ? await listModels(base) : [];
      if (listed.length > 0) manners.loadedModels = loadedModelsAt(listed);
      return windowIn(await loadedWindows(base, manners.loadedModels), model);
    },
  };
}

interface LocalRequest {
  model: string;
  stream: true;
  temperature?: number | undefined;
  messages: CompletionMessage[];
}

interface LocalOptions extends Pick<ReplyListener, "onRetracted"> {
  signal?: AbortSignal | undefined;
  temperature?: number;
}

/**
 * Talks to one local server and yields only the text of its answer. Without a signal from the
 * caller, a fresh one that nothing aborts takes its place, since `requestAnswer` and the fetch are
 * given one either way.
 */
export async function* streamLocalCompletion(
  { base, model }: { base: string; model: string },
  messages: CompletionMessage[],
  { signal = new AbortController().signal, temperature, onRetracted }: LocalOptions,
): TextStream {
  const request: LocalRequest = { model, stream: true, temperature, messages };
  const options = { endsSilently: true, shorten: withLessBefore<LocalRequest> };
  for await (const part of await requestAnswer(localServer(base), request, signal, () => {}, options)) {
    // Text that was already yielded can't be taken back. A caller that shows it must drop what it
    // has when `onRetracted` is called, or the thoughts stay in front of the answer. Parts that
    // are neither a retraction nor text are skipped.
    if ("retracted" in part) onRetracted?.();
    else if ("text" in part) yield part.text;
  }
}
