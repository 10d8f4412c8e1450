import { messageOf } from "./messageOf.ts";

/** "<operation> failed: <status> <reply>", as the clients of the services report a refusal. */
const REFUSAL = /\b[a-z]\w*(?: \w+){0,2} failed: (\d{3})\b\s*(.*)$/s;
const DISK_FULL = /(?:\bENOSPC\b|database or disk is full).*$/s;

const SENTENCES: Record<string, string> = {
  401: "You are signed out. Sign in, then try again.",
  403: "This isn't allowed.",
  404: "It isn't there any more.",
  409: "It has changed meanwhile. Look again, then try once more.",
  413: "It is too large.",
  429: "That was too much at once. Wait a moment, then try again.",
};
const UNKNOWN = "Something went wrong. Try again in a moment.";

function sentenceIn(reply: string): string {
  try {
    const { detail, error } = JSON.parse(reply) as { detail?: unknown; error?: unknown };
    return [detail, error].find((text): text is string => typeof text === "string") ?? "";
  } catch {
    return reply.startsWith("<") ? "" : reply.trim();
  }
}

/** What went wrong, in words for people: without names of functions and numbers of replies. */
export function plainFailure(error: unknown): string {
  return messageOf(error)
    .replace(
      REFUSAL,
      (_all, status: string, reply: string) => sentenceIn(reply) || (SENTENCES[status] ?? UNKNOWN),
    )
    .replace(DISK_FULL, "The disk is full. Make room on it, then try again.");
}
