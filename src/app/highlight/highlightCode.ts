/** Colours for code, by the same grammars and themes as the code editor's. The work is done in a worker. */
import { createWorkerClient } from "../workerCalls.ts";
import type { HighlightRequest, HighlightScheme } from "./highlightText.ts";

export type { HighlightScheme };

const MAX_HELD = 400;
/** Oldest first. */
const held = new Map<string, string[]>();

const highlightInWorker = createWorkerClient<HighlightRequest, string[]>(
  () => new Worker(new URL("./highlight.worker.ts", import.meta.url), { type: "module" }),
);

/** What people write after a fence and the grammars call otherwise. */
const LANGUAGE_NAMES: Record<string, string> = {
  "": "text",
  txt: "text",
  plaintext: "text",
  node: "javascript",
  console: "bash",
  py3: "python",
  golang: "go",
  htm: "html",
  plist: "xml",
};

export function normalizeHighlightLang(lang: string): string {
  const name = lang.trim().toLowerCase();
  return Object.hasOwn(LANGUAGE_NAMES, name) ? (LANGUAGE_NAMES[name] as string) : name;
}

const keyOf = (code: string, lang: string, scheme: HighlightScheme) =>
  [scheme, normalizeHighlightLang(lang), code].join("\0");

/** What is known already, so that code comes back on the screen in its colours. */
export const heldHighlight = (code: string, lang: string, scheme: HighlightScheme): string[] | undefined =>
  held.get(keyOf(code, lang, scheme));

export function holdHighlight(code: string, lang: string, scheme: HighlightScheme, lines: string[]): void {
  held.set(keyOf(code, lang, scheme), lines);
  const [oldest] = held.keys();
  if (held.size > MAX_HELD && oldest !== undefined) held.delete(oldest);
}

/** The HTML of each line, or null where nothing can highlight. For code that still grows: holds nothing. */
export const highlightOnce = (
  code: string,
  lang: string,
  scheme: HighlightScheme,
): Promise<string[] | null> =>
  highlightInWorker({ code, lang: normalizeHighlightLang(lang), scheme }).catch(() => null);
