/**
 * File names as git prints them.
 *
 * Where git prints names in lines it quotes the odd ones like a C string, and writes a rename as
 * "old -> new". A change keeps that form as its display text only where the plain name would be ambiguous.
 */

import { quoteShellArg } from "../../lib/quoteShellArg.ts";

const ESCAPES: Record<string, number> = { a: 7, b: 8, t: 9, n: 10, v: 11, f: 12, r: 13 };

/** `"\303\251.md"` → é.md; a name without quotes stays as it is, and one that isn't UTF-8 keeps them. */
export function unquotePath(text: string): string {
  const bytes = quotedBytes(text);
  try {
    return bytes ? new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes) : text;
  } catch {
    return text;
  }
}

/** Shell text for a file's name as `changedPath` gives it. */
export function quotePath(name: string): string {
  if (unquotePath(name) !== name) return quoteShellArg(name);
  const octal = Array.from(quotedBytes(name) ?? [], (byte) => `\\${byte.toString(8).padStart(3, "0")}`);
  return octal.length > 0 ? `"$(printf '${octal.join("")}')"` : quoteShellArg(name);
}

/** Shell text for exactly the file that has this name from the repository's top, wherever git runs in it. */
export const topPath = (name: string, magic = ""): string => `':(top,literal${magic})'${quotePath(name)}`;

function quotedBytes(text: string): Uint8Array<ArrayBuffer> | null {
  if (!/^".*"$/s.test(text)) return null;
  const inner = new TextEncoder().encode(text.slice(1, -1));
  const bytes: number[] = [];
  for (let at = 0; at < inner.length; at++) {
    const byte = inner[at] as number;
    if (byte !== 0x5c) {
      bytes.push(byte);
      continue;
    }
    const octal = /^[0-7]{3}/.exec(String.fromCharCode(...inner.subarray(at + 1, at + 4)))?.[0];
    if (octal) {
      bytes.push(Number.parseInt(octal, 8));
      at += 3;
    } else {
      at++;
      bytes.push(ESCAPES[String.fromCharCode(inner[at] as number)] ?? (inner[at] as number));
    }
  }
  return Uint8Array.from(bytes);
}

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
