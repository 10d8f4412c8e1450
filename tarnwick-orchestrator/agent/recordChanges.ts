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

/** Looks at all folders in which the agent works. */
function inEachFolder<T>(
  { folders }: ToolContext,
  action: () => Promise<T>,
  record: (folder: string, inner: () => Promise<T>) => Promise<T>,
): Promise<T> {
  const all = folders.apart.reduce((inner, folder) => () => record(folder, inner), action);
  return all();
}

/** For the agent's work on one prompt, beside which its commands may go on. */
export const recordTurn = <T>(context: ToolContext, action: () => Promise<T>): Promise<T> =>
  inEachFolder(context, action, (folder, inner) =>
    context.changes.duringTurn(folder, context.terminals, changeListener(context), inner),
  );

/** Tells what a command, or a server's tool, changes in the folders while it is waited for. */
export const recordChanges = <T>(context: ToolContext, action: () => Promise<T>): Promise<T> =>
  inEachFolder(context, action, (folder, inner) =>
    context.changes.during(folder, context.terminals, changeListener(context), inner),
  );
