/** Takes a session's changes to files back, after asking. */

import { sessionDisplayTitle } from "../../agents/session/record.ts";
import type { AgentSession, FileMarkChanges } from "../../agents/types.ts";
import { whatStays, withMoves } from "../../agents/undo/agentEdits.ts";
import { undoEdits } from "../../agents/undo/undoEdits.ts";
import { confirmAction, showError, showToast, WAY_BACK_MS } from "../../app/notices/notices.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { checkoutWithWork } from "../../services/git/agentBranch.ts";
import { type ChangedFile, reviewMarkOf } from "./changedFiles.ts";

/**
 * Has no full stop, since `promiseOf` puts either the exception or the full stop straight after
 * it.
 */
const PROMISE = "Only what the agent changed is taken back: what you and others changed stays";
const EXCEPTION =
  ", except what programs outside Tarnwick wrote while its commands ran. Nobody can tell that apart";
/**
 * The exception is added only if the session holds a `terminal` event, as without commands there
 * is no time in which another program's writes could be mistaken for the agent's.
 */
const promiseOf = ({ events }: AgentSession) =>
  `${PROMISE}${events.some(({ type }) => type === "terminal") ? EXCEPTION : ""}.`;
const countText = (files: readonly unknown[], noun: string) =>
  `${files.length} ${noun}${files.length === 1 ? "" : "s"}`;

interface Undo {
  session: AgentSession;
  root: string;
  /** All files that the user hasn't undone yet. */
  listed: readonly ChangedFile[];
  /**
   * Gets an entry for each path: the counts at the time of the undo as the mark, or null for a
   * file whose undo was taken back.
   */
  setMarks(marks: FileMarkChanges): void;
}

/**
 * Widens the choice to the files tied to it by moves, asks, and only then undoes. Files outside
 * `listed` drop out even if a move leads to them, since those are undone already.
 */
export async function undoFiles(chosen: readonly ChangedFile[], undo: Undo): Promise<void> {
  const { session, root, listed } = undo;
  const whole = withMoves(
    session.events,
    root,
    chosen.map(({ path }) => path),
  );
  const files = listed.filter(({ path }) => whole.has(path));
  const names = new Intl.ListFormat("en").format(files.map(({ path }) => path));
  const back = files.length === 1 ? "The file goes back to how it was" : "They go back to how they were";
  // One chosen file can stand for several: if a move ties `a.ts` to `b.ts`, choosing one asks
  // about “a.ts and b.ts”, and the message says “They”. With more than one chosen, the title
  // counts the widened list instead of naming it.
  const isSure = await confirmAction({
    title:
      chosen.length === 1 ? `Undo changes to ${names}?` : `Undo all ${countText(files, "changed file")}?`,
    message: `${back} before this session started. ${promiseOf(session)}`,
    confirmLabel: "Undo",
    danger: true,
  });
  if (isSure) await undoAll(files, undo);
}

/** To take back what resolved a conflict would take away what others did, once the merge is committed. */
const mergedText = (paths: readonly string[]) =>
  `The agent resolved a conflict in ${paths.join(", ")}, and the merge is committed. To take that back, choose “Undo Last Commit” under Source Control.`;

const unchangedText = (paths: readonly string[]) =>
  `Nothing to undo in ${paths.join(", ")}: the agent's edits aren't in there now. If they are on another branch, switch to it first.`;

async function undoAll(files: readonly ChangedFile[], { session, root, setMarks }: Undo): Promise<void> {
  const paths = new Set(files.map(({ path }) => path));
  try {
    // Diffs of other files are left out, while events of all other types stay in, as they say what
    // else happened in the session. The first checkpoint is the one to go back to; later ones may
    // hold the agent's work already.
    const result = await undoEdits({
      root,
      extraRoots: session.extraRoots,
      copy: await checkoutWithWork(session),
      snapshot: session.checkpoints?.[0] ?? null,
      events: session.events.filter((event) => event.type !== "diff" || paths.has(event.path)),
      title: `Before undoing “${sessionDisplayTitle(session)}”`,
    });
    // Without a result nothing is marked and nothing is told.
    if (!result) return;
    const { undone, gone, unchanged, left, failed, takeBack } = result;
    const undoneFiles = files.filter(({ path }) => undone.includes(path));
    // Only files that were really undone get a mark, so those that failed or were left stay in the
    // list.
    setMarks(Object.fromEntries(undoneFiles.map((file) => [file.path, reviewMarkOf(file)])));
    if (failed.length > 0) {
      const names = failed.map(({ path }) => path).join(", ");
      // Files often fail for the same reason, so each reason is told once: three files with one
      // reason give three names and a single line of explanation.
      const reasons = [...new Set(failed.map(({ reason }) => reason))].join("\n");
      showToast({ kind: "error", text: `Could not undo ${names}. ${reasons}`, duration: 0 });
    }
    // A file that the result names nowhere is taken for one in which a conflict was resolved. With
    // a, b and c to undo, a undone and b failed, c is what `mergedText` speaks of. A new list in
    // the result has to be added here, or its files would be reported as merged.
    const known = new Set([...undone, ...gone, ...unchanged, ...left, ...failed.map(({ path }) => path)]);
    const merged = files.map(({ path }) => path).filter((path) => !known.has(path));
    if (merged.length > 0) showToast({ kind: "info", text: mergedText(merged), duration: WAY_BACK_MS });
    if (unchanged.length > 0)
      showToast({ kind: "info", text: unchangedText(unchanged), duration: WAY_BACK_MS });
    if (undone.length + gone.length === 0) return;
    const wayBack = {
      label: "Take back",
      // Null is set only for the paths that `takeBack` reports, so a file that couldn't be brought
      // back keeps its mark.
      run: () =>
        void takeBack().then(
          (back) => setMarks(Object.fromEntries(back.map((path) => [path, null]))),
          showError,
        ),
    };
    const names = undone.length === 1 ? undone[0] : countText(undone, "file");
    // Empty if there are only `gone` files. The toast then has just the text of `whatStays`, is of
    // kind `info` and offers no way back.
    const done = undone.length > 0 ? `The agent's edits of ${names} are undone.` : "";
    showToast({
      kind: done ? "ok" : "info",
      text: (done + whatStays(session.events, gone)).trim(),
      duration: WAY_BACK_MS,
      ...(done && { action: wayBack }),
    });
  } catch (error) {
    showToast({ kind: "error", text: `Nothing was undone. ${messageOf(error)}`, duration: 0 });
  }
}
