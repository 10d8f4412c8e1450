/** The code in an answer that was to be nothing else. */

/** Fences may be part of what is written there. */
export const mayHoldFences = (language: string): boolean => /markdown|mdx|plaintext/.test(language);

/** A fence of any length, or the mark with which the request shows what to replace. */
const OPENING = /^[ \t]*(?:(`{3,}|~{3,})[^`\n]*\n|<selection>\n?)/m;
/** The last line may still become one. */
const UNFINISHED = /^\s*(`{1,2}|`{3,}[^`\n]*|~+[^\n]*|<[a-z]*)?$/;
const CODE = /[{}[\]=;<>\\`|]|\w\(|"""|'''|\/\*/;
/** What could be the closing mark, or its beginning. */
const LAST_MARK = /\s*([`~]+|<\/?[a-z]*>?)?\s*$/;

/** No line is code, but for the names in it. A fence behind code would be inside one of its texts. */
const isTalk = (text: string): boolean =>
  text.split("\n").every((line) => !CODE.test(line.replace(/`[^`]+`/g, "")));

/**
 * Takes off the code fence that many models can't leave out, and what they say around it, without waiting for the end
 * of the code. In a text with fences of its own (`isProse`), only one around all of it is none of the text.
 */
export async function* withoutFence(
  pieces: AsyncIterable<string> | Iterable<string>,
  isProse = false,
): AsyncGenerator<string> {
  let held = "";
  let closing = "";
  let state: "start" | "inside" | "plain" | "ended" = "start";
  const isBefore = (text: string) => (isProse ? text.trim() === "" : isTalk(text));
  for await (const piece of pieces) {
    // The rest is heard all the same: an answer that is broken off there has failed.
    if (state === "ended") continue;
    held += piece;
    if (state === "start") {
      const opening = OPENING.exec(held);
      const lastLine = held.lastIndexOf("\n") + 1;
      if (opening && isBefore(held.slice(0, opening.index))) {
        held = held.slice(opening.index + opening[0].length);
        closing = opening[1] ?? "</selection>";
        state = "inside";
      } else if (isBefore(held.slice(0, lastLine)) && (!isProse || UNFINISHED.test(held.slice(lastLine))))
        continue;
      else state = "plain";
    }
    const end =
      state === "inside" && !isProse ? new RegExp(`(^|\\n)[ \\t]*${closing}[ \\t]*\\r?\\n`).exec(held) : null;
    if (end) {
      held = held.slice(0, end.index);
      state = "ended";
    }
    const keep = state === "inside" ? (LAST_MARK.exec(held)?.[0].length ?? 0) : 0;
    const ready = held.slice(0, held.length - keep);
    held = held.slice(held.length - keep);
    if (ready) yield ready;
  }
  const rest = state === "inside" ? held.replace(new RegExp(`\\s*${closing}\\s*$`), "") : held;
  if (rest) yield rest;
}
