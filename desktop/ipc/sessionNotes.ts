/**
 * What the UI wants to know of a session without its whole text: the head for the list, and the words to search
 * through. Made by the UI, which can make them again at any time, so they lie apart from the sessions themselves.
 */
import { readdir, readFile, rm, stat } from "node:fs/promises";
import path from "node:path";
import type { FoundWords, SessionNotes } from "../../src/lib/storedSessions.ts";
import { writeFileAtomic } from "../../system/atomicFile.ts";
import { removeTornWrites } from "./tornWrites.ts";

const SNIPPET_BEFORE = 40;
const SNIPPET_AFTER = 60;
const SEARCHED_AT_ONCE = 16;

export function createSessionNotes(folder: string) {
  const headOf = (id: string) => path.join(folder, `${id}.head`);
  const wordsOf = (id: string) => path.join(folder, `${id}.words`);
  const cleaned = removeTornWrites(folder);

  /** The head that was noted for just this state of the session's files; null when they have changed since. */
  async function readHead(id: string, stamp: string): Promise<string | null> {
    const text = await readFile(headOf(id), "utf8").catch(() => "");
    const start = `${stamp}\n`;
    return text.startsWith(start) ? text.slice(start.length) : null;
  }

  /** The head comes last: where it fits, so do the words. */
  async function keep(id: string, stamp: string, { head, words }: SessionNotes): Promise<void> {
    await cleaned;
    if (words !== undefined) await writeFileAtomic(wordsOf(id), words);
    await writeFileAtomic(headOf(id), `${stamp}\n${head}`);
  }

  async function remove(id: string): Promise<void> {
    await rm(headOf(id), { force: true });
    await rm(wordsOf(id), { force: true });
  }

  /** An earlier version that deletes a session knows nothing of these. */
  async function removeOthers(ids: ReadonlySet<string>): Promise<void> {
    const names = await readdir(folder).catch(() => []);
    const gone = names.map((name) => path.parse(name).name).filter((id) => !ids.has(id));
    for (const id of new Set(gone)) await remove(id);
  }

  async function findIn(name: string, words: readonly string[]): Promise<FoundWords | null> {
    const text = await readFile(path.join(folder, name), "utf8").catch(() => "");
    const lower = text.toLowerCase();
    const found = words.filter((word) => lower.includes(word));
    if (found.length === 0) return null;
    const at = lower.indexOf(found[0] as string);
    const start = Math.max(0, at - SNIPPET_BEFORE);
    const snippet = (start > 0 ? "…" : "") + text.slice(start, at + SNIPPET_AFTER);
    return { id: path.parse(name).name, words: found, snippet };
  }

  async function find(words: readonly string[], isWanted: () => boolean): Promise<FoundWords[]> {
    const names = (await readdir(folder).catch(() => [])).filter((name) => name.endsWith(".words")).sort();
    const hits: (FoundWords | null)[] = [];
    for (let at = 0; at < names.length && isWanted(); at += SEARCHED_AT_ONCE) {
      const batch = names.slice(at, at + SEARCHED_AT_ONCE);
      hits.push(...(await Promise.all(batch.map((name) => findIn(name, words)))));
    }
    return hits.filter((hit) => hit !== null);
  }

  return { readHead, keep, remove, removeOthers, find };
}

/** Another one whenever one of these files changes, whoever writes it. */
export async function stampOf(...files: string[]): Promise<string> {
  const states = files.map((file) =>
    stat(file, { bigint: true }).then(
      ({ size, mtimeNs }) => `${size}.${mtimeNs}`,
      () => "none",
    ),
  );
  return (await Promise.all(states)).join(" ");
}
