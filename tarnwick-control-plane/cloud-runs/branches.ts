/** The branches that runs commit to. */
import { clip } from "../../src/lib/format/clip.ts";
import type { RunDesk } from "./desk.ts";
import type { Run, RunRequest } from "./records.ts";

const LONGEST_TITLE = 72;

export function titleOf(text: string): string {
  const [line = ""] = text.trim().split("\n");
  return clip(line, LONGEST_TITLE) || "Changes";
}

/** What the run is called after, whole. */
export const subjectOf = ({ title, prompt }: RunRequest): string => title ?? prompt;

export const AGENT_BRANCHES = "tarnwick/";

/** The name of a branch: "tarnwick/fix-the-login-x7k2". */
function newBranchName(subject: string, runId: string): string {
  const words = titleOf(subject)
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
  request.ownBranch !== false || (progress.work?.earlier ?? 0) > 0;

export function nextBranchName({ run, hide }: Pick<RunDesk, "run" | "hide">, earlier: number): string {
  const { id, request, progress } = run();
  const { isRefused, branch } = progress.work ?? {};
  const name = isRefused && branch ? branch : newBranchName(hide(subjectOf(request)), id);
  return name + (earlier > 0 ? `-${earlier + 1}` : "");
}
