/** Finds out which new files are old ones, moved, so that what others had written in them stays theirs. */
import path from "node:path";
import { type FileChange, type FileState, linesWithText } from "./fileState.ts";

type Gone = readonly [place: string, state: FileState];

/** Finds which of the files that are gone a new one was made of, by lines that no other of them has. */
function findAlike(gone: readonly Gone[]): (made: FileState) => Gone | undefined {
  const owners = new Map<string, Gone | null>();
  const sizes = new Map<Gone, number>();
  for (const file of gone) {
    const lines = linesWithText(file[1]);
    sizes.set(file, lines.size);
    for (const line of lines) owners.set(line, owners.has(line) ? null : file);
  }
  return (made) => {
    const lines = linesWithText(made);
    const shared = new Map<Gone, number>();
    for (const line of lines) {
      const owner = owners.get(line);
      if (owner) shared.set(owner, (shared.get(owner) ?? 0) + 1);
    }
    const [alike, count] = [...shared].sort((a, b) => b[1] - a[1])[0] ?? [];
    return alike && Number(count) * 2 >= Math.min(lines.size, sizes.get(alike) ?? 0) ? alike : undefined;
  };
}

/** Finds where a new file lay before. */
export function findOrigins(gone: readonly Gone[]): (file: string, made: FileState) => Gone | undefined {
  let alikeOf: ReturnType<typeof findAlike> | undefined;
  return (file, made) => {
    const others = gone.filter(([place]) => place !== file);
    const same = others.find(([, { name }]) => name === made.name);
    const edited = same ?? others.find(([place]) => path.basename(place) === path.basename(file));
    alikeOf ??= findAlike(gone);
    return edited ?? alikeOf(made);
  };
}

/** Tells of a new file where it lay before: what others had written there is no more the agent's than it was. */
export function splitMove(
  file: string,
  changes: FileChange[],
  originOf: ReturnType<typeof findOrigins>,
): void {
  const [made] = changes;
  if (!made?.after || made.before) return;
  const { after, order } = made;
  const [movedFrom, state] = originOf(file, after) ?? [];
  if (movedFrom === undefined || !state || movedFrom === file) return;
  changes.splice(0, 1, { ...made, after: state, order: order - 0.25, movedFrom });
  if (state.name !== after.name) changes.splice(1, 0, { before: state, after, order });
}
