/** The code in an answer that was to be nothing else. */

/** Fences may be part of what is written there. */
export const mayHoldFences = (language: string): boolean => /markdown|mdx|plaintext/.test(language);

/** "Here is the code:" and blank lines, behind which a fence may be on its way. */
const ANNOUNCEMENT = /^[^\n]*(:\s*\n\s*`{0,2})?$/;
const ANNOUNCED = /^[^\n]*:\s*\n\s*(?=```)/;
const FENCE_END = /(^|\n)```[ \t]*\r?\n/;

/**
 * Takes off the code fence that many models can't leave out, and what they say around it, without waiting for the end
 * of the text. In a text with fences of its own (`isProse`), only one around all of it is none of the text.
 */
export async function* withoutFence(
  pieces: AsyncIterable<string> | Iterable<string>,
  isProse = false,
): AsyncGenerator<string> {
  let held = "";
  let state: "start" | "fenced" | "plain" | "ended" = "start";
  for await (const piece of pieces) {
    // The rest is heard all the same: an answer that is broken off there has failed.
    if (state === "ended") continue;
    held += piece;
    if (state === "start") {
      const start = isProse ? held.trimStart() : held.trimStart().replace(ANNOUNCED, "");
      if (start.startsWith("```")) {
        if (!start.includes("\n")) continue;
        held = start.slice(start.indexOf("\n") + 1);
        state = "fenced";
      } else if (isProse ? "```".startsWith(start) : ANNOUNCEMENT.test(start)) continue;
      else state = "plain";
    }
    const end = state === "fenced" && !isProse ? FENCE_END.exec(held) : null;
    if (end) {
      held = held.slice(0, end.index);
      state = "ended";
    }
    // The closing fence may still be on its way: keep back what could be its beginning.
    const keep = state === "fenced" ? (/\s*`{0,3}\s*$/.exec(held)?.[0].length ?? 0) : 0;
    const ready = held.slice(0, held.length - keep);
    held = held.slice(held.length - keep);
    if (ready) yield ready;
  }
  const rest = state === "fenced" ? held.replace(/\s*```\s*$/, "") : held;
  if (rest) yield rest;
}
