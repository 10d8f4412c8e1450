/** Tells who has had a hand in a file since the last commit, by the names of its states alone. */
import type { Change } from "./history.ts";

export interface Makers {
  /** The agent has, or somebody has undone its work. */
  isOwn: boolean;
  /** Others had changed it before the agent did, or may have. */
  isBegun: boolean;
  /** Others have changed it since. */
  isEdited: boolean;
}

export type NamedChange = Change<string | null> & {
  isAside?: boolean | undefined;
  wasCommitted?: boolean | undefined;
};

/**
 * `changes`: all that one agent did to the file, each by itself: joined, they no longer tell of the commits between. As long as
 * the file wasn't as committed, nobody knows who has made the difference.
 */
export function makersOf(
  committed: string | null,
  changes: readonly NamedChange[],
  now: string | null,
): Makers {
  let last = changes[0]?.before ?? null;
  let [isBegun, isEdited, isOwn] = [last !== committed, false, false];
  let isUndone = false;
  let hadOthers = isBegun && !changes[0]?.wasCommitted;
  /** With what others had written. Any later command may bring it back. */
  const aside = new Set<string | null>();
  const startAnew = () => {
    [isBegun, isEdited, isOwn] = [false, false, false];
  };
  const reach = (state: string | null) => {
    if (state === last) return;
    if (state === committed) startAnew();
    else if (isOwn && !isUndone) isEdited = true;
    else isBegun = true;
    last = state;
  };
  for (const { before, after, isAside, isUndo } of changes) {
    hadOthers ||= before !== last;
    reach(before);
    if (isAside && hadOthers && (isBegun || isEdited)) aside.add(before);
    else if (!isUndo && aside.delete(after)) isBegun = true;
    // It was as committed before, or was committed like that later on.
    else if (after === committed) startAnew();
    // What is left then is nobody's, or that of others.
    if (isUndo && hadOthers && after !== committed) isBegun = true;
    isOwn = after !== committed;
    isUndone = isUndo === true;
    last = after;
  }
  reach(now);
  return { isOwn, isBegun: isBegun || aside.size > 0, isEdited };
}
