/** Definitions and uses of names in source text, found line by line without a parser. */
import { languageForPath } from "./languageIds.ts";

export interface SourceFile {
  path: string;
  content: string;
}

export type SymbolKind = "function" | "class" | "interface" | "type" | "const" | "method";
export interface SymbolEntry {
  id: string;
  name: string;
  kind: SymbolKind;
  path: string;
  /** From 1. */
  lineNo: number;
  /** The whole line, trimmed. */
  signature: string;
}

const NO_SYMBOL_LANGUAGES = ["markdown", "json", "plaintext", "yaml", "toml"];
export const hasSymbols = (language: string): boolean => !NO_SYMBOL_LANGUAGES.includes(language);

/**
 * Holds the one capturing group of a rule, from which the name is read as group 1. Other groups in
 * a rule must therefore not capture.
 */
const NAME = String.raw`([A-Za-z_][\w$]*)`;
/**
 * Rules are tied to the start of the untrimmed line. An empty "indent" thus admits only what
 * begins in the first column, as C functions must, or indented calls would fit as well.
 */
const rule = (kind: SymbolKind, source: string, indent = "\\s*") => ({
  kind,
  pattern: new RegExp(`^${indent}${source}`),
});
/** The first that fits a line decides. */
const RULES = [
  rule(
    "function",
    String.raw`(?:export\s+)?(?:pub\s+)?(?:async\s+)?(?:fn|function|def|func|fun)\s+(?:\([^)]*\)\s*)?${NAME}\s*[(<]`,
  ),
  rule("class", String.raw`(?:export\s+)?(?:pub\s+)?(?:class|struct|enum)\s+${NAME}`),
  rule("interface", String.raw`(?:export\s+)?(?:pub\s+)?(?:interface|trait)\s+${NAME}`),
  rule("type", String.raw`(?:export\s+)?(?:pub\s+)?type\s+${NAME}`),
  rule("const", String.raw`(?:export\s+)?const\s+${NAME}\s*=\s*(?:async\s*)?\(`),
  rule("method", String.raw`(?:public|private|protected|internal|static|override)\s[^=;(]*?${NAME}\s*\(`),
];
/** In C no word tells a function: it begins its line, and a semicolon ends one that is only declared. */
const C_RULES = [
  rule("function", String.raw`(?:[A-Za-z_][^=;(]*[\s*&:])?${NAME}\s*\([^;{]*(?:\{.*)?$`, ""),
  rule("const", String.raw`#\s*define\s+${NAME}`),
  ...RULES,
];
/**
 * Languages without an entry here use the common rules.
 */
const RULES_OF: Record<string, typeof RULES> = {
  c: C_RULES,
  cpp: C_RULES,
  shell: [rule("function", String.raw`function\s+${NAME}`), rule("function", String.raw`${NAME}\s*\(\s*\)`)],
};
/**
 * Also fits "if (x) {", so it is tried only directly below a line that names a class.
 */
const METHOD = new RegExp(String.raw`^${NAME}\s*\([^)]*\)\s*\{`);
const CLASS_LINE = /class\s+[A-Za-z_]/;

/**
 * Gives at most one symbol for a line, in the order of the lines, and none for languages without
 * symbols.
 */
export function extractSymbols({ path, content }: SourceFile): SymbolEntry[] {
  const language = languageForPath(path);
  if (!hasSymbols(language)) return [];
  const rules = RULES_OF[language] ?? RULES;
  const lines = content.split("\n");
  return lines.flatMap((line, index) => {
    const signature = line.trim();
    // The rules go first; the look at the line above is only for lines that none of them fits.
    // Below "class A {", the line "run(x) {" becomes the method "run".
    const found =
      rules.map(({ kind, pattern }) => ({ kind, name: pattern.exec(line)?.[1] })).find(({ name }) => name) ??
      (CLASS_LINE.test(lines[index - 1] ?? "")
        ? { kind: "method" as const, name: METHOD.exec(signature)?.[1] }
        : undefined);
    if (!found?.name) return [];
    const { kind, name } = found;
    const lineNo = index + 1;
    // The line number keeps ids apart when a file defines a name twice, as in
    // "a.ts:function:run:3" and "a.ts:function:run:9".
    return [{ id: `${path}:${kind}:${name}:${lineNo}`, name, kind, path, lineNo, signature }];
  });
}

export interface WordOccurrence {
  path: string;
  /** From 1. */
  lineNo: number;
  /** Trimmed. */
  line: string;
}

export function findWordOccurrences(files: SourceFile[], name: string, limit = 120): WordOccurrence[] {
  // Names may hold "$", which would otherwise mean the end of the text in the pattern.
  const escaped = name.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");
  // Looks around for "$" too, which "\b" doesn't count as part of a word: "a" is not found in
  // "$a".
  const word = new RegExp(`(?<![\\w$])${escaped}(?![\\w$])`);
  const found: WordOccurrence[] = [];
  for (const { path, content } of files) {
    for (const [index, line] of content.split("\n").entries()) {
      // Checked before a line is added, so the limit holds over all files together. A line counts
      // once, however often the name stands in it.
      if (found.length >= limit) return found;
      if (word.test(line)) found.push({ path, lineNo: index + 1, line: line.trim() });
    }
  }
  return found;
}
