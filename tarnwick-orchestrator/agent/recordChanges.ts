import type { ChangeListener } from "../changes/changeRecorder.ts";
import type { ToolContext } from "./tool.ts";

export const changeListener = ({ folders, emit }: ToolContext): ChangeListener => ({
  nameOf: (file) => folders.locate(file).shown,
  onDiff: (diff) => emit("diff", diff),
  onUnclear: (paths) => emit("unclear_changes", { paths }),
});

/** Tells what a command, or a server's tool, changes in the folder while it is waited for. */
export const recordChanges = <T>(context: ToolContext, action: () => Promise<T>): Promise<T> =>
  context.changes.during(context.folders.root, context.terminals, changeListener(context), action);
