import { isRecord, recordOf } from "./isRecord.ts";
import { parseJsonc } from "./jsonc.ts";

const MAX_DEPTH = 8;

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** Null for what is no JSON. */
function parseTheme(text: string): unknown {
  try {
    return parseJsonc(text);
  } catch {
    return null;
  }
}

/**
 * A colour theme's text with the colours of the files that it builds on. `read` gets a path as the including file writes it,
 * and that file's own path; null for what can't be read.
 */
export function joinTheme(
  text: string,
  file: string,
  read: (path: string, from: string) => { text: string; file: string } | null,
  depth = MAX_DEPTH,
): string {
  const own = parseTheme(text);
  if (!isRecord(own) || typeof own.include !== "string" || depth === 0) return text;
  const found = read(own.include, file);
  if (!found) return text;
  const base = recordOf(parseTheme(joinTheme(found.text, found.file, read, depth - 1)));
  return JSON.stringify({
    ...own,
    colors: { ...recordOf(base.colors), ...recordOf(own.colors) },
    tokenColors: [...listOf(base.tokenColors), ...listOf(own.tokenColors)],
  });
}
