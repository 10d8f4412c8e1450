export interface JoinedText {
  text: string;
  /** Both have changed the same lines: they stand in the text, between marks. */
  inConflict: boolean;
}

const linesOf = (text: string) => (text ? text.split("\n") : []);

/** What two people have made of one text, in one. */
export async function joinWithMarks(
  before: string,
  mine: string,
  theirs: string,
  theirName: string,
): Promise<JoinedText> {
  const { merge } = await import("node-diff3");
  const { conflict, result } = merge(linesOf(mine), linesOf(before), linesOf(theirs), {
    label: { a: "your edit", b: theirName },
  });
  return { text: result.join("\n"), inConflict: conflict };
}
