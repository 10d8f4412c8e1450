/** Two people in two windows who write a document together over a bad network, and share files. */
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { HTTPRequest } from "puppeteer-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { readText } from "../tarnwick-control-plane/documents/sharedText.ts";
import type { Tarnwick } from "./harness.ts";
import { BOB, startTwoPeople, type TwoPeople } from "./twoPeople.ts";
import { answerPrompt, fillIn, pressElement, pressNamed } from "./userSteps.ts";

/**
 * The tests share these windows and run in order, each starting where the one before left off.
 * "Together" is written and shared in the second test and is still open in Bob's window when the
 * third takes his rights away. The fourth begins by leaving that document in Ada's window.
 */
let people: TwoPeople;
let ada: Tarnwick;
let bob: Tarnwick;
beforeAll(async () => {
  people = await startTwoPeople();
  ({ ada, bob } = people);
  for (const { page } of [ada, bob]) await pressElement(page, ".side-entry ::-p-text(Drive)");
});
// `people` stays undefined if the start fails, and the optional call keeps a second error from
// hiding the first.
afterAll(() => people?.stop());

const press = ({ page }: Tarnwick, name: string) => pressNamed(page, name);
const open = ({ page }: Tarnwick, name: string) => pressElement(page, `.drive-name ::-p-text(${name})`);
/** Copied, since only the lines in sight are drawn. */
async function textIn({ page }: Tarnwick): Promise<string> {
  await page.focus(".cm-content");
  await page.keyboard.down("Control");
  await page.keyboard.press("a");
  await page.keyboard.up("Control");
  // Dispatching an event is synchronous, so the editor's copy handler has filled `clipboardData`
  // by the time it is read. The system clipboard isn't touched, so both windows can be read in
  // turn.
  return page.$eval(".cm-content", (content) => {
    const clipboardData = new DataTransfer();
    content.dispatchEvent(new ClipboardEvent("copy", { clipboardData, bubbles: true, cancelable: true }));
    return clipboardData.getData("text/plain");
  });
}
/**
 * Reads the text from the server's database instead of a window. Documents are found by title
 * alone, so each test needs a title of its own.
 */
const stored = (title: string) => {
  const { db } = people.cloud.services;
  const { id = "" } = db.get<{ id: string }>("SELECT id FROM documents WHERE title = ?", title) ?? {};
  return readText(db, id);
};

/**
 * Has to start from the Drive list. It leaves the focus in the text, so callers can type at once.
 */
async function newDocument(who: Tarnwick, title: string): Promise<void> {
  await press(who, "Doc");
  await who.page.waitForSelector(".cm-content");
  await fillIn(who.page, 'aria/Title[role="textbox"]', title);
  await who.page.keyboard.press("Enter");
  await who.page.focus(".cm-content");
}

it("undoes and redoes from the window's menu what was written", async () => {
  await newDocument(ada, "Second thoughts");
  // In one piece: what is typed slowly is undone step by step.
  await ada.page.keyboard.sendCharacter("once");
  const choose = async (item: string) => {
    await pressNamed(ada.page, "Edit", "menuitem");
    await pressElement(ada.page, `aria/${item}[role="menuitem"]`);
  };
  await choose("Undo");
  await expect.poll(() => textIn(ada)).toBe("");
  await choose("Redo");
  await expect.poll(() => textIn(ada)).toBe("once");
  await press(ada, "Back to Drive");
});

/** For minutes: `TARNWICK_TYPING_SECONDS=180 npm run e2e -- e2e/drive.e2e.ts`. */
const TYPING_MS = Number(process.env.TARNWICK_TYPING_SECONDS ?? 15) * 1000;

