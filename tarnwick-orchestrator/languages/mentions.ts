/** What else a name may stand in: a server renames only in files that it knows. */
import { execFile } from "node:child_process";
import path from "node:path";
import { rgPath } from "@vscode/ripgrep";
import type {
  Position,
  SemanticTokens,
  SemanticTokensLegend,
  TextEdit,
} from "vscode-languageserver-protocol/node";
import { commandEnvironment } from "../workspace/shell.ts";

const FILES = ["*.{ts,tsx,mts,cts,js,jsx,mjs,cjs}", "!.git", "!node_modules", "!.tarnwick/worktrees"];
const MAX_LIST = 64 * 1024 * 1024;
const LONGEST_MS = 10_000;

export function wordAt(text: string, { line, character }: Position): string {
  const full = text.split("\n")[line] ?? "";
  const before = /[\p{L}\p{N}_$]*$/u.exec(full.slice(0, character))?.[0] ?? "";
  const after = /^[\p{L}\p{N}_$]*/u.exec(full.slice(character))?.[0] ?? "";
  return before + after;
}

/** Scripts that hold the word, without those that git ignores. */
export async function scriptsWith(word: string, root: string): Promise<string[]> {
  if (!word) return [];
  const globs = FILES.map((name) => `--glob=${name}`);
  const args = ["--hidden", "--files-with-matches", "--sort=path", ...globs];
  return findFiles([...args, "--fixed-strings", "--word-regexp", "--regexp", word], root);
}

/** The Python files that can be reached in a folder, also through links: their server doesn't tell which ones it has read. */
export const modulesIn = (root: string): Promise<string[]> =>
  findFiles(["--files", "--follow", "--glob=*.{py,pyi}"], root);

/** What is found until the time is over. */
function findFiles(args: readonly string[], root: string): Promise<string[]> {
  const options = { cwd: root, env: commandEnvironment(), maxBuffer: MAX_LIST, timeout: LONGEST_MS };
  return new Promise((resolve) => {
    // It fails also when a single file can't be read.
    execFile(rgPath, ["--no-config", "--null", ...args, "."], options, (_, output) =>
      resolve(
        output
          .split("\0")
          .filter(Boolean)
          .map((name) => path.join(root, name)),
      ),
    );
  });
}

/** Whether one of the edits is about a name that the script hands on by `exports`. */
export function isHandedOn(text: string, edits: readonly TextEdit[]): boolean {
  const rows = text.split("\n");
  return edits.some(({ range: { start } }) =>
    /\bexports\.$/.test(rows[start.line]?.slice(0, start.character) ?? ""),
  );
}

/** The kinds of names that may be seen in their own function or file alone. */
export const LOCAL_TOKENS = {
  tokenTypes: ["variable", "function", "class", "parameter", "typeParameter"],
  tokenModifiers: ["local"],
};
const DECLARES_MEMBER = /\b(public|protected|readonly|override)\s+$/;

interface Token {
  type: string | undefined;
  modifiers: string[];
}

export function tokenAt(
  { data }: SemanticTokens,
  { tokenTypes, tokenModifiers }: SemanticTokensLegend,
  { line, character }: Position,
): Token | undefined {
  let [atLine, start] = [0, 0];
  for (let index = 0; index < data.length; index += 5) {
    const [lines = 0, characters = 0, length = 0, type = 0, modifiers = 0] = data.slice(index, index + 5);
    atLine += lines;
    start = lines > 0 ? characters : start + characters;
    if (atLine !== line || character < start || character > start + length) continue;
    return { type: tokenTypes[type], modifiers: tokenModifiers.filter((_, bit) => (modifiers >> bit) & 1) };
  }
  return undefined;
}

/** Whether no other file can use the name. `edits`: all places of it in the text. */
export function isLocalName(token: Token | undefined, text: string, edits: readonly TextEdit[]): boolean {
  if (token?.modifiers.includes("local")) return true;
  if (token?.type !== "parameter") return token?.type === "typeParameter";
  const rows = text.split("\n");
  // A constructor's parameter may be a member of its class as well.
  return !edits.some(({ range }) =>
    DECLARES_MEMBER.test(rows[range.start.line]?.slice(0, range.start.character) ?? ""),
  );
}
