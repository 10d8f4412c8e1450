import type { ChangeListener } from "../changes/changeRecorder.ts";
import type { ToolContext } from "./tool.ts";

export const changeListener = ({ folders, emit, history }: ToolContext): ChangeListener => ({
  nameOf: (file) => folders.locate(file).shown,
  onDiff: (diff) => {
    if (!diff.aside) history.noteChange(diff.path);
    emit("diff", diff);
  },
  onConflictEnded: (ended) => emit("conflict_ended", ended),
  onUnclear: (paths) => emit("unclear_changes", { paths }),
});

/** For the agent's work on one prompt, beside which its commands may go on. */
export const recordTurn = <T>(context: ToolContext, action: () => Promise<T>): Promise<T> =>
  context.changes.duringTurn(context.folders.root, context.terminals, changeListener(context), action);

/** Tells what a command, or a server's tool, changes in the folder while it is waited for. */
export const recordChanges = <T>(context: ToolContext, action: () => Promise<T>): Promise<T> =>
  context.changes.during(context.folders.root, context.terminals, changeListener(context), action);
