/** What git's own search doesn't read as text: where a link leads, and letters of two bytes. */
import { git } from "../hosted-git/git.ts";

/** Pictures and programs are longer, or skipped at a glance. */
const LONGEST = 1024 * 1024;
const AT_ONCE = 32 * LONGEST;
const GLANCE = 1000;

function readText(bytes: Buffer): string {
  const seen = bytes.subarray(0, GLANCE);
  const zeros = seen.reduce((count, byte) => count + Number(byte === 0), 0);
  return zeros === 0 || zeros > seen.length / 4 ? bytes.toString().replaceAll("\0", "") : "";
}

/** Names the files of a commit in which `isWanted` finds something. */
export async function searchOddTexts(
  folder: string,
  commit: string,
  names: readonly string[],
  isWanted: (text: string) => boolean,
  signal: AbortSignal,
): Promise<string[]> {
  // git is asked line by line.
  const askable = names.filter((name) => !name.includes("\n"));
  const ask = (how: string, files: readonly string[]) =>
    git(folder, ["cat-file", how], { input: files.map((name) => `${commit}:${name}\n`).join(""), signal });
  if (askable.length === 0) return [];
  const sizes = (await ask("--batch-check", askable)).text.split("\n");
  const groups: string[][] = [];
  let room = 0;
  for (const [index, name] of askable.entries()) {
    const size = Number(/ blob (\d+)$/.exec(sizes[index] ?? "")?.[1] ?? 0);
    if (size === 0 || size > LONGEST) continue;
    if (room < size) {
      groups.push([]);
      room = AT_ONCE;
    }
    groups.at(-1)?.push(name);
    room -= size;
  }
  const found: string[] = [];
  for (const group of groups) {
    let { bytes } = await ask("--batch", group);
    for (const name of group) {
      const start = bytes.indexOf("\n") + 1;
      const end = start + Number(bytes.toString("latin1", 0, start).split(" ")[2]);
      if (isWanted(readText(bytes.subarray(start, end)))) found.push(name);
      bytes = bytes.subarray(end + 1);
    }
  }
  return found;
}
