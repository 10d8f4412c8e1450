/**
 * The text of a branch in one plain file beside the repository: git takes a second to unpack what a search then reads
 * in a few milliseconds.
 */
import { once } from "node:events";
import { createWriteStream, existsSync } from "node:fs";
import { mkdir, readdir, readFile, rename, rm, truncate, writeFile } from "node:fs/promises";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { answerWithin } from "../../src/lib/wait.ts";
import { git, startGit } from "./git.ts";

export interface KeptText {
  folder: string;
  /** Name of the file with all lines of all files. */
  name: string;
  /** There was more. */
  isCut: boolean;
}

/** More than nearly every project has. */
const MAX_TEXT = 512 * 1024 * 1024;
/** A few trees that hold each other make endless text: what is kept of it must not slow the search in others. */
const MAX_OF_TOO_MUCH = 16 * 1024 * 1024;
const MAX_LIST_OF_TOO_MUCH = 4 * 1024 * 1024;
const LONGEST_MS = 20_000;

const FOLDER = "search-text";
const EVERY_LINE = ["-I", "-e", ""];
/** What was just pushed is waited for; whoever comes later must not pay for it again. */
const PATIENCE_MS = 2000;
const making = new Map<string, { text: Promise<KeptText>; since: number }>();
/** The commit of each repository that was asked for last: its text stays when older ones are done after it. */
const newest = new Map<string, string>();

export const hasKeptText = (repository: string): boolean => existsSync(path.join(repository, FOLDER));

/** The text of a newer commit has taken its place since, or a crash left half of it. */
export const isGone = ({ folder, name }: KeptText): boolean =>
  [name, `${name}.files`].some((file) => !existsSync(path.join(folder, file)));

/** Null: it isn't ready yet. */
export function keepText(repository: string, commit: string): Promise<KeptText | null> {
  const key = `${repository} ${commit}`;
  let work = making.get(key);
  if (!work) {
    const text = findOrMake(repository, commit).finally(() => making.delete(key));
    work = { text, since: Date.now() };
    making.set(key, work);
    newest.set(repository, commit);
  }
  return answerWithin(Math.max(0, work.since + PATIENCE_MS - Date.now()), work.text, null);
}

async function findOrMake(repository: string, commit: string): Promise<KeptText> {
  const folder = path.join(repository, FOLDER);
  for (const isCut of [false, true]) {
    const kept = { folder, name: nameOf(commit, isCut), isCut };
    if (!isGone(kept)) return kept;
  }
  await mkdir(folder, { recursive: true });
  const place = path.join(folder, `${commit}.new`);
  const [isCut, list] = await Promise.all([
    writeText(repository, commit, place),
    git(repository, ["grep", "-z", "-c", ...EVERY_LINE, commit], { answers: [0, 1], timeoutMs: LONGEST_MS }),
  ]);
  if (isCut) await truncate(place, MAX_OF_TOO_MUCH);
  const name = nameOf(commit, isCut);
  const listed = isCut ? list.bytes.subarray(0, MAX_LIST_OF_TOO_MUCH) : list.bytes;
  await writeFile(path.join(folder, `${name}.files`), listed);
  await rename(place, path.join(folder, name));
  if (newest.get(repository) === commit) await removeOthers(repository, folder);
  return { folder, name, isCut };
}

/** Whatever is being made stays, this commit's text as well. */
async function removeOthers(repository: string, folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    const isNeeded = [...making.keys()].some((key) => `${repository} ${name}`.startsWith(key));
    if (!isNeeded) await rm(path.join(folder, name), { force: true });
  }
}

const nameOf = (commit: string, isCut: boolean) => (isCut ? `${commit}.part` : commit);

/** Answers whether there is more. */
async function writeText(repository: string, commit: string, place: string): Promise<boolean> {
  const child = startGit(repository, ["grep", "-h", ...EVERY_LINE, commit]);
  const ended = once(child, "close") as Promise<[number | null]>;
  let isCut = false;
  const timer = setTimeout(() => {
    isCut = true;
    child.kill("SIGKILL");
  }, LONGEST_MS);
  async function* text() {
    let size = 0;
    for await (const piece of child.stdout as AsyncIterable<Buffer>) {
      yield piece;
      size += piece.length;
      isCut ||= size > MAX_TEXT;
      if (isCut) return;
    }
  }
  child.stderr.resume();
  try {
    await pipeline(text(), createWriteStream(place));
    const [code] = await ended;
    if (!isCut && code !== 0 && code !== 1) throw new Error(`git grep ended with ${code}.`);
    return isCut;
  } finally {
    clearTimeout(timer);
    child.kill("SIGKILL");
  }
}

export interface NumberedLine {
  number: number;
  text: string;
}

interface FoundLine {
  path: string;
  line: number;
  text: string;
}

/** `lines`: numbered through all files, in order. */
export async function placeLines(
  { folder, name }: KeptText,
  lines: readonly NumberedLine[],
): Promise<FoundLine[]> {
  const list = lines.length > 0 ? await readFile(path.join(folder, `${name}.files`)) : Buffer.alloc(0);
  const found: FoundLine[] = [];
  let [at, before, count, file] = [0, 0, 0, ""];
  for (const { number, text } of lines) {
    // "<commit>:<path>\0<number of lines>\n"
    while (number > before + count) {
      const [middle, end] = [list.indexOf(0, at), list.indexOf("\n", list.indexOf(0, at))];
      if (middle < 0 || end < 0) return found;
      before += count;
      count = Number(list.toString("latin1", middle + 1, end));
      file = list.toString("utf8", list.indexOf(":", at) + 1, middle);
      at = end + 1;
    }
    found.push({ path: file, line: number - before, text });
  }
  return found;
}
