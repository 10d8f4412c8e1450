/**
 * The files of a project that a command runs, as the local service finds them. Whoever has agreed to the command has seen
 * them as they were; a pull or somebody's branch may change them.
 */
export interface ProjectScript {
  path: string;
  /** What stands in it now, as git names contents. */
  content: string;
  /** What was committed there; "" for a file that no branch can have brought. */
  committed: string;
}

/**
 * What others have changed since the user saw it. What the user changes here goes on running, also once it is
 * committed, as long as it is kept as known. Without `known` whatever is there counts.
 */
export const changedScripts = (known: readonly string[] | undefined, scripts: readonly ProjectScript[]) =>
  scripts.filter(
    ({ path, content, committed }) =>
      known && committed && ![content, committed].some((one) => known.includes(`${path} ${one}`)),
  );

const MOST_CONTENTS = 20;

/** `known` itself when there is nothing new. */
export const withScripts = (known: readonly string[], scripts: readonly ProjectScript[]): readonly string[] =>
  scripts.reduce((all, { path, content }) => {
    const entry = `${path} ${content}`;
    if (all.includes(entry)) return all;
    const ofFile = all.filter((one) => one.startsWith(`${path} `));
    const tooOld = ofFile.slice(0, Math.max(0, ofFile.length + 1 - MOST_CONTENTS));
    return [...all.filter((one) => !tooOld.includes(one)), entry];
  }, known);
