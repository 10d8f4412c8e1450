/*
 * Posts the conversation to the gateway and returns the reply as one string. The stream of events
 * is read to its end before it is parsed, so callers get no partial text, and a refusal becomes an
 * error worded for the user.
 */
import { createSseParser } from "../../src/lib/sse.ts";
import { fetchOrExplain } from "../fetchGuard.ts";
import type { OperatorMessage } from "./operatorCore.ts";

export interface GatewayOptions {
  base: string;
  token: string;
  /** Fields that choose the model. */
  model: Record<string, unknown>;
}

/** The model's whole reply to the conversation. */
export async function chat(
  options: GatewayOptions,
  messages: OperatorMessage[],
  cancel: AbortSignal,
): Promise<string> {
  const response = await fetchOrExplain(`${options.base}/v1/chat`, {
    method: "POST",
    headers: { "content-type": "application/json", authorization: `Bearer ${options.token}` },
    body: JSON.stringify({ ...options.model, messages }),
    signal: cancel,
  });
  if (!response.ok || !response.body) {
    const { status } = response;
    // An error body that isn't JSON counts as one without detail, so the status is still reported.
    const { detail } = (await response.json().catch(() => ({}))) as { detail?: string };
    if (status === 402) throw new Error("You're out of usage for this model.");
    throw new Error(`The model didn't answer (${status})${detail ? `: ${detail}` : "."}`);
  }
  const parser = createSseParser({ acceptUnclosed: true, throwOnError: true });
  const events = [...parser.push(await response.text()), ...parser.end()];
  // What came before it were the model's thoughts.
  const start = events.findLastIndex(({ kind }) => kind === "retract") + 1;
  // For the events "a", retract, "b", "c" the start is 2 and the result "bc". Without a retract
  // the index is -1, the start 0, and everything is kept.
  return events
    .slice(start)
    .map(({ delta }) => (typeof delta === "string" ? delta : ""))
    .join("");
}
