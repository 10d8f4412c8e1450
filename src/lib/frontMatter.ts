/** Markdown files that begin with flat "key: value" lines between two lines of dashes. */
export interface FrontMatter {
  data: Record<string, string>;
  /** What follows the block, trimmed; the whole text as it is when there is none. */
  body: string;
}

const BLOCK = /^\s*---[ \t]*\r?\n([\s\S]*?)\r?\n---(?:\r?\n)?([\s\S]*)$/;
const ENTRY = /^\s*([A-Za-z_][\w-]*)\s*:\s*(.*)$/;

export function parseFrontMatter(text: string): FrontMatter {
  const [, header, body = ""] = BLOCK.exec(text) ?? [];
  if (header === undefined) return { data: {}, body: text };
  const entries = header.split(/\r?\n/).flatMap((line) => {
    const [, key, value = ""] = ENTRY.exec(line) ?? [];
    return key ? [[key, value.replace(/^["']/, "").replace(/["']$/, "").trim()]] : [];
  });
  return { data: Object.fromEntries(entries) as Record<string, string>, body: body.trim() };
}

/** A list on one line, separated by commas. */
export const listEntry = (value: string | undefined): string[] =>
  (value ?? "")
    .split(",")
    .map((item) => item.trim())
    .filter(Boolean);
