/*
 * Feeds hand-written event streams to the parser and checks which payloads come out, when, and
 * what each option changes.
 */
import { describe, expect, it } from "vitest";
import { createSseParser } from "./sse.ts";

describe("createSseParser", () => {
  it("reads a block once its closing blank line has arrived, however the text is cut", () => {
    // Only the first and last blocks count: the second begins with a comment instead of "data:",
    // and the third isn't JSON. The last has no space after the colon.
    const stream =
      'data: {"delta":"a"}\n\n: comment\ndata: {"delta":"x"}\n\ndata: nonsense\n\ndata:{"delta":"ü\\n"}\n\n';
    // Size 1 splits even the blank line between two pushes, so the parser has to keep the
    // unfinished rest.
    for (const size of [1, 7, stream.length]) {
      const parser = createSseParser();
      const events = [];
      for (let at = 0; at < stream.length; at += size)
        events.push(...parser.push(stream.slice(at, at + size)));
      expect(events).toEqual([{ delta: "a" }, { delta: "ü\n" }]);
    }
  });

  it("ignores everything after the end mark, in the same piece and later", () => {
    const parser = createSseParser();
    expect(parser.push('data: {"delta":"a"}\n\ndata: [DONE]\n\ndata: {"delta":"b"}\n\n')).toEqual([
      { delta: "a" },
    ]);
    expect(parser.done).toBe(true);
    expect(parser.push('data: {"delta":"c"}\n\n')).toEqual([]);
  });

  it("drops an unclosed last block unless told to accept it", () => {
    // Without a blank line `push` returns nothing and holds the text back; `end` then hands it out
    // or drops it.
    const last = (acceptUnclosed: boolean) => {
      const parser = createSseParser({ acceptUnclosed });
      return [...parser.push('data: {"delta":"a"}'), ...parser.end()];
    };
    expect(last(false)).toEqual([]);
    expect(last(true)).toEqual([{ delta: "a" }]);
  });

  it("throws the stream's error only when told to", () => {
    const failure = 'data: {"error":"Out of credit."}\n\n';
    expect(createSseParser().push(failure)).toEqual([{ error: "Out of credit." }]);
    expect(() => createSseParser({ throwOnError: true }).push(failure)).toThrow("Out of credit.");
  });
});
