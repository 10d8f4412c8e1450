import type { ChangeListener } from "../changes/watchedFolder.ts";
import type { ToolContext } from "./tool.ts";

/** `id`: of the one diff that there will be. */
export const changeListener = (
  { folders, emit, history }: Pick<ToolContext, "folders" | "emit" | "history">,
  id?: string,
): ChangeListener => ({
  nameOf: (file) => folders.locate(file).shown,
  onDiff: (diff) => {
    if (!diff.aside) history.noteChange(diff.path);
    emit("diff", diff, id);
  },
  onConflictEnded: (ended) => emit("conflict_ended", ended),
  onUnclear: (paths) => emit("unclear_changes", { paths }),
});

/** Looks at all folders at once. The action begins when each has been seen. */
async function inEachFolder<T>(
  all: readonly string[],
  action: () => Promise<T>,
  record: (folder: string, inner: () => Promise<T>) => Promise<T>,
): Promise<T> {
  if (all.length === 0) return action();
  const seen = Promise.withResolvers<void>();
  const result = seen.promise.then(action);
  let count = 0;
  const inner = () => {
    count++;
    if (count === all.length) seen.resolve();
    return result;
  };
  const records = all.map((folder) => record(folder, inner));
  // One that can't be looked at must not keep the others waiting.
  for (const each of records) each.catch(seen.reject);
  await Promise.allSettled([result, ...records]);
  await Promise.all(records);
  return result;
}

/** For the agent's work on one prompt, beside which its commands may go on. */
export const recordTurn = <T>(context: ToolContext, action: () => Promise<T>): Promise<T> =>
  inEachFolder(context.folders.apart, action, (folder, inner) =>
    context.changes.duringTurn(folder, context.terminals, changeListener(context), inner),
  );

/** Tells what a command, or a server's tool, changes in the folders while it is waited for. */
export function recordChanges<T>(context: ToolContext, action: () => Promise<T>): Promise<T> {
  const { changes, folders, history, terminals } = context;
  history.beginChanging();
  const record = (folder: string, inner: () => Promise<T>): Promise<T> =>
    changes.during(folder, terminals, changeListener(context), () =>
      inEachFolder(changes.repositoriesIn(folder), inner, record),
    );
  return inEachFolder(folders.apart, action, record);
}
