/*
 * Pins the text that consoleText gives for values of many kinds, and how it fills a format string.
 * Where a stack trace or a library's own fields vary, a pattern takes the place of the full text.
 */
import { expect, test } from "vitest";
import { consoleText } from "./consoleText.ts";

test("a page's console tells what the values are, and what JSON leaves out of them", async () => {
  const told = (...values: unknown[]) => consoleText(values);
  expect(told("total", 3, { a: [1, "two"], at: new Date(0) }, null)).toBe(
    'total 3 {"a":[1,"two"],"at":"1970-01-01T00:00:00.000Z"} null',
  );
  expect(told(NaN, undefined, 10n, /a"b/g)).toBe('NaN undefined 10n /a"b/g');
  expect(told({ sum: NaN, name: undefined, list: [undefined] })).toBe(
    '{"sum":NaN,"name":undefined,"list":[undefined]}',
  );
  expect(told(new Map([["a", { b: new Set([1]) }]]))).toBe('Map [["a",{"b":Set [1]}]]');
  expect(told({ error: new TypeError('no "lamp"') })).toMatch(/^\{"error":TypeError: no "lamp"\n +at .*\}$/s);
  // A server's library may have put another class in place of the global one.
  expect(told(await fetch("data:,lamp"))).toMatch(/^Response \{.*"status":200,"ok":true/);
  expect(told(Promise.resolve())).toBe("Promise {}");
  const node = { name: "root", children: [{}] as object[] };
  node.children.push({ parent: node });
  // The child's link back to the root makes JSON.stringify throw, so a second, shallow pass writes
  // {...} for the inner array.
  expect(told(node)).toBe('{"name":"root","children":{...}}');
});

test("a page's console fills in what a text leaves open", () => {
  // %c swallows the style, the two %s take the next two values, the second of them empty, %d takes
  // 5, and "more" is left over and follows after a space.
  expect(consoleText(["%cno key%s%s See %d%%", "color: red", " in `App`", "", 5, "more"])).toBe(
    "no key in `App` See 5% more",
  );
  expect(consoleText(["100%s sure"])).toBe("100%s sure");
  expect(consoleText(["%o\n%s", new Error("dim")])).toMatch(/^Error: dim\n.*\n%s$/s);
});
