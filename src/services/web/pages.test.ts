// @vitest-environment jsdom
import { expect, it } from "vitest";
import { htmlToText } from "./pages.ts";

// "boldword" stays joined because `b` is no block, while each `li` starts a line even without
// closing tags.
it.each([
  [
    "<nav>Menu</nav><h1>Title</h1><p>one <b>bold</b>word<br>two</p><ul><li>a<li>b</ul>",
    "Title\none boldword\ntwo\na\nb",
  ],
  ["<p>aside</p><main>\n\n\n <p>a</p> <p>b</p></main>", "a b"],
])("reads %s", (html, text) => {
  expect(htmlToText(html)).toBe(text);
});
