import { changedPath, quotePath } from "./paths.ts";
import { readGit } from "./run.ts";

export interface BlameLine {
  sha: string;
  author: string;
  /** ISO 8601. */
  date: string;
  /** 1 for the first line. */
  line: number;
  content: string;
}

export async function blameFile(path: string, root?: string): Promise<BlameLine[]> {
  return parseBlame((await readGit(`blame --line-porcelain -- ${quotePath(changedPath(path))}`, root)) ?? "");
}

/** A header line, "<key> <value>" lines, and the text behind a tab, for every line of the file. */
function parseBlame(output: string): BlameLine[] {
  const lines: BlameLine[] = [];
  let current = { sha: "", author: "", date: "", line: 0 };
  for (const text of output.split("\n")) {
    const header = /^([0-9a-f]{40}) \d+ (\d+)/.exec(text);
    if (text.startsWith("\t")) lines.push({ ...current, content: text.slice(1) });
    else if (header) current = { sha: header[1] ?? "", author: "", date: "", line: Number(header[2]) };
    else if (text.startsWith("author ")) current.author = text.slice("author ".length);
    else if (text.startsWith("author-time ")) {
      current.date = new Date(Number(text.slice("author-time ".length)) * 1000).toISOString();
    }
  }
  return lines;
}
