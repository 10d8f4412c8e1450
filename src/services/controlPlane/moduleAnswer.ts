import type { SseEvent } from "../../lib/sse.ts";
import { CloudError, type ModuleSentences, moduleErrorText, sendCloudRequest } from "./client.ts";
import { sseDeltas } from "./sseDeltas.ts";

interface ModuleQuestion {
  body: object;
  signal: AbortSignal;
  /** What the module says of refusals. */
  sentences: ModuleSentences;
  /** What is said when the answer breaks off; the reason may be "". */
  brokenText(reason: string): string;
  /** Told of whatever comes beside the text: sources, proposed actions. */
  onEvent?: (event: SseEvent) => void;
}

/**
 * What a model answers in a team module, piece by piece. Whoever leaves by the signal stops the model. What came
 * before a failure stays; the failure is thrown at the end.
 */
export async function* streamModuleAnswer(
  path: string,
  { body, signal, sentences, brokenText, onEvent }: ModuleQuestion,
): AsyncGenerator<string, void, undefined> {
  const errorText = moduleErrorText(sentences);
  // The shell's fetch would hand over the whole answer at its end.
  const reply = await sendCloudRequest(path, { method: "POST", body, signal, errorText, transport: fetch });
  let reason: string | null = null;
  yield* sseDeltas(reply, signal, (event) => {
    if (event.kind === "error") reason = typeof event.error === "string" ? event.error : "";
    else onEvent?.(event);
  });
  if (reason !== null) throw new CloudError(brokenText(reason), 502);
}
