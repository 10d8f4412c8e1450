/** A mailbox on real mail servers, from connecting it to an answered and tidied inbox. */
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { deliver } from "../system/testing/deliverMail.ts";
import {
  createCertificate,
  type ImapServer,
  PASSWORD,
  startImapServer,
  startSmtpServer,
} from "../system/testing/mailServers.ts";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { type Keychain, startKeychain } from "./keychain.ts";
import { fillIn, pressElement, pressNamed, runCommand, signIn } from "./userSteps.ts";

/**
 * Each part is there for a check below: the body's own colour, a link, text with 300 letters in a
 * row that could push the table too wide, an amount that must not be split, and a picture of 1600
 * by 400. The last two lines would set parent.attacked in the application's window if they could
 * run.
 */
const NEWSLETTER = `
  <style>body { background: #fffbe6 }</style>
  <h1>Grüße</h1>
  <a href="https://example.com/read">Read online</a>
  <table><tr><td>${"A long description, ".repeat(20)}https://example.com/${"x".repeat(300)}<td id="price">15000.00</table>
  <img width="1600" height="400" src="data:image/gif;base64,R0lGODlhAQABAAAAACw=">
  <img src="https://example.com/tracker.gif" onerror="parent.attacked = true">
  <script>parent.attacked = true</script>`;

let folder: string;
let imap: ImapServer;
let smtp: Awaited<ReturnType<typeof startSmtpServer>>;
let keychain: Keychain;
let app: Tarnwick;
/** Addresses that were given to the system to open. */
let openedLog: string;

beforeAll(async () => {
  folder = mkdtempSync(path.join(tmpdir(), "tarnwick-mail-e2e-"));
  const certificate = createCertificate(folder);
  // The three don't depend on each other and start together. The certificate had to exist before,
  // and the application comes last because its environment needs the address of the keychain's
  // bus.
  [smtp, imap, keychain] = await Promise.all([
    startSmtpServer(certificate),
    startImapServer(folder, certificate),
    startKeychain(),
  ]);
  const ann = "Änn Müller <ann@example.com>";
  const start = Date.now() - 86_400_000;
  for (let number = 1; number <= 500; number += 1) {
    const mail = { from: ann, subject: `Report ${number}`, text: `Figures of day ${number}` };
    // The reports start a day ago and are one second apart, so their order is certain: Report 500
    // is the newest of them, 500 seconds after the start. The two mails after the loop are given
    // no date and appear above them.
    await deliver(imap.maildir, { ...mail, date: new Date(start + number * 1000) });
  }
  await deliver(imap.maildir, { from: ann, subject: "Lunch?", text: "Are you free on Friday?" });
  await deliver(imap.maildir, { from: "news@example.com", subject: "News", html: NEWSLETTER });

  const bin = path.join(folder, "bin");
  openedLog = path.join(folder, "opened");
  await mkdir(bin);
  // This takes the place of the system's program for opening links, as its folder comes first in
  // PATH. It adds each address to the log as a line of its own.
  await writeFile(path.join(bin, "xdg-open"), `#!/bin/sh\necho "$1" >> "${openedLog}"\n`, { mode: 0o755 });
  app = await startTarnwick({
    env: { TARNWICK_MODELS_URL: "practice", PATH: `${bin}:${process.env.PATH}`, ...keychain.env },
  });
  await signIn(app);
});
afterAll(async () => {
  // The application stops before the servers it is connected to, and the folder goes last because
  // the IMAP server works in it.
  await app?.stop();
  await Promise.all([keychain?.stop(), imap?.stop(), smtp?.stop()]);
  rmSync(folder, { recursive: true, force: true });
});

const press = (name: string) => pressNamed(app.page, name);
const fill = (name: string, text: string) => fillIn(app.page, `aria/${name}[role="textbox"]`, text);
/**
 * An element that isn't there yet counts as having no text, so polling goes on instead of failing.
 */
const textOf = (selector: string) =>
  app.page.$eval(selector, (element) => element.textContent).catch(() => "");
const shows = (selector: string, text: string | RegExp) => expect.poll(() => textOf(selector)).toMatch(text);
/**
 * What is typed into a text area is in its value and not in its textContent.
 */
const textArea = () => app.page.$eval(".mail-text textarea", (area) => area.value).catch(() => "");

