/** The highlighter proper: grammars and themes of the code editor's kind, each loaded when first needed. */
import { createHighlighterCore, type GrammarState, type HighlighterCore, type ThemedToken } from "shiki/core";
import { createOnigurumaEngine } from "shiki/engine/oniguruma";
import { type BundledLanguage, bundledLanguages } from "shiki/langs";
import { escapeHtmlText } from "../../lib/escapeHtml.ts";

export type HighlightScheme = "light" | "dark";
export interface HighlightRequest {
  code: string;
  /** As `normalizeHighlightLang` gives it. */
  lang: string;
  scheme: HighlightScheme;
}

const THEMES = { light: "light-plus", dark: "dark-plus" } as const;
/** Lines beyond this, as in minified files, stay without colours. */
const LONGEST_LINE = 10_000;

let loading: Promise<HighlighterCore> | undefined;

function loadHighlighter(): Promise<HighlighterCore> {
  loading ??= createHighlighterCore({
    engine: createOnigurumaEngine(import("shiki/wasm")),
    themes: [import("shiki/themes/dark-plus.mjs"), import("shiki/themes/light-plus.mjs")],
  });
  return loading;
}

/** A language without a grammar is plain text. */
async function loadLanguage(highlighter: HighlighterCore, lang: string): Promise<string> {
  if (!Object.hasOwn(bundledLanguages, lang)) return "text";
  await highlighter.loadLanguage(bundledLanguages[lang as BundledLanguage]);
  return lang;
}

/** One piece of a text, and where its grammar stood at the end. */
interface Piece {
  text: string;
  lines: string[];
  state: GrammarState | undefined;
}
interface Reading {
  lang: string;
  scheme: HighlightScheme;
  pieces: Piece[];
}

const PIECE_LINES = 50;
const MAX_READINGS = 20;
/** Newest first. Answers grow while they are shown: only what is new is read again. */
const readings: Reading[] = [];

/** The HTML of each line. */
export async function highlightText({ code, lang: wanted, scheme }: HighlightRequest): Promise<string[]> {
  const highlighter = await loadHighlighter();
  const lang = await loadLanguage(highlighter, wanted);
  const texts = splitIntoPieces(code);
  const earlier = texts.length > 1 ? takeReading(lang, scheme, texts[0]) : undefined;
  const pieces: Piece[] = [];
  for (const [index, text] of texts.entries()) {
    const known = earlier?.pieces[index];
    // After the first difference the grammar may have stood elsewhere.
    const isSame = known?.text === text && pieces.at(-1) === earlier?.pieces[index - 1];
    pieces.push(isSame ? known : readPiece(highlighter, text, lang, scheme, pieces.at(-1)?.state));
  }
  if (texts.length > 1) readings.unshift({ lang, scheme, pieces });
  readings.splice(MAX_READINGS);
  return pieces.flatMap(({ lines }) => lines);
}

function splitIntoPieces(code: string): string[] {
  const lines = code.split("\n");
  const count = Math.ceil(lines.length / PIECE_LINES);
  return Array.from({ length: count }, (_, i) =>
    lines.slice(i * PIECE_LINES, (i + 1) * PIECE_LINES).join("\n"),
  );
}

function takeReading(lang: string, scheme: HighlightScheme, start: string | undefined): Reading | undefined {
  const index = readings.findIndex(
    (reading) => reading.lang === lang && reading.scheme === scheme && reading.pieces[0]?.text === start,
  );
  return index < 0 ? undefined : readings.splice(index, 1)[0];
}

function readPiece(
  highlighter: HighlighterCore,
  text: string,
  lang: string,
  scheme: HighlightScheme,
  grammarState: GrammarState | undefined,
): Piece {
  const options = { lang, theme: THEMES[scheme], grammarState, tokenizeMaxLineLength: LONGEST_LINE };
  const { tokens, grammarState: state } = highlighter.codeToTokens(text, options);
  return { text, lines: tokens.map(lineHtml), state };
}

/** Neighbours of one colour share an element; blanks have none. */
function lineHtml(tokens: ThemedToken[]): string {
  const runs: { color: string; text: string }[] = [];
  for (const { content, color = "inherit" } of tokens) {
    const last = runs.at(-1);
    if (last && (last.color === color || !content.trim())) last.text += content;
    else runs.push({ color, text: content });
  }
  return runs
    .map(({ color, text }) => `<span style="color:${color}">${escapeHtmlText(text)}</span>`)
    .join("");
}
