/**
 * Components of Vue, Svelte and Astro are read by checkers of their own. TypeScript alone says of each import of one
 * that there is no such module.
 */
import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import path from "node:path";
import type { Diagnostic } from "vscode-languageserver-protocol/node";

/** TypeScript's number for "Cannot find module". */
const UNKNOWN_MODULE = 2307;
const CHECKERS: Record<string, string> = {
  ".vue": "vue-tsc",
  ".svelte": "svelte-check",
  ".astro": "@astrojs/check",
};

const isInstalled = (name: string, file: string) =>
  createRequire(file)
    .resolve.paths(name)
    ?.some((folder) => existsSync(path.join(folder, name))) ?? false;

/** Whether the project's own checker knows the component that is said to be missing. */
export function isKnownComponent({ code, range }: Diagnostic, file: string, text: string): boolean {
  if (code !== UNKNOWN_MODULE) return false;
  const { start, end } = range;
  const name = text.split("\n")[start.line]?.slice(start.character + 1, end.character - 1) ?? "";
  const checker = CHECKERS[path.extname(name)];
  if (!checker || !isInstalled(checker, file)) return false;
  // What other names stand for is up to the project's build.
  return !name.startsWith(".") || existsSync(path.resolve(path.dirname(file), name));
}
