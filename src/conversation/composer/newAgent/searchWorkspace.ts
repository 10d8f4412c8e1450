import { quoteShellArg } from "../../../lib/quoteShellArg.ts";
import { runLook } from "../../../services/git/run.ts";

const MAX_LENGTH = 6000;

/** Lines of the active root's files that hold the text, as text. */
export async function searchWorkspace(query: string): Promise<string> {
  const text = quoteShellArg(query);
  const { stdout, stderr } = await runLook(
    `rg -n --color=never -m 60 -- ${text} . 2>/dev/null || grep -rn -- ${text} . 2>/dev/null | head -60`,
  );
  return (stdout + stderr).slice(0, MAX_LENGTH).trim() || "(no matches)";
}
