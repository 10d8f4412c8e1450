/** Reads files out of commits. Starting git takes longer than its answer, so whoever asks meanwhile asks together. */
import { randomUUID } from "node:crypto";
import path from "node:path";
import { readStart } from "../../system/readStart.ts";
import { quietGit } from "../workspace/quietGit.ts";

export interface CommittedFile {
  content: Buffer;
  mode: "100644" | "100755" | "120000";
}

interface Entry {
  name: string;
  mode: CommittedFile["mode"];
  id: string;
}

const LINK = "120000";

/** `names`: relative to the folder. */
async function listEntries(folder: string, commit: string, names: readonly string[]): Promise<Entry[]> {
  const places = names.map((name) => `./${name}`);
  const listed = (await quietGit(folder, ["ls-tree", "-z", commit, "--", ...places])).toString();
  return listed.split("\0").flatMap((line) => {
    const [, mode, id = "", name = ""] = /^(\d+) blob (\w+)\t(.+)$/s.exec(line) ?? [];
    return mode ? [{ name, id, mode: mode as CommittedFile["mode"] }] : [];
  });
}

const readAlone = (folder: string, commit: string, { name, mode, id }: Entry): Promise<Buffer> =>
  quietGit(folder, ["cat-file", ...(mode === LINK ? ["blob", id] : ["--filters", `${commit}:./${name}`])]);

const START = 64 * 1024;

/** Whether most lines end as on Windows; undefined without any. */
function endsAsOnWindows(bytes: Buffer): boolean | undefined {
  const ends = bytes.toString("latin1").match(/\r?\n/g) ?? [];
  return ends.length > 0 ? ends.filter((end) => end.length > 1).length * 2 > ends.length : undefined;
}

/**
 * Git often takes a file for unchanged whose lines only end in another way than it would write them, say in a folder that
 * Windows and Linux share: then they end as in the file that is there.
 */
async function withEndsHere(folder: string, { name, id }: Entry, content: Buffer): Promise<Buffer> {
  const here = await readStart(path.join(folder, name), START).catch(() => null);
  const [isWindows, wasWindows] = [
    here && endsAsOnWindows(here),
    endsAsOnWindows(content.subarray(0, START)),
  ];
  if (typeof isWindows !== "boolean" || wasWindows === undefined || isWindows === wasWindows) return content;
  const text = content.toString("latin1").replace(/\r?\n/g, isWindows ? "\r\n" : "\n");
  const other = Buffer.from(text, "latin1");
  const found = await quietGit(folder, ["hash-object", "--stdin", `--path=${name}`], { input: other });
  return found.toString().trim() === id ? other : content;
}

/** Not for links, nor for names with a line break. */
async function readTogether(folder: string, entries: readonly Entry[]): Promise<Buffer[]> {
  const prefix = (await quietGit(folder, ["rev-parse", "--show-prefix"])).toString().replace(/\n$/, "");
  const mark = randomUUID();
  const input = entries.map(({ id, name }) => `${id} ${prefix}${name}\n`).join("");
  // The size that git tells is the one before its filters.
  const output = await quietGit(folder, ["cat-file", "--filters", `--batch=${mark}`], { input });
  const line = `${mark}\n`;
  const contents: Buffer[] = [];
  for (let at = output.indexOf(line); at >= 0; ) {
    const next = output.indexOf(line, at + line.length);
    contents.push(output.subarray(at + line.length, (next < 0 ? output.length : next) - 1));
    at = next;
  }
  if (contents.length !== entries.length) throw new Error("git lacks some of the files.");
  return contents;
}

async function readFiles(folder: string, commit: string, names: readonly string[]) {
  const entries = await listEntries(folder, commit, names);
  const plain = entries.filter(({ mode, name }) => mode !== LINK && !name.includes("\n"));
  const together = plain.length > 1 ? await readTogether(folder, plain).catch(() => []) : [];
  const files = new Map<string, () => Promise<CommittedFile>>();
  for (const entry of entries)
    files.set(entry.name, async () => {
      const content = together[plain.indexOf(entry)] ?? (await readAlone(folder, commit, entry));
      const { mode } = entry;
      return { content: mode === LINK ? content : await withEndsHere(folder, entry, content), mode };
    });
  return files;
}

interface Questions {
  names: Set<string>;
  answer: ReturnType<typeof readFiles>;
}

/** What waits until git has answered the questions before, by folder and commit. */
const waiting = new Map<string, Questions>();
const running = new Map<string, Promise<unknown>>();

function askTogether(folder: string, commit: string, name: string): Questions["answer"] {
  const key = `${folder}\0${commit}`;
  const known = waiting.get(key);
  if (known) {
    known.names.add(name);
    return known.answer;
  }
  const names = new Set([name]);
  const answer = (running.get(key) ?? Promise.resolve()).then(() => {
    waiting.delete(key);
    const reading = readFiles(folder, commit, [...names]);
    const done = reading.then(
      () => {},
      () => {},
    );
    running.set(key, done);
    void done.then(() => running.get(key) === done && running.delete(key));
    return reading;
  });
  waiting.set(key, { names, answer });
  return answer;
}

/** A file as git would take it for unchanged since a commit; null when that has no such file. */
export async function readCommitted(
  folder: string,
  commit: string,
  file: string,
): Promise<CommittedFile | null> {
  if (!commit) return null;
  const name = path.relative(folder, file);
  const read = (await askTogether(folder, commit, name)).get(name);
  return read ? read() : null;
}
