/**
 * File names as git prints them.
 *
 * Where git prints names in lines it quotes the odd ones like a C string, and writes a rename as
 * "old -> new". A change keeps that form as its display text only where the plain name would be ambiguous.
 */

import { oddBytes, unquotePath } from "../../lib/gitNames.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";

/** Shell text for a file's name as `changedPath` gives it. */
export function quotePath(name: string): string {
  const octal = Array.from(oddBytes(name) ?? [], (byte) => `\\${byte.toString(8).padStart(3, "0")}`);
  return octal.length > 0 ? `"$(printf '${octal.join("")}')"` : quoteShellArg(name);
}

/** Shell text for exactly the file that has this name from the repository's top, wherever git runs in it. */
export const topPath = (name: string, magic = ""): string => `':(top,literal${magic})'${quotePath(name)}`;

/** [name], or [old name, new name]. Unquoted names never hold " -> ". */
function splitRename(text: string): [string, string?] {
  const [, first = text, second] = /^("(?:[^"\\]|\\.)*"|.*?)(?: -> (.+))?$/s.exec(text) ?? [];
  return second === undefined ? [first] : [first, second];
}

/** Names in git's own text or in a change's display text: [name], or [old name, new name] of a rename. */
export const changedPaths = (text: string): string[] =>
  splitRename(text).map((name) => unquotePath(name ?? ""));

/** The file that a change is about: the new name of a rename. */
export const changedPath = (text: string): string => changedPaths(text).at(-1) ?? text;

/** Display text for what git printed; `changedPaths` reads it back without loss. */
export function changeLabel(printed: string): string {
  const readable = (quoted = "") => {
    const plain = unquotePath(quoted);
    return plain.includes(" -> ") || plain.startsWith('"') ? quoted : plain;
  };
  return splitRename(printed).map(readable).join(" -> ");
}
