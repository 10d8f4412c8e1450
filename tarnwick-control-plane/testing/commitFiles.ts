import { findBranch } from "../hosted-git/contents.ts";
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
  const parent = (await findBranch(folder, branch)) ?? (await findBranch(folder, from));
  const input = [
    `commit refs/heads/${branch}\ncommitter Ada <ada@example.com> now\n`,
    data("Change"),
    parent ? `from ${parent}\n` : "",
    ...Object.entries(files).map(([name, text]) => `M 100644 inline ${name}\n${data(text)}`),
  ];
  await git(folder, ["fast-import", "--quiet", "--date-format=now"], { input: input.join("") });
}
