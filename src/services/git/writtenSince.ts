/** What others write while the user is asked whether to throw files away: the question didn't speak of that. */
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { quotePath } from "./paths.ts";
import { runQuery } from "./run.ts";

/** An empty file among git's records: its time is that of the disk on which the others are. */
export type Moment = string;

export const noteMoment = async (root: string): Promise<Moment | null> =>
  (await runQuery('mktemp "$(git rev-parse --absolute-git-dir)/tarnwick-asked.XXXXXX"', root))?.trim() ||
  null;

export const forgetMoment = (moment: Moment, root: string): Promise<unknown> =>
  runQuery(`rm -f ${quoteShellArg(moment)}`, root);

/** Files of which git knows an older text, or none at all. */
export type LostFiles = "changed" | "new" | "both";

/** The files of `lost` among `paths` that were written after the noted moment, which is then forgotten. */
export async function listWrittenSince(
  moment: Moment,
  lost: LostFiles,
  paths: readonly string[],
  root: string,
): Promise<string[]> {
  const names = paths.map(quotePath).join(" ");
  const changed = `$git diff --name-only --relative -z HEAD -- ${names}`;
  const added = `$git ls-files --others --exclude-standard -z -- ${names}`;
  const output = await runQuery(
    `asked=${quoteShellArg(moment)}
trap 'rm -f "$asked"' EXIT
git="git --literal-pathspecs"
{ ${[lost !== "new" && changed, lost !== "changed" && added].filter(Boolean).join("; ")}; } |
  xargs -0 printf './%s\\0' | xargs -0 sh -c 'asked=$0; find "$@" -prune -cnewer "$asked" 2>/dev/null; :' "$asked"`,
    root,
  );
  return (output ?? "")
    .split("\n")
    .filter((line) => line.startsWith("./"))
    .map((line) => line.slice("./".length))
    .filter(Boolean);
}
