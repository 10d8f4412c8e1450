/** A rebase leaves merges out, and without a word whatever somebody has written into them. */
import { readGit } from "./look.ts";

/** The files that only the branch's merges hold so. `known`: shell text, the commits that a rebase would leave alone. */
export async function listWrittenInMerges(known: string, root?: string): Promise<string[]> {
  const look = "-c core.quotePath=false log --merges --remerge-diff --name-only --format=";
  const written = await readGit(`${look} HEAD --not ${known}`, root);
  return [...new Set((written ?? "").split("\n").filter(Boolean))];
}
