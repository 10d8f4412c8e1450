/*
 * Drives the board editor by mouse and keyboard in the pages of two people, ada and bob, who are
 * started once for both tests. The first test takes a single board through adding text, dragging,
 * undo, renaming, sharing and editing from both sides at the same moment. The second exports a
 * board as PNG and counts the lines of text in its pixels. What is on a board is read from the
 * text elements of its layers, and changes are polled for, because they reach the page after the
 * action returns. Both tests use ada's page, so the second reloads it first.
 */
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { startTwoPeople, type TwoPeople } from "./twoPeople.ts";
import { fillIn } from "./userSteps.ts";

let people: TwoPeople;
beforeAll(async () => {
  people = await startTwoPeople();
});
afterAll(() => people?.stop());

const button = (page: Page, name: string) => page.locator(`aria/${name}[role="button"]`);
const texts = (page: Page, selector: string) =>
  page.$$eval(selector, (found) => found.map((element) => element.textContent?.trim() ?? ""));
/**
 * Compares the whole list, so there must be exactly one such label and it must read Saved.
 */
const isSaved = (page: Page) => expect.poll(() => texts(page, ".board-save")).toEqual(["Saved"]);
const textsOnBoard = (page: Page) => texts(page, "[data-layer] text");

async function openBoards(page: Page): Promise<void> {
  await page.locator(".aw-nav ::-p-text(Design)").click();
  await page.locator('aria/Boards[role="tab"]').click();
}

/** A place on the canvas, in parts of its width and height. */
async function placeOn(page: Page, right: number, down: number) {
  const box = await (await page.waitForSelector(".board-canvas"))?.boundingBox();
  if (!box) throw new Error("There is no canvas.");
  return [box.x + right * box.width, box.y + down * box.height] as const;
}

async function addText(page: Page, text: string, down: number): Promise<void> {
  await button(page, "Text").click();
  // All texts start at 40% of the width; the tests pass different heights to keep them from lying
  // on top of each other.
  await page.mouse.click(...(await placeOn(page, 0.4, down)));
  // A new text is typed at once.
  await page.waitForSelector(".board-props textarea:focus");
  await page.keyboard.type(text);
}

