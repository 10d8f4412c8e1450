import { existsSync } from "node:fs";
import path from "node:path";
import { git } from "../hosted-git/git.ts";

const data = (text: string) => `data ${Buffer.byteLength(text)}\n${text}\n`;

/**
 * A commit right in a hosted repository, for tests that aren't about pushing: that takes a dozen processes.
 * A new branch begins at `from`, or without history.
 */
export async function commitFiles(
  folder: string,
  branch: string,
  files: Record<string, string>,
  from = branch,
): Promise<void> {
  // Without this, git would start another program to unpack the objects.
  const asPack = ["-c", "fastimport.unpackLimit=1"];
  const isThere = (name: string) => existsSync(path.join(folder, "refs/heads", name));
  const parent = [branch, from].find(isThere);
  const input = [
    `commit refs/heads/${branch}\ncommitter Ada <ada@example.com> now\n`,
    data("Change"),
    parent ? `from refs/heads/${parent}^0\n` : "",
    ...Object.entries(files).map(([name, text]) => `M 100644 inline ${name}\n${data(text)}`),
  ];
  await git(folder, [...asPack, "fast-import", "--quiet", "--date-format=now"], { input: input.join("") });
}
