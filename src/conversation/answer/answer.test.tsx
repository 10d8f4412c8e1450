// @vitest-environment jsdom
import { fireEvent, render, screen } from "@testing-library/react";
import { lexer } from "marked";
import { describe, expect, test } from "vitest";
import { growParts, partsOf } from "../../app/highlight/codeParts.ts";
import { buildCanvasDocument, canvasKindOf } from "../../lib/canvas/canvasDocument.ts";
import { markdownToSimpleHtml } from "../../lib/canvas/simpleHtml.ts";
import { MarkdownView } from "./AnswerMarkdown.tsx";
import { OutsideText } from "./OutsideText.tsx";
import { type MarkdownReading, readMarkdown } from "./readMarkdown.ts";

/**
 * Returns only what is inside the Markdown container, and unmounts at once so that repeated calls
 * within one test leave nothing behind in the document.
 */
const htmlOf = (text: string, streaming = false) => {
  const { container, unmount } = render(<MarkdownView text={text} streaming={streaming} />);
  const html = container.querySelector(".ap-md")?.innerHTML ?? "";
  unmount();
  return html;
};

/**
 * Holds constructs whose meaning can change with a later line: a loose list, a table, an
 * underlined heading, fences within a list and within a longer fence, and a lazy quote. The
 * reference [1] has no definition here.
 */
const ANSWER = `# Title
Text with [a link][1] and more.

1. one
2. two

   still two
3. three

| a | b |
|---|---|
| 1 | 2 |

Setext
======

- x

  \`\`\`js
  const a = 1;

  \`\`\`
- y

\`\`\`\`md
\`\`\`
inner
\`\`\`
\`\`\`\`

> quote
lazy

    indented

done
`;

test("an answer read while it grows has the blocks of one read at once", () => {
  // The second text defines [1] only near its end, so a paragraph read long before has to become a
  // link after all. The third has Windows line ends, so some prefixes stop between \r and \n.
  for (const text of [ANSWER, `${ANSWER}\n[1]: https://x.test\n\nend`, ANSWER.replaceAll("\n", "\r\n")]) {
    let reading: MarkdownReading | null = null;
    for (let end = 1; end <= text.length; end++) {
      // Handing back the previous reading is what puts the step-by-step path to the test; with
      // null each time, every prefix would be read afresh.
      reading = readMarkdown(text.slice(0, end), false, reading);
      const whole = lexer(text.slice(0, end).replace(/\r\n?/g, "\n"));
      expect(JSON.stringify(reading.tokens)).toBe(JSON.stringify([...whole]));
    }
  }
});

test.each(["> ", "- ", "_a*", "a\n\n"])(
  "%j repeated without end neither breaks the page nor holds it up",
  (piece) => {
    // Each text is about 50,000 characters long: "> " comes 25,000 times, and "_a*" 16,666 times,
    // as repeat drops the fraction. Finding "last" shows that the end of the text is still drawn
    // when limits on depth or marks apply.
    const text = `${piece.repeat(50_000 / piece.length)}\nlast`;
    for (const streaming of [true, false]) expect(htmlOf(text, streaming)).toContain("last");
  },
);

describe("while an answer streams in", () => {
  // Each text stops in the middle of a construct. "Text\n-" would be a heading by the rules of
  // Markdown, and would jump back to a paragraph once the dash turned out to begin a list.
  test.each([
    ["an open mark is drawn as closed", "It is **bo", "<strong>bo</strong>"],
    ["half a link is its text", "See [the docs](https://x.te", "See the docs"],
    ["a table is one from its first line", "Files:\n\n| Name | Si", "<th>Si</th>"],
    ["also with half of the line below", "| Name | Size |\n|--", "<th>Size</th>"],
    ["a dash below a line makes no heading of it", "Text\n-", '<p class="ap-md-p">'],
  ])("%s", (_, text, html) => {
    expect(htmlOf(text, true)).toContain(html);
  });
});

