import { createHmac } from "node:crypto";
import { failure } from "../shared/errors.ts";
import { isSameText } from "../shared/isSameText.ts";

/** A recorded request is worth nothing later. */
const MAX_AGE_S = 300;

/** Fails unless Slack itself has sent the request. */
export function requireFromSlack(
  { header, body }: { header(name: string): string | undefined; body: string },
  signingSecret: string,
): void {
  const time = header("x-slack-request-timestamp") ?? "";
  const expected = `v0=${createHmac("sha256", signingSecret).update(`v0:${time}:${body}`).digest("hex")}`;
  const isFresh = Math.abs(Date.now() / 1000 - Number(time)) < MAX_AGE_S;
  if (!isFresh || !isSameText(expected, header("x-slack-signature") ?? ""))
    throw failure(403, "This request doesn't come from Slack.");
}
