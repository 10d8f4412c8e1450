/*
 * Makes one HTTP request and throws passing trouble as `PassingFailure`; any other status,
 * refusals included, is returned for the caller to judge.
 */
import { isBusy, PassingFailure } from "./errors.ts";

const PATIENCE_MS = 15_000;

/** A call to a service that carries messages, whose answer is JSON. */
export async function callService<T>(
  name: string,
  url: string,
  init: RequestInit,
): Promise<{ ok: boolean; status: number; body: T }> {
  // Standing after `...init`, this signal replaces one the caller passes.
  const reply = await fetch(url, { ...init, signal: AbortSignal.timeout(PATIENCE_MS) }).catch(() => {
    throw new PassingFailure(502, `${name} can't be reached. Try again.`);
  });
  if (isBusy(reply.status)) {
    const reason = `${name} is busy (${reply.status}). Try again in a while.`;
    throw new PassingFailure(502, reason, reply.headers.get("retry-after"));
  }
  // An unreadable body, or one cut off by the timeout, becomes {}: even with `ok` true, fields of
  // T may be missing.
  const body = (await reply.json().catch(() => ({}))) as T;
  return { ok: reply.ok, status: reply.status, body };
}
