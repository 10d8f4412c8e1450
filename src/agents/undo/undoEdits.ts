/** Takes back what an agent did to files, and leaves what others have changed in them since. */
import { chooseAction } from "../../app/notices/notices.ts";
import { pathOnHost } from "../../lib/folderAddress.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { pathWithin } from "../../lib/paths.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { createCheckpoint } from "../../services/git/checkpoints.ts";
import { readSnapshotFile, replaceFile, revertFileToSnapshot } from "../../services/git/snapshots.ts";
import { readFileIfExists } from "../../services/orchestrator/index.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { diffsByPath, textBefore } from "./agentEdits.ts";
import { type FileText, mergeText, withEdits, withoutEdits } from "./textMerge.ts";

/** The way of one file from one text to another. */
interface FileStep {
  path: string;
  /** undefined: others have changed so much that nobody can tell. */
  from: FileText | undefined;
  to: FileText;
}

export interface UndoRequest {
  root: string;
  /** Holds the files as they were before the edits; null without git. */
  snapshot: string | null;
  events: readonly SessionEvent[];
  /** What the user finds the present files under, in the list of checkpoints. */
  title: string;
}

export interface UndoResult {
  /** The files that are without the agent's edits now. */
  undone: string[];
  failed: { path: string; reason: string }[];
  takeBack(): Promise<void>;
}

/** Answers null when the user would rather leave all as it is. */
export async function undoEdits({ root, snapshot, events, title }: UndoRequest): Promise<UndoResult | null> {
  const failed: UndoResult["failed"] = [];
  const steps: FileStep[] = [];
  for (const [path, diffs] of diffsByPath(events)) {
    const step = pathWithin(pathOnHost(root), path) ? await stepBefore(path, diffs, root, snapshot) : null;
    if (step) steps.push(step);
    else failed.push({ path, reason: `${path} has changed too much since, and no snapshot holds it.` });
  }
  const back = await takeSteps(steps, root, snapshot, title, failed);
  return (
    back && {
      undone: back.done,
      failed,
      async takeBack() {
        const problems: UndoResult["failed"] = [];
        await takeSteps(back.steps, root, back.snapshot, "Before taking an undo back", problems);
        if (problems.length > 0) throw new Error(problems.map(({ reason }) => reason).join("\n"));
      },
    }
  );
}

async function stepBefore(
  path: string,
  diffs: readonly string[],
  root: string,
  snapshot: string | null,
): Promise<FileStep | null> {
  const before = await textBefore(path, diffs, root, snapshot);
  const from = before === undefined ? undefined : withEdits(before, diffs);
  if (before !== undefined && from !== undefined) return { path, from, to: before };
  // The agent also edited lines that others had written meanwhile.
  const now = await readFileIfExists(path, root);
  const to = withoutEdits(now, diffs);
  if (to !== undefined) return { path, from: now, to };
  return before === undefined ? null : { path, from, to: before };
}

interface WayBack {
  /** Also those that had arrived already. */
  done: string[];
  steps: FileStep[];
  snapshot: string | null;
}

/** Asks where others have changed the same lines. Answers the way back; null when the user says no. */
async function takeSteps(
  steps: readonly FileStep[],
  root: string,
  snapshot: string | null,
  title: string,
  failed: UndoResult["failed"],
): Promise<WayBack | null> {
  const planned = await Promise.all(
    steps.map(async ({ path, from, to }) => {
      const now = await readFileIfExists(path, root);
      const merged = from === undefined ? { text: to, clashes: now !== to } : mergeText(now, from, to);
      return { path, now, isAsBefore: merged.text === to, ...merged };
    }),
  );
  const clashing = planned.filter(({ clashes }) => clashes).map(({ path }) => path);
  const choice = clashing.length > 0 ? await askAboutClashes(clashing) : "all";
  if (!choice) return null;
  const chosen = planned.filter(({ clashes }) => choice === "all" || !clashes);
  const done = chosen.filter(({ now, text }) => now === text).map(({ path }) => path);
  if (done.length === chosen.length) return { done, steps: [], snapshot };

  const present = await createCheckpoint(`before-restore-${Date.now()}`, root, title);
  const back: FileStep[] = [];
  for (const { path, now, text, isAsBefore } of chosen) {
    if (now === text) continue;
    // The user may have thought about the question for a while.
    if ((await readFileIfExists(path, root)) !== now) {
      failed.push({ path, reason: `${path} was changed in this moment. Try again.` });
      continue;
    }
    const result = await putText(path, now, text, root, isAsBefore ? snapshot : null).catch(
      (error: unknown) => ({
        ok: false,
        output: messageOf(error),
      }),
    );
    if (result.ok) back.push({ path, from: text, to: now });
    else failed.push({ path, reason: result.output.trim() });
  }
  notifyWorkspaceChanged();
  done.push(...back.map(({ path }) => path));
  return { done, steps: back, snapshot: present?.ref ?? null };
}

/** git also knows the file's mode, and what of it was staged. */
async function putText(path: string, now: FileText, text: FileText, root: string, snapshot: string | null) {
  const isHeld = snapshot !== null && (await readSnapshotFile(path, root, snapshot)) === text;
  return isHeld ? revertFileToSnapshot(path, true, root, snapshot) : replaceFile(path, now, text, root);
}

const askAboutClashes = (paths: readonly string[]) =>
  chooseAction<"all" | "others">({
    title: "Others have changed the same lines",
    message: `Since the agent's edit, these were changed in the same places, by you or by somebody else:\n\n${paths.join("\n")}\n\nTo undo the agent's work there means to lose those changes as well.`,
    choices: [
      { value: "all", label: "Undo there, too" },
      { value: "others", label: "Leave these files" },
    ],
  });
