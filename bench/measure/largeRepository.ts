/** A repository as large as the largest public projects, made in seconds. */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync } from "node:fs";

/**
 * commands() yields a history in the format of git fast-import, one commit at a time, and
 * createLargeRepository feeds it to a git process and then fills the working folder. The first
 * commit adds all files, each later one rewrites a single file. Names, texts and dates follow from
 * the numbers alone, so each run makes the same history.
 */
const FILES = 50_000;
const COMMITS = 50_000;
/** Every so many commits one joins a branch of its own. */
const MERGE_EVERY = 20;
const START = 1_500_000_000;

/**
 * File 1000, for example, is packages/p100/src/part6/file1000.ts.
 */
export const fileAt = (n: number) => `packages/p${n % 300}/src/part${n % 7}/file${n}.ts`;
/**
 * git reads exactly as many bytes as announced, so characters must not be counted here. The line
 * break at the end is not part of the data.
 */
const data = (text: string) => `data ${Buffer.byteLength(text)}\n${text}\n`;
const textOf = (n: number, version: number) =>
  `/** Part ${n}. */\nexport const part${n} = ${version};\n${`export function step${n}(value: number) {\n  return value * ${n};\n}\n`.repeat(8)}`;

function* commands(): Generator<string> {
  const commit = (mark: number, parents: number[], changes: string) => {
    const [first, ...merged] = parents;
    const person = `Ada <ada@example.org> ${START + mark * 600} +0000`;
    // The first commit has no parent and gets no `from`. In the others the format wants `from`
    // before `merge`, and both before the changes.
    const from = first ? `from :${first}\n${merged.map((parent) => `merge :${parent}\n`).join("")}` : "";
    return `commit refs/heads/main\nmark :${mark}\ncommitter ${person}\n${data(`Change ${mark}`)}${from}${changes}\n`;
  };
  const write = (n: number, version: number) => `M 100644 inline ${fileAt(n)}\n${data(textOf(n, version))}`;
  yield commit(1, [], Array.from({ length: FILES }, (_, n) => write(n, 0)).join(""));
  for (let mark = 2; mark <= COMMITS; mark++) {
    // Parents always have lower marks, as git must know them already: commit 40 gets 39 and 30.
    const parents = mark % MERGE_EVERY === 0 ? [mark - 1, mark - MERGE_EVERY / 2] : [mark - 1];
    // The remainder keeps the number within the files: commit 50,000 changes file 0.
    yield commit(mark, parents, write(mark % FILES, mark));
  }
}

/** 50,000 files and 50,000 commits in a new folder. */
export async function createLargeRepository(folder: string): Promise<void> {
  mkdirSync(folder, { recursive: true });
  const git = (...args: string[]) => execFileSync("git", args, { cwd: folder });
  git("init", "-q", "-b", "main");
  const importing = spawn("git", ["fast-import", "--quiet"], {
    cwd: folder,
    stdio: ["pipe", "inherit", "inherit"],
  });
  // Listens before anything is written, or an early exit would go unnoticed and the wait for it
  // never end.
  const ended = once(importing, "exit");
  // When git reads more slowly than commits are made, this waits for the buffer to empty instead
  // of holding the history in memory.
  for (const command of commands()) if (!importing.stdin.write(command)) await once(importing.stdin, "drain");
  importing.stdin.end();
  const [code] = await ended;
  if (code !== 0) throw new Error("The repository could not be made.");
  // The import writes only to git's own store, so the files appear in the folder with this step.
  git("reset", "-q", "--hard");
}
