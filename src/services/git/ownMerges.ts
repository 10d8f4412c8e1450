/** A rebase leaves merges out, and without a word whatever somebody has written into them beside their conflicts. */
import { runQuery } from "./look.ts";

/** The files that only the branch's merges hold so. `known`: shell text, the commits that a rebase would leave alone. */
export async function listWrittenInMerges(known: string, root?: string): Promise<string[]> {
  const written = await runQuery(
    `for merge in $(git rev-list --min-parents=2 --max-parents=2 HEAD --not ${known}); do
  joined=$(git -c core.quotePath=false merge-tree --write-tree --no-messages --name-only "$merge^1" "$merge^2")
  tree=$(printf '%s\\n' "$joined" | head -n 1)
  git -c core.quotePath=false diff-tree -r --name-only "$tree" "$merge" | grep -vxFe "$joined"
done
true`,
    root,
  );
  return [...new Set((written ?? "").split("\n").filter(Boolean))];
}
