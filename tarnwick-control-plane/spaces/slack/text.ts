/*
 * Turns Slack's markup into plain text: marks in angle brackets, codes for emoji and escaped
 * signs.
 */
import { nameToEmoji } from "gemoji";
import type { SlackMessage } from "./records.ts";

const ENTITIES: Record<string, string> = { "&lt;": "<", "&gt;": ">", "&amp;": "&" };

/** What a message says, with names in place of ids and plain links. */
export function plainText(message: SlackMessage, nameOf: (userId: string) => string): string {
  const { text, attachments, files } = message;
  // Attachments speak only for a message without a text of its own.
  const spoken = text || attachments.map((part) => part.text || part.fallback || part.title).join("\n");
  const links = files.map(({ name, permalink }) => [name, permalink].filter(Boolean).join(": "));
  return plainWords([spoken, ...links].filter(Boolean).join("\n"), nameOf);
}

export const plainWords = (text: string, nameOf: (userId: string) => string): string =>
  text
    .replace(/<([^<>]+)>/g, (_mark, inner: string) => readMark(inner, nameOf))
    .replace(
      /:([\w+-]+):(?::skin-tone-\d:)?/g,
      (mark, name: string) => (Object.hasOwn(nameToEmoji, name) && nameToEmoji[name]) || mark,
    )
    .replace(/&(lt|gt|amp);/g, (entity) => ENTITIES[entity] ?? entity);

/** `@U123`, `#C123|general`, `!here`, `!subteam^S1|@ops`, `https://example.org|our page` */
function readMark(mark: string, nameOf: (userId: string) => string): string {
  const [target = "", label = ""] = mark.split("|", 2);
  const id = target.slice(1);
  if (target.startsWith("@")) return `@${label || nameOf(id)}`;
  if (target.startsWith("#")) return `#${label || id}`;
  if (target.startsWith("!")) return label || `@${id.split("^")[0]}`;
  const address = target.replace(/^mailto:/, "");
  return !label || address.endsWith(label) ? address : `${label} (${address})`;
}
