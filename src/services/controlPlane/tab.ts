/** AI autocomplete in the code editor, and what is told about the suggestions. */
import { loadSettings } from "../settings/appSettings.ts";
import { cloudRequest, sendCloudRequest } from "./client.ts";

/** A suggestion that was shown (`accepted` false) or taken. */
export interface TabCompletionEvent {
  accepted: boolean;
  latency_ms: number;
  language: string;
  prefix_len: number;
  suggestion_len: number;
  /** Code: leaves the machine only with the user's consent. */
  prefix: string;
  suggestion: string;
}

const strictFlag = () => (loadSettings().privacyStrict ? { privacy_strict: true } : {});

/** null when there is no suggestion, for whatever reason. */
export async function tabComplete(
  prefix: string,
  suffix: string,
  language: string,
  signal?: AbortSignal,
  maxTokens = 64,
): Promise<{ text: string } | null> {
  const body = { prefix, suffix, language, max_tokens: maxTokens, ...strictFlag() };
  return cloudRequest<{ text: string }>("/v1/tab/complete", {
    method: "POST",
    body,
    signal,
    transport: fetch,
  }).catch(() => null);
}

export function reportTabEvent({ prefix, suggestion, ...event }: TabCompletionEvent): void {
  const { privacyMode, privacyStrict, contributeTrainingData } = loadSettings();
  if (privacyMode === "ghost") return;
  const code = contributeTrainingData && !privacyStrict ? { prefix, suggestion } : {};
  const body = { ...event, ...strictFlag(), ...code };
  sendCloudRequest("/v1/tab/event", { method: "POST", body, transport: fetch }).catch(() => {});
}