it("connects a mailbox once the password is right", async () => {
  const { page } = app;
  await runCommand(page, "settings: modules");
  await pressNamed(page, "Mail", "switch");
  await page.keyboard.press("Escape");
  await pressElement(page, ".aw-nav ::-p-text(Mail)");
  await fill("Email address", "tester@example.com");
  await fillIn(page, ".mail-connect input[type=password]", "wrong");
  await pressElement(page, ".mail-check ::-p-text(Enter server details myself)");
  await fill("Username", "tester");
  // The test servers say which ports they listen on, so the ports are filled in from them.
  for (const [server, port] of [
    ["Incoming (IMAP)", imap.port],
    ["Outgoing (SMTP)", smtp.port],
  ]) {
    await fill(`${server} server`, "localhost");
    await fill(`${server} port`, String(port));
  }
  for (const tls of await page.$$(".mail-server input[type=checkbox]")) await tls.click();
  await press("Connect");
  // The text after the colon is left open. Only the password is corrected afterwards, so the other
  // fields must have survived the failed attempt.
  await shows(".mail-connect [role=alert]", /^Couldn't sign in to localhost: /);
  await fillIn(page, ".mail-connect input[type=password]", PASSWORD);
  await press("Connect");
  // The newest mail comes first, whatever order the server lists them in.
  await shows(".mail-list", /News.*Lunch\?.*Report 500/);
});

it("shows a newsletter that can do nothing, and opens its links outside", async () => {
  const { page } = app;
  // With nothing selected yet, "j" opens the first mail of the list, which is the newsletter.
  await page.keyboard.press("j");
  const frame = await page.waitForSelector(".mail-frame");
  const content = await frame?.contentFrame();
  const link = await content?.waitForSelector("a");
  await shows(".mail-blocked", "Remote images are blocked");
  await link?.click();
  // Before the first link is opened there is no log, and reading it would throw; the check for the
  // file comes first for that reason.
  await expect
    .poll(() => existsSync(openedLog) && readFileSync(openedLog, "utf8"))
    .toContain("https://example.com/read\n");
  // By now the mail is on display and its link has been pressed, so a script in it would have had
  // its chance to leave the mark.
  expect(await page.evaluate(() => "attacked" in window)).toBe(false);
  // #fffbe6 is 255, 251, 230: the mail's own styles still apply.
  expect(await content?.$eval("body", (body) => getComputedStyle(body).backgroundColor)).toBe(
    "rgb(255, 251, 230)",
  );
  // All of it fits the frame: amounts stay whole for it, and pictures keep their shape.
  const looks = await content?.$eval("body", ({ ownerDocument: page }) => {
    // A range has one rectangle for each line its text takes, so a single one means that 15000.00
    // wasn't broken.
    const amount = page.createRange();
    amount.selectNodeContents(page.querySelector("#price") as Element);
    const picture = page.querySelector("img[width]")?.getBoundingClientRect() as DOMRect;
    // Whatever size the picture is shown at, 1600 to 400 must remain 4 to 1.
    return {
      isTooWide: page.documentElement.scrollWidth > page.documentElement.clientWidth,
      linesOfAmount: amount.getClientRects().length,
      shape: Math.round(picture.width / picture.height),
    };
  });
  expect(looks).toEqual({ isTooWide: false, linesOfAmount: 1, shape: 4 });
});

it("answers with a text of the model, sent once, and finds the copy", async () => {
  const { page } = app;
  await pressElement(page, ".mail-row ::-p-text(Lunch?)");
  await shows(".mail-reader h2", "Lunch?");
  await page.keyboard.press("r");
  // Typing has to wait for the focus. Before that, the letters would be taken as shortcuts, like
  // the "r" just pressed.
  await page.waitForSelector(".mail-text textarea:focus");
  await page.keyboard.type("My own words.");
  await fill("How to reply", "Maybe.");
  await press("Draft with AI");
  await expect.poll(textArea).toContain("Best regards");
  // Going to another place and back must not lose the words that the draft has replaced.
  await pressElement(page, ".aw-nav ::-p-text(Spaces)");
  await pressElement(page, ".aw-nav ::-p-text(Mail)");
  await press("Bring back my text");
  expect(await textArea()).toMatch(/^My own words\./);

  await fill("How to reply", "Friday is fine.");
  await press("Draft with AI");
  await page.waitForSelector('aria/Draft with AI[role="button"]');
  // The order is checked as well: the answer, the closing words, then the quoted mail, with an
  // empty line between them.
  await expect.poll(textArea).toMatch(/Friday is fine\.\n\nBest regards\n\nOn .* wrote:\n> Are you free/);

  // The reload shows that the reply outlives the page.
  await page.reload();
  await pressElement(page, ".aw-nav ::-p-text(Mail)");
  await expect.poll(textArea).toContain("Friday is fine.");
  const send = await page.waitForSelector('aria/Send[role="button"]');
  // Two quick clicks must send one mail. The list of recipients at the end has a single entry,
  // which it wouldn't have if both had counted.
  await send?.click({ count: 2 });
  await shows(".mail-note", "Sent.");
  await press("Sent");
  await shows(".mail-list", "Re: Lunch?");
  expect(smtp.received.map(({ to }) => to)).toEqual([["ann@example.com"]]);
});

it("finds old mail and archives it", async () => {
  const { page } = app;
  await pressElement(page, ".mail-box ::-p-text(Inbox)");
  await shows(".mail-list", "Report 500");
  await page.keyboard.press("/");
  // The words "day 123" are in the text of the mail, while its subject says "Report 123", so the
  // search has to look beyond subjects. It also has to reach past 377 newer reports.
  await page.keyboard.type("day 123");
  await page.keyboard.press("Enter");
  await expect.poll(() => textOf(".mail-list ul")).toMatch(/^Änn Müller.*Report 123$/);
  // Escape leaves the search field, so that "j" and "e" act as shortcuts again and aren't typed
  // into it.
  await page.keyboard.press("Escape");
  await page.keyboard.press("j");
  await shows(".mail-reader", "Figures of day 123");
  await page.keyboard.press("e");
  // The search is still in force, and its only match has left the inbox.
  await shows(".mail-list", "No mail matches.");
  await pressElement(page, ".mail-box ::-p-text(Archive)");
  await shows(".mail-list", "Report 123");
});
