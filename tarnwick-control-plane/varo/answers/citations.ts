/** Marks such as [2] in an answer name the passage that says what stands before them. */

/** Models also write "[1, 2]" and "【1】". The first passage is 1, so "list[0]" is none. */
const MARK = /((?<!\s)\s*)[[【]([1-9]\d?(?: ?, ?[1-9]\d?)*)[\]】]/g;
/** What may still become a mark, or the space before one. */
const OPEN_END = /(?<!\s)\s*([[【][\d, ]{0,40})?$/;

/** Writes all marks alike and leaves out those that name no passage. */
export async function* settleMarks(
  pieces: AsyncIterable<string>,
  passages: number,
  onMark: () => void,
): AsyncGenerator<string> {
  const settle = (text: string) =>
    text.replace(MARK, (_mark, space: string, numbers: string) => {
      onMark();
      const known = numbers.split(",").filter((n) => Number(n) <= passages);
      return known.length > 0 ? space + known.map((n) => `[${Number(n)}]`).join("") : "";
    });
  let held = "";
  for await (const piece of pieces) {
    held += piece;
    const end = held.search(OPEN_END);
    const text = settle(held.slice(0, end));
    held = held.slice(end);
    if (text) yield text;
  }
  if (held) yield settle(held);
}

export const withoutMarks = (text: string): string => text.replace(MARK, "");