test("a board from a template is drawn on, taken back, kept, and then edited by two people at once", async () => {
  const [ada, bob] = [people.ada.page, people.bob.page];
  await openBoards(ada);
  await ada.locator(".board-templates ::-p-text(Blank)").click();

  await addText(ada, "Spring sale", 0.3);
  const layer = await ada.waitForSelector("[data-layer]");
  const placeOfText = async () => (await layer?.boundingBox())?.x ?? 0;
  const before = await placeOfText();
  // Taken before the drag and used again after the undo. The 5 pixels added below put the pointer
  // inside the text instead of on its corner.
  const [x, y] = await placeOn(ada, 0.4, 0.3);
  await ada.mouse.move(x + 5, y + 5);
  await ada.mouse.down();
  // From x + 5 to x + 45 is 40 pixels to the right. The steps send moves in between, as a hand
  // would.
  await ada.mouse.move(x + 45, y + 25, { steps: 5 });
  await ada.mouse.up();
  // A precision of -1 allows a difference of just under 5 pixels, so about 35 to 45 pixels of
  // travel pass. After the undo, precision 0 demands the old place to within half a pixel.
  await expect.poll(placeOfText).toBeCloseTo(before + 40, -1);
  await ada.keyboard.down("Control");
  await ada.keyboard.press("z");
  await ada.keyboard.up("Control");
  await expect.poll(placeOfText).toBeCloseTo(before, 0);

  await ada.mouse.click(x + 5, y + 5, { count: 2 });
  await ada.waitForSelector(".board-props textarea:focus");
  // The double click has to select the old text, because "Hot" is expected to replace "Spring
  // sale", not to join it.
  await ada.keyboard.type("Hot");
  await expect.poll(() => textsOnBoard(ada)).toEqual(["Hot"]);
  await ada.keyboard.press("Escape");
  // With the focus on a colour, the keys are the board's all the same.
  await ada.focus('.board-props [type="color"]');
  await ada.keyboard.down("Control");
  await ada.keyboard.press("z");
  await ada.keyboard.up("Control");
  // One undo brings back the whole former text, though three letters were typed: they count as a
  // single step.
  await expect.poll(() => textsOnBoard(ada)).toEqual(["Spring sale"]);

  // Nothing is lost by whoever leaves at once.
  await fillIn(ada, 'aria/Board name[role="textbox"]', "Sale");
  // Leaves straight after the renaming without waiting for Saved; the name must be found in the
  // list all the same.
  await button(ada, "All boards").click();
  await ada.locator(".board-open ::-p-text(Sale)").click();
  await expect.poll(() => textsOnBoard(ada)).toEqual(["Spring sale"]);

  await button(ada, "Share with workspace").click();
  await openBoards(bob);
  await button(bob, "Shared with the workspace").click();
  await bob.locator(".board-open ::-p-text(Sale)").click();
  // Each page must show the presence of a person before the editing starts, so that the two really
  // work on the board together.
  for (const page of [ada, bob]) await page.waitForSelector(".presence-person");

  await Promise.all([addText(ada, "Until Sunday", 0.6), addText(bob, "30% off", 0.8)]);
  // In sorted order, since the two pages needn't hold the simultaneous texts in the same sequence.
  const all = ["30% off", "Spring sale", "Until Sunday"];
  for (const page of [ada, bob])
    await expect.poll(async () => (await textsOnBoard(page)).sort()).toEqual(all);
  // The reload below reads what was stored, so both pages must have finished saving first.
  for (const page of [ada, bob]) await isSaved(page);

  await ada.reload();
  await openBoards(ada);
  await ada.locator(".board-open ::-p-text(Sale)").click();
  await expect.poll(async () => (await textsOnBoard(ada)).sort()).toEqual(all);
});

test("a picture of a board has all its texts, also in scripts whose letters come from fonts of their own", async () => {
  const { page } = people.ada;
  await page.reload();
  await openBoards(page);
  await page.locator(".board-templates ::-p-text(Blank)").click();
  await addText(page, "Привет", 0.4);
  await addText(page, "Ελλάδα", 0.6);
  // Keeps the exported PNG on the window for the test to inspect. The original function is still
  // called, so the export goes on as usual. This has to be in place before the export is pressed.
  await page.evaluate(() => {
    const { createObjectURL } = URL;
    URL.createObjectURL = (blob: Blob) => {
      if (blob.type === "image/png") Object.assign(window, { exported: blob });
      return createObjectURL(blob);
    };
  });
  await page.locator('aria/Export: Export[role="button"]').click();
  await page.locator("[role=option] ::-p-text(PNG)").click();
  await page.waitForFunction(() => "exported" in window);
  const linesOfText = await page.evaluate(async () => {
    const picture = await createImageBitmap((window as unknown as { exported: Blob }).exported);
    const { width, height } = picture;
    const context = new OffscreenCanvas(width, height).getContext("2d");
    context?.drawImage(picture, 0, 0);
    const { data = [] } = context?.getImageData(0, 0, width, height) ?? {};
    // A pixel takes four bytes, so in a picture 100 wide, row 2 covers bytes 800 to 1199. Only the
    // first byte of each pixel, its red, is checked, and a value under 128 counts as ink.
    const hasInk = (row: number) =>
      data.slice(row * width * 4, (row + 1) * width * 4).some((value, at) => at % 4 === 0 && value < 128);
    // A line of text is counted where ink begins after up to 20 rows without any. With ink in rows
    // 100 to 130 and 180 to 210, only rows 100 and 180 have none in the 20 before them, which
    // gives 2.
    const rows = Array.from({ length: height }, (_, row) => hasInk(row));
    // The accent of a letter stands apart from it.
    return rows.filter((ink, row) => ink && !rows.slice(Math.max(0, row - 20), row).includes(true)).length;
  });
  expect(linesOfText).toBe(2);
});
