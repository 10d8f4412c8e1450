import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { startTwoPeople, type TwoPeople } from "./twoPeople.ts";

let people: TwoPeople;
beforeAll(async () => {
  people = await startTwoPeople();
});
afterAll(() => people?.stop());

const button = (page: Page, name: string) => page.locator(`aria/${name}[role="button"]`);
const texts = (page: Page, selector: string) =>
  page.$$eval(selector, (found) => found.map((element) => element.textContent?.trim() ?? ""));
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
  const [x, y] = await placeOn(ada, 0.4, 0.3);
  await ada.mouse.move(x + 5, y + 5);
  await ada.mouse.down();
  await ada.mouse.move(x + 45, y + 25, { steps: 5 });
  await ada.mouse.up();
  await expect.poll(placeOfText).toBeCloseTo(before + 40, -1);
  await ada.keyboard.down("Control");
  await ada.keyboard.press("z");
  await ada.keyboard.up("Control");
  await expect.poll(placeOfText).toBeCloseTo(before, 0);

  // Nothing is lost by whoever leaves at once.
  await ada.locator('aria/Board name[role="textbox"]').fill("Sale");
  await button(ada, "All boards").click();
  await ada.locator(".board-open ::-p-text(Sale)").click();
  await expect.poll(() => textsOnBoard(ada)).toEqual(["Spring sale"]);

  await button(ada, "Share with workspace").click();
  await openBoards(bob);
  await button(bob, "Shared with the workspace").click();
  await bob.locator(".board-open ::-p-text(Sale)").click();
  for (const page of [ada, bob]) await page.waitForSelector(".presence-person");

  await Promise.all([addText(ada, "Until Sunday", 0.6), addText(bob, "30% off", 0.8)]);
  const all = ["30% off", "Spring sale", "Until Sunday"];
  for (const page of [ada, bob])
    await expect.poll(async () => (await textsOnBoard(page)).sort()).toEqual(all);
  for (const page of [ada, bob]) await isSaved(page);

  await ada.reload();
  await openBoards(ada);
  await ada.locator(".board-open ::-p-text(Sale)").click();
  await expect.poll(async () => (await textsOnBoard(ada)).sort()).toEqual(all);
});
