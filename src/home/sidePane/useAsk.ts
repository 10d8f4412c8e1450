/*
 * Holds the Ask conversation and runs its requests. `ask` adds the question and an empty answer,
 * gathers the context, then streams the reply into that answer by its id, along with thoughts,
 * metrics or a problem. Each request has its own AbortController, kept both in state, for the Stop
 * button, and in a ref, for code that outlives a render. Callers should start a question only when
 * none is streaming, as `ask` itself doesn't check.
 */
import { useEffect, useRef, useState } from "react";
import { hasContextMentions } from "../../agents/context/index.ts";
import type { SourceFile } from "../../lib/codeSymbols.ts";
import { plainFailure } from "../../lib/plainFailure.ts";
import {
  type ChatContentPart,
  type ChatReplyMeta,
  type ChatStreamOptions,
  streamChat,
} from "../../services/controlPlane/index.ts";
import { buildMessageContent, type ImageAttachment } from "../../services/images.ts";
import { modelLabelForServedId, modelRequestParams, resolveModel } from "../../services/models/index.ts";
import { loadSettings } from "../../services/settings/appSettings.ts";
import { buildAskContext } from "./askContext.ts";

export interface AnswerMetrics {
  model: string;
  provider?: string | undefined;
  /** Milliseconds. */
  firstToken: number;
  total: number;
}

export interface AskMessage {
  id: number;
  role: "user" | "assistant";
  /**
   * Only a question can be a list of parts. An answer starts as an empty string and grows by
   * appending, which would garble a list.
   */
  content: string | ChatContentPart[];
  /** Who answered. */
  label?: string;
  thinking?: string;
  /** Absent while the thought goes on. */
  thoughtSeconds?: number;
  metrics?: AnswerMetrics;
  /** Why there is no answer, or only a part of one. */
  problem?: string;
}

export interface AskChoices {
  modelId: string;
  effort: string;
  maxMode: boolean;
  setModel(id: string): void;
}

/** A conversation about the code: it lives as long as the pane. */
export function useAsk(openFiles: () => Promise<SourceFile[]>) {
  const [messages, setMessages] = useState<readonly AskMessage[]>([]);
  const [status, setStatus] = useState("");
  const [notice, setNotice] = useState("");
  // Not null while a request counts as running; this alone decides `isStreaming`.
  const [request, setRequest] = useState<AbortController | null>(null);
  const lastId = useRef(0);
  // The newest controller, readable from the unmount cleanup and from a request that is ending,
  // where the state would be that of an old render.
  const running = useRef<AbortController>(undefined);
  useEffect(() => () => running.current?.abort(), []);

  // Returns the message with its id at once, because the new state can't be read before the next
  // render.
  const add = (message: Omit<AskMessage, "id">): AskMessage => {
    lastId.current += 1;
    const added = { ...message, id: lastId.current };
    setMessages((now) => [...now, added]);
    return added;
  };
  // Works on the newest state, not on that of the render, so pieces arriving in quick succession
  // build on one another.
  const change = (id: number, by: (message: AskMessage) => Partial<AskMessage>) =>
    setMessages((now) =>
      now.map((message) => (message.id === id ? { ...message, ...by(message) } : message)),
    );

  const ask = async (text: string, images: ImageAttachment[], choices: AskChoices) => {
    const own = new AbortController();
    running.current = own;
    setRequest(own);
    const { modelId, setModel } = choices;
    const question = add({ role: "user", content: buildMessageContent(text, images) });
    const answer = add({ role: "assistant", content: "", label: resolveModel(modelId).label });
    const started = performance.now();
    // Zero means that nothing has arrived yet; `||=` then keeps the time of the first piece only.
    let firstToken = 0;
    let meta: ChatReplyMeta = {};
    let switched = false;
    const options: ChatStreamOptions = {
      model: modelRequestParams(modelId),
      autoMode: resolveModel(modelId).tier === "auto",
      maxMode: choices.maxMode,
      reasoningEffort: choices.effort,
      onMeta: (next) => {
        meta = next;
      },
      // Pieces of the thought are appended. The last one brings the duration, rounded to seconds
      // but at least 1: 2600 ms give 3, and 400 ms give 1 instead of 0.
      onThinking: (thought) =>
        change(answer.id, ({ thinking = "" }) => ({
          thinking: thinking + thought.text,
          ...(thought.done && {
            thoughtSeconds: Math.max(1, Math.round((thought.durationMs ?? 0) / 1000)),
          }),
        })),
      // Takes back the text so far; later pieces start again from the empty string.
      onRetracted: () => change(answer.id, () => ({ content: "" })),
      onModelSwitch: ({ requested, reason }) => {
        switched = true;
        change(answer.id, () => ({ label: "Auto" }));
        // Changes the selection itself, so the next question goes to Auto as well.
        setModel("auto");
        const asked = modelLabelForServedId(requested) ?? requested;
        setNotice(`Auto answered in place of ${asked}, and is selected now. ${reason}`.trim());
      },
    };
    try {
      if (hasContextMentions(text)) setStatus("Gathering @context…");
      const context = await buildAskContext(text, await openFiles());
      // Gathering the context takes no signal, so a stop during it is noticed only here, before
      // anything is sent.
      if (own.signal.aborted) throw own.signal.reason;
      setStatus("");
      // `messages` is the list from before this question, hence the question is added by hand.
      // Messages without content, such as an answer that failed before its first piece, are left
      // out; `length` serves strings and lists alike.
      const sent = [...messages, question]
        .filter(({ content }) => content.length > 0)
        .map(({ role, content }) => ({ role, content }));
      for await (const delta of streamChat(sent, context, own.signal, options)) {
        firstToken ||= performance.now() - started;
        change(answer.id, ({ content }) => ({ content: `${content}${delta}` }));
      }
      // If the stream merely ends when aborted, this still leads to the catch block, so a cut
      // answer doesn't pass as a complete one.
      own.signal.throwIfAborted();
      if (loadSettings().showMetrics) {
        // After a switch the reported model is ignored, and the metrics name the label, "Auto".
        const served = switched ? undefined : meta.model;
        const model = served && (modelLabelForServedId(served) ?? served);
        change(answer.id, ({ label = "" }) => ({
          metrics: {
            model: model || label,
            provider: meta.provider,
            firstToken: Math.round(firstToken),
            total: Math.round(performance.now() - started),
          },
        }));
      }
    } catch (error) {
      // An abort is given no reason, as no failure lies behind it.
      const reason = own.signal.aborted ? "" : ` ${plainFailure(error)}`;
      change(answer.id, () => ({ problem: `Chat request failed.${reason}` }));
    } finally {
      // A thought that was cut off goes on no more.
      change(answer.id, ({ thinking, thoughtSeconds }) =>
        thinking && thoughtSeconds === undefined ? { thoughtSeconds: 1 } : {},
      );
      // After a stop the next question may start while this one is still winding down. Without the
      // check, the old request would clear the new one's status and its Stop button.
      if (running.current === own) {
        setStatus("");
        setRequest(null);
      }
    }
  };

  return {
    messages,
    status,
    notice,
    dismissNotice: () => setNotice(""),
    isStreaming: request !== null,
    ask,
    /** An answer of the application itself. */
    tell: (content: string) => void add({ role: "assistant", content, label: "Tarnwick" }),
    stop() {
      request?.abort();
      // Set at once, so the composer can send again without waiting for the stream to end.
      setRequest(null);
    },
  };
}
