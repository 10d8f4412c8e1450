/*
 * Checks the highlighter without its worker: first what the HTML of a line looks like, then that
 * pieces reused from earlier calls give the same result as a new reading. Both tests share the
 * module's list of readings, so the order of the calls inside a test matters.
 */
import { expect, test } from "vitest";
import { escapeHtmlText } from "../../lib/escapeHtml.ts";
import { highlightText } from "./highlightText.ts";

/**
 * Removes the tags but leaves the entities, which is why the results are compared with the escaped
 * code and not with the code itself.
 */
const textOf = (html: string) => html.replace(/<[^>]*>/g, "");

test("colours differ by scheme; what no grammar knows is plain text; markup stays text", async () => {
  const code = "const a: Map<string> = x && `y`;\n";
  const dark = await highlightText({ code, lang: "ts", scheme: "dark" });
  const light = await highlightText({ code, lang: "ts", scheme: "light" });
  // The line break at the end of the code opens a second, empty line, which has to come back too.
  expect(dark).toHaveLength(2);
  expect(dark[0]).toMatch(/^<span style="color:#/);
  expect(dark[0]).not.toBe(light[0]);
  expect(dark.map(textOf).join("\n")).toBe(escapeHtmlText(code));
  const plain = await highlightText({ code, lang: "klingon", scheme: "dark" });
  expect(plain.map(textOf).join("\n")).toBe(escapeHtmlText(code));
});

test("a text that grows, or changes in the middle, ends as if it had been read at once", async () => {
  // A comment and a string that are open over several pieces of the text.
  const lines = Array.from({ length: 240 }, (_, i) =>
    i === 30 ? "/* long" : i === 120 ? "*/ const s = `" : i === 200 ? "`; let z = 1;" : `word ${i}`,
  );
  const request = (code: string) => ({ code, lang: "javascript", scheme: "dark" as const });
  const whole = lines.join("\n");
  // Steps of 97 characters mostly cut within a line, so the last piece keeps changing while the
  // full pieces of 50 lines before it are taken from the previous reading.
  for (let end = 10; end < whole.length; end += 97) await highlightText(request(whole.slice(0, end)));
  const grown = await highlightText(request(whole));
  const changed = await highlightText(request(whole.replace("word 60", "*/")));
  // Another beginning, so that nothing of the earlier reading is taken over.
  const fresh = async (text: string) => (await highlightText(request(`0\n${text}`))).slice(1);
  // The line put in front also shifts each cut between pieces by one line, so equality shows that
  // the place of the cuts leaves no trace in the colours.
  expect(grown).toEqual(await fresh(whole));
  expect(changed).toEqual(await fresh(whole.replace("word 60", "*/")));
});