describe("a finished answer", () => {
  // The expected HTML is a fragment, so each row pins one detail. Known entities stay as they are,
  // while &region and &notit; get their ampersand escaped; a script address yields no link, and a
  // file image leaves only its alternative text.
  test.each([
    ["<b>x</b> and\n\n<div onclick=x>y</div>", "&lt;b&gt;x&lt;/b&gt; and"],
    ["###### six", 'class="ap-md-h ap-md-h6"'],
    ["3. x", '<ol class="ap-md-list ap-md-ol" start="3">'],
    ["1. x", '<ol class="ap-md-list ap-md-ol"><li>'],
    ["a&nbsp;&lt;b&gt;", "a&nbsp;&lt;b&gt;"],
    ["x?zone=a&region=eu&timestamp=5 &notit;", "x?zone=a&amp;region=eu&amp;timestamp=5 &amp;notit;"],
    ["[a](https://x.test)", '<a class="ap-link" href="https://x.test"'],
    ["[a](javascript:alert(1))", "<span"],
    ["![a](file:///etc/passwd)", '<p class="ap-md-p">a</p>'],
    ["- [x] done", 'checked=""'],
  ])("%j", (text, html) => {
    expect(htmlOf(text)).toContain(html);
  });

  test("two sources in a row are two links", () => {
    // Read as an ordinary reference link, the pair would give a single link with the text ^1 to
    // b.test.
    render(<MarkdownView text={"So it is.[^1][^2]\n\n[^1]: https://a.test\n[^2]: https://b.test"} />);
    const links = screen.getAllByRole("link").map((link) => [link.textContent, link.getAttribute("href")]);
    expect(links).toEqual([
      ["^1", "https://a.test"],
      ["^2", "https://b.test"],
    ]);
  });

  test("loads an image of the web only when the user asks for it", () => {
    const text = "![plan](https://a.test/p.png?d=secret) ![](data:image/png;base64,x)";
    render(<MarkdownView text={text} />);
    // The one image so far is the data: one, which needs no request; the web image is still a
    // button that names its host.
    expect(document.querySelectorAll("img")).toHaveLength(1);
    fireEvent.click(screen.getByRole("button", { name: /plan · Show image from a\.test/ }));
    expect(screen.getByAltText("plan").getAttribute("src")).toBe("https://a.test/p.png?d=secret");
  });

  test("shows code under its language, and nothing for a block of blanks", () => {
    render(<MarkdownView text={"```go\nx := 1\n```\n\n```\n\n```\n\n```klingon\nq\n```"} />);
    // Three blocks go in and two Copy buttons come out, because the blank one is left out whole. A
    // language without known colours still keeps its name.
    expect(screen.getAllByText("Copy")).toHaveLength(2);
    expect(screen.getByText("klingon")).toBeDefined();
    expect(screen.getByText("x := 1")).toBeDefined();
  });
});

test("words of others bring nothing that runs, loads or writes", () => {
  const canvases = ["html", "svg", "jsx", "mermaid"].map(
    (name) => `\`\`\`${name}\n<script>a()</script>\n\`\`\``,
  );
  const text = [...canvases, "[Fix it](tarnwick://say) ![x](https://a.test/p.png)", "**Hi**"].join("\n\n");
  const { container } = render(<OutsideText text={text} />);
  // Buttons count too, so even Copy and the offer to load an image must be gone. The four canvases
  // remain as plain code, one pre each.
  expect(container.querySelectorAll("button, iframe, img, script, a")).toHaveLength(0);
  expect(container.querySelectorAll("pre")).toHaveLength(4);
  // Guards against passing on an empty page: harmless Markdown is still formatted.
  expect(screen.getByText("Hi").tagName).toBe("STRONG");
});

test("short Markdown as HTML", () => {
  // Both bullet signs continue one list, and a blank line starts another. Without a space "#no" is
  // no heading, numbered items stay text, and the quote in the address is escaped so that it can't
  // end the attribute.
  expect(markdownToSimpleHtml('# A **b**\n- x\n* `y`\n\n- z\n#no\n1. n\n[l](u"x)')).toBe(
    [
      "<h1>A <strong>b</strong></h1>",
      "<ul>\n<li>x</li>\n<li><code>y</code></li>\n</ul>",
      "<ul>\n<li>z</li>\n</ul>",
      "<p>#no</p>",
      "<p>1. n</p>",
      '<p><a href="u&quot;x" target="_blank" rel="noopener">l</a></p>',
    ].join("\n"),
  );
});

test("canvases: whole pages are left alone, code can't end its script", () => {
  expect(canvasKindOf("HTM")).toBe("html");
  // A plain lookup in an object would find the inherited constructor here.
  expect(canvasKindOf("constructor")).toBeUndefined();
  const page = "<!doctype html><HTML lang=en><p>x";
  // The page holds no character with a special meaning in a pattern, so it can go into the RegExp
  // unescaped. Only a script may stand before it.
  expect(buildCanvasDocument("html", page)).toMatch(new RegExp(`</script>${page}$`));
  expect(buildCanvasDocument("html", "<p>x")).toContain("<body><p>x</body>");
  const react = buildCanvasDocument("react", 'const a = "</script><script>alert(1)";');
  expect(react).not.toContain("alert(1)</script>");
  // The five are the document's own; a sixth would be the one from the code, ending its script
  // early.
  expect(react.match(/<\/script>/g)).toHaveLength(5);
});

test.each([
  ["a", "b"],
  ["a\n".repeat(99), "b"],
  ["a\n".repeat(99), "\n\nb"],
  ["a", "b\n".repeat(250)],
  ["a\n".repeat(250), "\n"],
])("long code that grows keeps its text and its number of lines (case %#)", (before, added) => {
  const parts = growParts(partsOf(before), added);
  const text = before + added;
  // Parts don't carry the line break between them, so joining must restore it exactly. 99 breaks
  // make 100 lines, the last one empty: adding "b" fills that line and the count stays 100, while
  // "\n\nb" makes it 102.
  expect(parts.map((part) => part.text).join("\n")).toBe(text);
  expect(parts.reduce((lines, part) => lines + part.lines, 0)).toBe(text.split("\n").length);
});
