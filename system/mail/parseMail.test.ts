/*
 * Feeds handwritten mails to parseMail, and some of the pages and attachments that come out to
 * shownPage. `html` makes a part, or a whole mail that further header lines can be put before.
 * `parts` wraps several in one multipart mail, and tests change its kind by replacing the first
 * "mixed".
 */
import { expect, it } from "vitest";
import { parseMail, shownPage } from "./parseMail.ts";

/**
 * 3,000,000 bytes make 4,000,000 letters of base64, far above SMALL, so these mails are read in
 * the worker thread.
 */
const picture = `data:image/png;base64,${Buffer.alloc(3_000_000, 7).toString("base64")}`;
const page = `<p>Before</p><img src="${picture}"><p>The price is 5</p>`;
const html = (body: string) => `Content-Type: text/html\r\n\r\n${body}`;
/**
 * A part that begins with an empty line has no header of its own and counts as plain text.
 */
const parts = (...all: string[]) =>
  `Content-Type: multipart/mixed; boundary=b\r\n\r\n${all.map((part) => `--b\r\n${part}\r\n`).join("")}--b--`;

it.each([
  ["alone", html(page), "Before The price is 5"],
  ["above the lines of a mailing list", parts(html(page), "\r\nThe list"), "Before The price is 5 The list"],
])("a picture within a page, %s, is no text and cuts none", async (_name, source, text) => {
  const mail = await parseMail(Buffer.from(`From: ann@example.com\r\n${source}`));
  expect(mail.text?.replace(/\s+/g, " ").trim()).toBe(text);
  // The limit is held against the page after its picture became a short name: some 60 letters,
  // which fit into 1000 but not into 40.
  const shown = shownPage(mail.html || "", mail.attachments, 1000);
  expect(shown).toMatchObject({ isCut: false, pictures: [picture] });
  expect(shown.html).toContain(page.replace(picture, "cid:0@page"));
  expect(shownPage(mail.html || "", mail.attachments, 40)).toMatchObject({ isCut: true });
});

// Between quotes, spaces, brackets and an apostrophe belong to the name, and "&amp;" stands for
// "&". The bare one matches the Content-ID only once its percent signs are decoded.
it.each(['"cid:Tom&amp;Co\'s logo (1).png"', "cid:Tom%26Co%27s%20logo%20%281%29.png"])(
  "finds the picture that a page names %s",
  async (address) => {
    const logo = "Content-Type: image/png\r\nContent-ID: <Tom&Co's logo (1).png>\r\n\r\nlogo";
    const mail = parts(html(`<img src=${address}>`), logo).replace("mixed", "related");
    const { html: shown, attachments } = await parseMail(Buffer.from(mail));
    expect(shownPage(shown || "", attachments, 1000).html).toMatch(/src="?cid:0@page"?>/);
  },
);

it("shows photos that stand between the texts, as telephones send them, and no attached ones", async () => {
  // The content repeats the disposition, so the data tells which of the two was taken.
  const photo = (place: string) => `Content-Type: image/png\r\nContent-Disposition: ${place}\r\n\r\n${place}`;
  const mail = parts("\r\nLook:", photo("inline"), photo("attachment"), "\r\nSent from my phone");
  const { attachments } = await parseMail(Buffer.from(mail));
  const data = `data:image/png;base64,${Buffer.from("inline").toString("base64")}`;
  expect(shownPage("", attachments, 1000)).toEqual({ html: "", pictures: [data], isCut: false });
});

it("takes the text from the page where the plain one says next to nothing, and keeps two pages apart", async () => {
  const order = "<body>Order 17: two chairs and a table, to be delivered on Friday</body>";
  const plain = (text: string) => `Content-Type: text/plain\r\n\r\n${text}`;
  const textOf = async (source: string) => (await parseMail(Buffer.from(source))).text;
  const either = (text: string) => parts(plain(text), html(order)).replace("mixed", "alternative");
  // The page has 12 words. That is more than five times the 2 here, so it replaces them, but not
  // more than five times the 5 of the next mail, which keeps its own lines.
  expect(await textOf(either("Use HTML."))).toMatch(/^Order 17: /);
  expect(await textOf(either("Order 17\n* Chairs: 2"))).toBe("Order 17\n* Chairs: 2");
  expect(await textOf(parts(html("<body>See:</body>"), html("<body>Ann</body>")))).toBe("See:\nAnn");
});

it("quotes the plain parts beside a page as well, and every word as it is written", async () => {
  // The title isn't part of the text, and the heading must keep its letters: in capitals the code
  // would read "AB3X".
  const page = "<html><head><title>Mail</title></head><body><h1>Your code: aB3x</h1></body></html>";
  const { text } = await parseMail(Buffer.from(parts("\r\nHello Tess", html(page), "\r\nThe list")));
  expect(text?.split(/\n+/)).toEqual(["Hello Tess", "Your code: aB3x", "The list"]);
});

it("keeps the cells of a table apart, and what has lines of its own", async () => {
  const table =
    "<table><tr><td>Chairs</td><td>2</td><td>10.00</td></tr><tr><td>Total</td><td>20.00</td></tr></table>";
  // Without the space after each cell, "2" and "10.00" would read as "210.00".
  expect((await parseMail(Buffer.from(html(table)))).text).toBe("Chairs 2 10.00\nTotal 20.00");
  const list = "<dl><dt>Total</dt><dd>20.00</dd></dl><center>5</center><center>10</center>";
  expect((await parseMail(Buffer.from(html(list)))).text).toBe("Total\n20.00\n5\n10");
});

