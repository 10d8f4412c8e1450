/** What the control plane asks of Slack. */
import { failure } from "../shared/errors.ts";

const PATIENCE_MS = 15_000;

/** Reading calls take forms only, the others take them too. Fails with Slack's own reason. */
export async function callSlack<T extends object>(
  api: string,
  method: string,
  fields: Record<string, string | undefined>,
  token?: string,
): Promise<T> {
  const given = Object.entries(fields).filter((field): field is [string, string] => field[1] !== undefined);
  const reply = await fetch(`${api}/${method}`, {
    method: "POST",
    headers: token ? { authorization: `Bearer ${token}` } : {},
    body: new URLSearchParams(given),
    signal: AbortSignal.timeout(PATIENCE_MS),
  }).catch(() => {
    throw failure(502, "Slack can't be reached. Try again.");
  });
  const body = (await reply.json().catch(() => ({}))) as T & { ok?: boolean; error?: string };
  if (!body.ok) throw failure(502, `Slack refused this (${body.error ?? reply.status}).`);
  return body;
}
