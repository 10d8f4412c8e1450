/** How long a document with a long history takes to open, and how long a key takes in a long text. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import * as Y from "yjs";
import { startTarnwick } from "../e2e/harness.ts";
import { signIn } from "../e2e/userSteps.ts";
import { startControlPlane } from "../tarnwick-control-plane/server.ts";
import { makeSettings } from "../tarnwick-control-plane/settings.ts";
import { measureMedian } from "./measure/median.ts";
import { longTasks, measureTasks } from "./measure/pageTasks.ts";

const EDITS = 100_000;
const GOAL_OPEN_MS = 1000;

/** Somebody who writes a word here and a word there. */
function longHistory(): Uint8Array {
  const doc = new Y.Doc();
  const text = doc.getText("body");
  let at = 0;
  for (let edit = 0; edit < EDITS; edit++) {
    // The cursor jumps after eight edits, and an edit whose number ends in 9 deletes the character
    // before it unless the cursor is at the start. The text ends up near 80,000 characters, while
    // the history holds the deletions as well.
    if (edit % 8 === 0) at = Math.floor(Math.random() * text.length);
    if (edit % 10 === 9 && at > 0) text.delete(--at, 1);
    else text.insert(at++, "a");
  }
  return Y.encodeStateAsUpdate(doc);
}

function longText(): Uint8Array {
  const doc = new Y.Doc();
  const paragraph = `${"The keeper writes down the weather every hour. ".repeat(10)}\n\n`;
  // A paragraph has 472 characters, and repeat cuts 2221.6 down to 2221, so the text has 1,048,312
  // characters, just under 1 MB.
  doc.getText("body").insert(0, paragraph.repeat(1024 ** 2 / paragraph.length));
  return Y.encodeStateAsUpdate(doc);
}

const dataFolder = mkdtempSync(path.join(tmpdir(), "tarnwick-bench-"));
const cloud = await startControlPlane(makeSettings({ models: { url: "practice" } }, { dataFolder }));
const tarnwick = await startTarnwick({ controlPlaneUrl: cloud.url });
const { page } = tarnwick;
try {
  await signIn(tarnwick);
  await page.locator(".aw-nav ::-p-text(Spaces)").click();
  await page.locator(".side-entry ::-p-text(Drive)").click();
  await page.locator('aria/Doc[role="button"]').click();
  await page.waitForSelector(".cm-content");
  const leave = () => page.locator('aria/Back to Drive[role="button"]').click();
  // Without a WHERE this replaces the state of each document there is, which suits a data folder
  // made for this run alone.
  const store = (state: Uint8Array) => cloud.services.db.run("UPDATE documents SET state = ?", state);
  const open = async () => {
    await page.waitForSelector(".drive-name");
    // Clicks and polls inside the page, so no round trip to the browser falls between the first
    // line's appearance and its being noticed. One animation frame more is waited for once the
    // line exists.
    await page.evaluate(async () => {
      document.querySelector<HTMLElement>(".drive-name")?.click();
      while (!document.querySelector(".cm-line")) await new Promise((resolve) => setTimeout(resolve));
      await new Promise(requestAnimationFrame);
    });
  };

  // The document is closed while its stored state is replaced, so that the next opening has to
  // load the new one.
  await leave();
  store(longHistory());
  await measureMedian(`opening a history of ${EDITS} edits and leaving it`, GOAL_OPEN_MS, async () => {
    await open();
    await leave();
  });

  store(longText());
  await open();
  // Scrolling first makes the click below land around the middle of the text, so that about half
  // of it lies after the typed characters. The click also gives the editor the keys.
  await page.$eval(".cm-scroller", (scroller) => {
    scroller.scrollTop = scroller.scrollHeight / 2;
  });
  await page.click(".cm-scroller");
  const typing = await measureTasks(page, () => page.keyboard.type("a".repeat(100), { delay: 60 }));
  console.log(`typing in a text of 1 MB: ${longTasks(typing)}`);
} finally {
  await tarnwick.stop();
  await cloud.close();
  rmSync(dataFolder, { recursive: true, force: true });
}
