/** The branches that runs commit to. */
import { clip } from "../../src/lib/format/clip.ts";
import type { RunDesk } from "./desk.ts";
import type { Run } from "./records.ts";

const LONGEST_TITLE = 72;

export function titleOf(prompt: string): string {
  const [line = ""] = prompt.trim().split("\n");
  return clip(line, LONGEST_TITLE) || "Changes";
}

export const AGENT_BRANCHES = "tarnwick/";

/** The name of a branch: "tarnwick/fix-the-login-x7k2". */
function newBranchName(prompt: string, runId: string): string {
  const words = titleOf(prompt)
    .normalize("NFKD")
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .slice(0, 40)
    .replace(/^-|-$/g, "");
  return `${AGENT_BRANCHES}${[
    words || "run",
    runId
      .slice(-6)
      .toLowerCase()
      .replace(/[^a-z0-9]/g, "0"),
  ].join("-")}`;
}

/** Whether nobody but the run commits to its branch. */
export const hasOwnBranch = ({ request, progress }: Run): boolean =>
  request.ownBranch !== false || (progress.earlier ?? 0) > 0;

export function nextBranchName({ run, hide }: Pick<RunDesk, "run" | "hide">, earlier: number): string {
  const { id, request } = run();
  return newBranchName(hide(request.prompt), id) + (earlier > 0 ? `-${earlier + 1}` : "");
}
