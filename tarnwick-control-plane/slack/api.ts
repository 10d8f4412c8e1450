/** What the control plane asks of Slack. */
import { escapeHtmlText } from "../../src/lib/escapeHtml.ts";
import { failure, isBusy, PassingFailure } from "../shared/errors.ts";
import { splitText } from "../shared/splitText.ts";

const PATIENCE_MS = 15_000;

const MAX_TEXT = 3900;

/** The messages that a text becomes. As it stands, “<!channel>” would call everybody. */
export const textsForSlack = (text: string): string[] => splitText(text, MAX_TEXT).map(escapeHtmlText);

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
    throw new PassingFailure(502, "Slack can't be reached. Try again.");
  });
  if (isBusy(reply.status)) {
    const reason = `Slack is busy (${reply.status}). Try again in a while.`;
    throw new PassingFailure(502, reason, reply.headers.get("retry-after"));
  }
  const body = (await reply.json().catch(() => ({}))) as T & { ok?: boolean; error?: string };
  if (!body.ok) throw failure(502, `Slack refused this (${body.error ?? reply.status}).`);
  return body;
}
