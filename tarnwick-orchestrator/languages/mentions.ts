/** Finds a name in the files of a folder for servers that know only what is open. */
import { existsSync } from "node:fs";
import { glob, readFile } from "node:fs/promises";
import path from "node:path";

const SCRIPTS = "**/*.{ts,tsx,mts,cts,js,jsx,mjs,cjs}";
const LEFT_OUT = new Set(["node_modules", ".git", ".tarnwick", "dist", "build", "out"]);
/** A folder with more than that is no small collection of scripts. */
const MAX_FILES = 3000;

/** Whether a project file above the file tells the server of TypeScript what belongs together. */
export function hasProjectFile(file: string, root: string): boolean {
  for (let folder = path.dirname(file); ; folder = path.dirname(folder)) {
    if (["tsconfig.json", "jsconfig.json"].some((name) => existsSync(path.join(folder, name)))) return true;
    if (folder === root || folder === path.dirname(folder)) return false;
  }
}

export function wordAt(text: string, line: number, character: number): string {
  const full = text.split("\n")[line] ?? "";
  const before = /[\p{L}\p{N}_$]*$/u.exec(full.slice(0, character))?.[0] ?? "";
  const after = /^[\p{L}\p{N}_$]*/u.exec(full.slice(character))?.[0] ?? "";
  return before + after;
}

/** Scripts that hold the word, with their texts. */
export async function scriptsWith(word: string, root: string): Promise<{ file: string; text: string }[]> {
  const found: { file: string; text: string }[] = [];
  let count = 0;
  if (!word) return found;
  for await (const name of glob(SCRIPTS, {
    cwd: root,
    exclude: (entry) => LEFT_OUT.has(path.basename(entry)),
  })) {
    if (++count > MAX_FILES) break;
    const file = path.join(root, name);
    const text = await readFile(file, "utf8").catch(() => "");
    if (text.includes(word)) found.push({ file, text });
  }
  return found;
}