it("writes where a link leads, unless its words say it", async () => {
  const links =
    '<a href="https://x.example/a">Plan</a>, <a href="https://x.example/b">https://x.example/b</a> by &lt;<a href="mailto:ann@x.example">ann@x.example</a>&gt;';
  // Only "Plan" hides its address. For the last link, "mailto:" doesn't count as a difference.
  expect((await parseMail(Buffer.from(html(links)))).text).toBe(
    "Plan [https://x.example/a], https://x.example/b by <ann@x.example>",
  );
});

it("reads a report of thousands of lines", async () => {
  const row = `<tr>${"<td>12.50</td>".repeat(10)}</tr>`;
  // More than a million letters, so the thread's limit of 30 seconds applies. The test waits
  // longer, and a slow reading fails with its own message.
  const mail = await parseMail(Buffer.from(html(`<table>${row.repeat(8000)}</table>The end`)));
  expect(mail.text).toMatch(/^12\.50 12\.50 .*\nThe end$/s);
}, 60_000);

it.each(["latin1", "utf8"] as const)("reads %s that isn't declared, or as plain ASCII", async (encoding) => {
  const words = Buffer.from("Viele Grüße", encoding);
  const encoded = `Content-Transfer-Encoding: base64\r\n\r\n${words.toString("base64")}`;
  // In base64 the source is plain ASCII and the broken letters show only after decoding, so the
  // choice has to follow the parsed text.
  for (const content of [Buffer.concat([Buffer.from("\r\n"), words]), Buffer.from(encoded)]) {
    for (const type of ["Subject: Scan", 'Content-Type: text/plain; charset="US-ASCII"']) {
      const source = Buffer.concat([Buffer.from(`${type}\r\n`), content]);
      expect((await parseMail(source)).text).toBe("Viele Grüße");
    }
  }
});

it.each([
  ['<meta http-equiv="Content-Type" content="text/html; charset=windows-1251">', "Привет"],
  ["<meta charset=unheard-of>", "Ïðèâåò"],
])("reads the letters that only the page names: %s", async (meta, text) => {
  // The same six bytes in both cases. The first page names letters that fit; the name in the
  // second is unknown and leaves them broken, so windows-1252 is the last resort.
  const words = Buffer.from("cff0e8e2e5f2", "hex");
  const source = Buffer.concat([Buffer.from(html(meta)), words]);
  expect((await parseMail(source)).text).toBe(text);
});

// The first two find "b" in the body: the part has no header, but the closing "--b--" proves it.
// In the third nothing does, and the whole body becomes plain text.
it.each([
  ["no boundary", "", "--b\r\n\r\nHello\r\n--b--"],
  ["another boundary", ";\r\n boundary=other", "--b\r\n\r\nHello\r\n--b--"],
  ["a boundary, and has no parts", "; boundary=b", "Hello"],
])("shows the words of a mail that names %s", async (_name, boundary, body) => {
  const source = `Subject: Scan\r\nContent-Type: multipart/mixed${boundary}\r\nX-Scan: 1\r\n\r\n${body}`;
  expect(await parseMail(Buffer.from(source))).toMatchObject({ subject: "Scan", text: "Hello" });
});

// A type with "html" in it is read as a page, as "text/html charset=UTF-8" becomes "text/html;
// charset=UTF-8". The others become text/plain, so their tags stay visible.
it.each([
  ["text/html charset=UTF-8", "Grüße"],
  ["\r\n HTML", "Grüße"],
  ["text", "<p>Grüße</p>"],
  ["text/plain,charset=utf-8", "<p>Grüße</p>"],
  ["text/markdown; charset=utf-8", "<p>Grüße</p>"],
])("shows the words of a mail of the type %j, alone and above a file", async (type, text) => {
  const words = `Content-Type: ${type}\r\n\r\n<p>Grüße</p>`;
  const file = "Content-Type: text/csv\r\nContent-Disposition: attachment; filename=a.csv\r\n\r\n1,2";
  const [alone, above] = await Promise.all(
    [words, parts(words, file)].map((source) => parseMail(Buffer.from(source))),
  );
  expect([alone?.text?.trim(), above?.text?.trim()]).toEqual([text, text]);
  // Where types are rewritten, "text/csv" becomes text/plain too; its disposition still keeps it
  // out of the text.
  expect(above?.attachments).toMatchObject([{ filename: "a.csv" }]);
});

it("takes no line that somebody has drawn for the beginning of a part", async () => {
  // A line counts as a boundary only if a "content-" header follows or the same line with "--"
  // behind it comes later. After ten dashes that would take twelve, so the whole body stays text.
  const answer = "Hello\n\n-----Original Message-----\nFrom: Ann\n\n----------\nCoffee\n----------\nTea";
  const source = `Content-Type: multipart/mixed\r\n\r\n${answer.replaceAll("\n", "\r\n")}`;
  expect((await parseMail(Buffer.from(source))).text?.trim()).toBe(answer);
});

it("reads a subject in UTF-8 beside a name in Latin-1, and one that was cut in a letter", async () => {
  const head = ["From: Jürgen <j@x.org>", "Subject: Grüße"].map((line, index) =>
    Buffer.from(`${line}\r\n`, index === 0 ? "latin1" : "utf8"),
  );
  // The head as a whole isn't UTF-8, so each line is judged alone: "Jürgen" falls back to
  // windows-1252, while the subject stays as it is. The lone 0xc3 must not change that.
  const cut = Buffer.concat([Buffer.from("X-Note: Grüß"), Buffer.from([0xc3]), Buffer.from("\r\n\r\nHi")]);
  const mail = await parseMail(Buffer.concat([...head, cut]));
  expect([mail.subject, mail.from?.text]).toEqual(["Grüße", '"Jürgen" <j@x.org>']);
});
