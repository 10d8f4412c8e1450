import * as Y from "yjs";

export interface Passage {
  /** Where it is now, whatever others have written around it; null when it was deleted. */
  find(): { start: number; end: number } | null;
  /** Where something can be put below it. */
  end(): number;
}

export function markPassage(text: Y.Text, start: number, end: number): Passage {
  const first = Y.createRelativePositionFromTypeIndex(text, start);
  // What is written right after the passage doesn't belong to it.
  const last = Y.createRelativePositionFromTypeIndex(text, end, -1);
  const indexOf = (position: Y.RelativePosition) =>
    (text.doc && Y.createAbsolutePositionFromRelativePosition(position, text.doc)?.index) ?? null;
  return {
    find() {
      const [start, end] = [indexOf(first), indexOf(last)];
      return start !== null && end !== null && start < end ? { start, end } : null;
    },
    end: () => indexOf(last) ?? text.length,
  };
}