// The limit of 600 seconds covers the typing and all the waiting after it, so
// TARNWICK_TYPING_SECONDS has to stay well below that.
it("keeps every character that two people write at once, with lost connections and input methods", async () => {
  await newDocument(ada, "Together");
  await ada.page.keyboard.type("Ada: \nBob: ");
  await press(ada, "Share");
  await fillIn(ada.page, "aria/E-mail address", BOB.email);
  await press(ada, "Role: Can view");
  await pressElement(ada.page, ".dd-item ::-p-text(Can edit)");
  await pressElement(ada.page, '.drive-box form button[type="submit"]');
  await ada.page.waitForSelector(".drive-box li");
  await press(bob, "Shared with me");
  await open(bob, "Together");
  // Bob's window must show both lines before he clicks on the second.
  await expect.poll(() => textIn(bob)).toBe("Ada: \nBob: ");

  // One deadline for both writers. It is checked only between words, so a word once begun is also
  // finished and counted in `written`.
  const end = Date.now() + TYPING_MS;
  // Each person keeps to one line, so the merged text can be predicted however the edits
  // interleave.
  const write = async ({ page }: Tarnwick, line: number): Promise<string> => {
    const session = await page.createCDPSession();
    await page.locator(`.cm-line:nth-child(${line})`).click();
    await page.keyboard.press("End");
    let written = "";
    for (let n = 0; Date.now() < end; n++) {
      const word = `${line}.${n}😀`;
      await page.keyboard.type(word);
      // As an input method does it: the syllables are replaced by the word.
      for (const text of ["ni", "nih", "nihao"]) {
        await session.send("Input.imeSetComposition", {
          text,
          selectionStart: text.length,
          selectionEnd: text.length,
        });
        await delay(20);
      }
      await session.send("Input.insertText", { text: "你好" });
      written += `${word}你好`;
      // Of every ten words, those with n ending in 5 to 8 are written offline: the connection goes
      // after word 4 and returns after word 8.
      if (n % 10 === 4) await page.setOfflineMode(true);
      if (n % 10 === 8) await page.setOfflineMode(false);
    }
    // Time may run out during an offline stretch, say at n = 6, and the last words could then
    // never be sent.
    await page.setOfflineMode(false);
    return written;
  };
  const [adas, bobs] = await Promise.all([write(ada, 1), write(bob, 2)]);
  const whole = `Ada: ${adas}\nBob: ${bobs}`;
  await expect.poll(() => textIn(ada)).toBe(whole);
  await expect.poll(() => textIn(bob)).toBe(whole);
  expect(stored("Together")).toBe(whole);

  // What the colleague wrote isn't taken back.
  await ada.page.keyboard.down("Control");
  for (let n = 0; n < 3; n++) await ada.page.keyboard.press("z");
  await ada.page.keyboard.up("Control");
  // One undone step is enough for Ada's full text to be missing. Waiting for that in Bob's window
  // shows that the undo has arrived, and only then does the check of his own text mean anything.
  await expect.poll(() => textIn(bob)).not.toContain(adas);
  expect(await textIn(bob)).toContain(bobs);
}, 600_000);

it("tells who still writes in a document that they may only view it now, or that it isn't shared any more", async () => {
  const { db } = people.cloud.services;
  // Rights are changed directly in the database while Bob's window stays open, so it must learn of
  // the change by itself.
  db.run(
    "UPDATE item_shares SET level = 1 WHERE item_id = (SELECT id FROM documents WHERE title = 'Together')",
  );
  await bob.page.focus(".cm-content");
  await bob.page.keyboard.type("Too late.");
  await bob.page.waitForSelector(".doc .suite-error ::-p-text(You can only view this document now)");
  db.run("DELETE FROM item_shares WHERE item_id = (SELECT id FROM documents WHERE title = 'Together')");
  await bob.page.waitForSelector(".doc .suite-error ::-p-text(export or copy it)");
});

it("sends what was written without a connection when the document is opened again", async () => {
  await press(ada, "Back to Drive");
  await newDocument(ada, "Journey");
  await ada.page.keyboard.type("In the train. ");
  // Once the first sentence is stored, only the second can be missing later.
  await expect.poll(() => stored("Journey")).toBe("In the train. ");
  const { page } = ada;
  // Only document requests fail; the others must be continued explicitly, or they would hang and
  // the page couldn't reload.
  const loseDocuments = (request: HTTPRequest) =>
    void (request.url().includes("/v1/docs/") ? request.abort() : request.continue());
  await page.setRequestInterception(true);
  page.on("request", loseDocuments);
  await page.keyboard.type("In the tunnel.");
  await page.waitForSelector(".doc .suite-error");
  // Reloading drops everything the page held in memory, so the second sentence has to come from
  // what the browser kept.
  await page.reload();
  await page.waitForSelector(".aw-nav");
  // The handler goes first, since continuing or aborting a request throws once interception is
  // off.
  page.off("request", loseDocuments);
  await page.setRequestInterception(false);

  await pressElement(ada.page, ".aw-nav ::-p-text(Spaces)");
  await pressElement(ada.page, ".side-entry ::-p-text(Drive)");
  await open(ada, "Journey");
  // Nothing is typed after reopening, so opening the document must be what sends the rest.
  await expect.poll(() => stored("Journey")).toBe("In the train. In the tunnel.");
  await press(ada, "Back to Drive");
});

it("uploads a file into a folder, and brings it back from the trash", async () => {
  const { page } = ada;
  // The answer is prepared before the press that raises the prompt and awaited only afterwards;
  // awaiting it first would wait for a prompt that never comes.
  const named = answerPrompt(ada, "Pictures");
  await press(ada, "Folder");
  await named;
  await open(ada, "Pictures");
  await page.waitForSelector(".drive-trail");
  // The wait has to be in place before the click, or the chooser could open unnoticed.
  const [chooser] = await Promise.all([page.waitForFileChooser(), press(ada, "Upload")]);
  await chooser.accept([path.resolve(import.meta.dirname, "../docs/screenshots/home.png")]);
  await page.waitForSelector(".drive-name:enabled ::-p-text(home.png)");
  await press(ada, "Delete");
  await press(ada, "Move to trash");
  await page.waitForSelector("::-p-text(No files here yet.)");
  await press(ada, "Trash");
  await press(ada, "Restore");
  await page.waitForSelector("::-p-text(The trash is empty.)");
  // The trash was just seen empty, so the name found next can't be a leftover from its list.
  await press(ada, "Trash");
  await page.waitForSelector(".drive-name:enabled ::-p-text(home.png)");
});
