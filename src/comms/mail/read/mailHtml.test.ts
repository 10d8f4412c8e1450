// @vitest-environment jsdom
import { render, screen } from "@testing-library/react";
import { createElement } from "react";
import { expect, it } from "vitest";
import { cleanDocument, framedDocument, hasRemoteImages, MailHtmlDocument } from "./MailHtmlDocument.tsx";

/**
 * The cast drops the null that `cleanDocument` returns when it gives up, so this is only for HTML
 * that is short enough. The test of that null calls `cleanDocument` itself.
 */
const clean = (html: string) => cleanDocument(html) as Document;
/**
 * Goes the whole way of a message with remote images off, then parses the result again as a frame
 * would. Only the body is compared, so the policy and style added to the head don't matter here.
 */
const bodyOf = (html: string) =>
  new DOMParser().parseFromString(framedDocument(clean(html), false), "text/html").body.innerHTML.trim();

it.each([
  ["<p onclick='x()'>Hi<script>x()</script></p>", "<p>Hi</p>"],
  ['<img src="x" onerror="x()">', '<img src="x">'],
  ['<form action="https://evil.example"><input name="password">Sign in</form>', "Sign in"],
  ['<iframe src="https://evil.example"></iframe><object data="x"></object>', ""],
  ['<a href="https://a.example" target="_self">a</a>', '<a href="https://a.example">a</a>'],
  ['<a href="javascript:x()">a</a><a href="/settings">b</a><a href="#top">c</a>', "<a>a</a><a>b</a><a>c</a>"],
  ['<a href="mailto:a@b.c">write</a>', '<a title="a@b.c">write</a>'],
  [
    '<a href="https://evil.example/x">https://bank.example/login</a><a href="https://bank.example@evil.example">www.bank.example now</a>',
    '<a href="https://evil.example/x">https://bank.example/login [evil.example]</a><a href="https://bank.example@evil.example">www.bank.example now [evil.example]</a>',
  ],
  [
    '<a href="https://evil.example">Log in (https://bank.example.)</a><a href="https://evil.example">bank。example</a>',
    '<a href="https://evil.example">Log in (https://bank.example.) [evil.example]</a><a href="https://evil.example">bank。example [evil.example]</a>',
  ],
  [
    '<a href="https://www.bank.example/a">bank.example</a>',
    '<a href="https://www.bank.example/a">bank.example</a>',
  ],
  ['<a href="https://a.example">10.50</a>', '<a href="https://a.example">10.50</a>'],
  [
    '<a href="https://evil.example">h\u200bttps://bank.example</a><a href="https://b\u0430nk.example">https://b\u0430nk.example</a>',
    '<a href="https://evil.example">h\u200bttps://bank.example [evil.example]</a><a href="https://b\u0430nk.example">https://b\u0430nk.example [xn--bnk-6cd.example]</a>',
  ],
  ['<svg><a xlink:href="https://evil.example"><text>Go</text></a></svg>', "<svg><text>Go</text></svg>"],
])("cleans %s", (html, clean) => {
  // Here `clean` is the expected HTML of the row, which hides the helper of that name.
  expect(bodyOf(html)).toBe(clean);
});

// The head can't simply be dropped, as a newsletter keeps its styles there.
it("keeps the look of a newsletter, and nothing else of its head", () => {
  const page = framedDocument(
    clean(`<html><head><base href="https://evil.example"><meta http-equiv="refresh" content="0;url=https://evil.example">
     <link rel="dns-prefetch" href="//evil.example"><style>h1 { color: red }</style></head>
     <body bgcolor="#eeeeee"><h1>News</h1></body></html>`),
    false,
  );
  expect(page).toContain("h1 { color: red }");
  expect(page).toContain('<body bgcolor="#eeeeee">');
  // The host stands in the base, the refresh and the prefetch link, so one check covers all three.
  // The base that `framedDocument` adds has a target but no address.
  expect(page).not.toContain("evil.example");
});

it("loads remote images only when the user allows them, and then over https", () => {
  // Cuts the one directive out of the page, from "img-src" up to the next semicolon.
  const policy = (allowed: boolean) => /img-src [^;]*/.exec(framedDocument(clean(""), allowed))?.[0];
  expect([policy(false), policy(true)]).toEqual(["img-src data: cid:", "img-src data: cid: https:"]);
  // Upper case, missing quotes and line breaks within a tag make no difference, because the parsed
  // images are asked and not the source.
  const remote = ['<IMG alt="" SRC=http://a.b/c>', "<img\nsrc = 'https://a.b/c'>"];
  expect(remote.map(clean).map(hasRemoteImages)).toEqual([true, true]);
  // A picture within the mail, an address in another attribute and an address in plain text load
  // nothing from elsewhere, so no offer to show images may appear.
  const local = ['<img src="data:image/png;base64,x">', '<img data-src="https://a.b">', "src=https://a.b"];
  expect(local.map(clean).map(hasRemoteImages)).toEqual([false, false, false]);
});

it("gives up on a document that would hold up the window", () => {
  // Without a ">" this is a single tag that never ends, which the parser drops. Long input alone
  // is no reason to give up: a document without images is expected, not null.
  expect(cleanDocument("<img ".repeat(40_000))?.images).toHaveLength(0);
  // Each `<b>` is still open when its `</div>` comes, so the parser opens it again in what
  // follows. The differing classes matter, as the parser keeps no more than three equal ones. All
  // 500 return in each of the 20,000 paragraphs, which would make some ten million elements out of
  // a short text.
  const reopened = Array.from({ length: 500 }, (_, index) => `<div><b class=${index}></div>`).join("");
  expect(cleanDocument(reopened + "<p>x".repeat(20_000))).toBeNull();
});

it("puts the pictures into the cleaned page, of any size, and below it those without a place", () => {
  const unnamed = "data:image/png;base64,BBBB";
  // The position in this list is the number in the address: the first is `cid:0@page`, the second
  // `cid:1@page`. The third is named nowhere in the page. The second has twenty million letters,
  // which works only because pictures are put in after the cleaning.
  const pictures = [
    "data:image/png;base64,AAAA",
    `data:image/jpeg;base64,${"A".repeat(20_000_000)}`,
    unnamed,
  ];
  // Builds both the HTML that is given and the one that is expected, so the two differ in nothing
  // but the addresses.
  const page = (one: string, other: string) => `<p>See</p><img src="${one}"><img src="${other}"><p>After</p>`;
  render(createElement(MailHtmlDocument, { html: page("cid:0@page", "cid:1@page"), pictures, text: "" }));
  const { srcdoc } = screen.getByTitle<HTMLIFrameElement>("Message body");
  // Compared as a boolean, so that a failure doesn't print millions of letters.
  expect(srcdoc.includes(page(pictures[0] as string, pictures[1] as string))).toBe(true);
  // The leftover picture is written after `</html>`, so the page is parsed again to see that it
  // ends up last in the body.
  const { lastElementChild } = new DOMParser().parseFromString(srcdoc, "text/html").body;
  expect(lastElementChild?.querySelector("img")?.src).toBe(unnamed);
});
