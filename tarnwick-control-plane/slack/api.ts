/** What the control plane asks of Slack. */
import { escapeHtmlText } from "../../src/lib/escapeHtml.ts";
import { callService } from "../shared/callService.ts";
import { failure, PassingFailure } from "../shared/errors.ts";
import { splitText } from "../shared/splitText.ts";

/** Told with status 200. */
const TEMPORARY = ["ratelimited", "service_unavailable", "internal_error", "fatal_error", "request_timeout"];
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
  const { status, body } = await callService<T & { ok?: boolean; error?: string }>(
    "Slack",
    `${api}/${method}`,
    {
      method: "POST",
      headers: token ? { authorization: `Bearer ${token}` } : {},
      body: new URLSearchParams(given),
    },
  );
  const refusal = `Slack refused this (${body.error ?? status}).`;
  if (TEMPORARY.includes(body.error ?? "")) throw new PassingFailure(502, refusal);
  if (!body.ok) throw failure(502, refusal);
  return body;
}
