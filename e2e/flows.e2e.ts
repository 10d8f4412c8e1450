/** Two people build a flow from prompts to a picture, and run it as an app. */
import { afterAll, beforeAll, expect, it } from "vitest";
import type { Tarnwick } from "./harness.ts";
import { startTwoPeople, type TwoPeople } from "./twoPeople.ts";
import { fillIn, pressElement, pressNamed } from "./userSteps.ts";

let people: TwoPeople;
let ada: Tarnwick;
let bob: Tarnwick;
beforeAll(async () => {
  people = await startTwoPeople();
  // The parentheses are needed, since a line that starts with a brace would be read as a block.
  // Both people are brought to the empty canvas here, and the tests carry on from one another's
  // state.
  ({ ada, bob } = people);
  for (const { page } of [ada, bob]) {
    await pressElement(page, ".aw-nav ::-p-text(Design)");
    await pressNamed(page, "Flows", "tab");
    await page.waitForSelector(".flow-canvas");
  }
});
afterAll(() => people?.stop());

const press = ({ page }: Tarnwick, name: string) => pressNamed(page, name);
const fill = ({ page }: Tarnwick, name: string, text: string) =>
  fillIn(page, `aria/${name}[role="textbox"]`, text);
const share = ({ page }: Tarnwick) => pressElement(page, "::-p-text(Share with workspace)");
const notice = ({ page }: Tarnwick, text: string) =>
  page.waitForSelector(`.flows > [role="status"]::-p-text(${text})`);
/** The place on the screen of a node's dot; nodes in the order in which they were added. */
async function pressPort({ page }: Tarnwick, node: number, port: "in" | "out") {
  // The cards come in document order, which is taken as the order of adding. A number without a
  // card is passed over silently, and the missing link shows only in the later checks.
  const cards = await page.$$(".flow-node");
  const dot = await cards[node]?.$(`.flow-port.is-${port}`);
  await dot?.click();
}
/**
 * An image that is in the page but not loaded yet has a natural width of 0, which counts as false.
 * The wait therefore ends only when a picture can really be seen.
 */
const hasPicture = ({ page }: Tarnwick, place: string) =>
  page.waitForFunction(
    (selector) => (document.querySelector(selector) as HTMLImageElement | null)?.naturalWidth,
    {},
    `${place} img`,
  );

it("leads from three prompts to a picture", async () => {
  for (const text of ["a lighthouse", "at dusk", "in watercolor"]) {
    await press(ada, "Prompt");
    await fill(ada, "Text", text);
  }
  await press(ada, "Generate");
  await press(ada, "Output");
  // The prompts are nodes 0 to 2, Generate is 3 and Output is 4. Each link is made by pressing an
  // out dot and then an in dot.
  for (const prompt of [0, 1, 2]) {
    await pressPort(ada, prompt, "out");
    await pressPort(ada, 3, "in");
  }
  await pressPort(ada, 3, "out");
  await pressPort(ada, 4, "in");
  await press(ada, "Tidy");
  await press(ada, "Run flow");
  await notice(ada, "Flow finished");
  await hasPicture(ada, ".flow-node:last-of-type");
  const { db } = people.cloud.services;
  // One row shows that the three prompts led to a single picture, with their texts joined in the
  // order in which they were linked.
  expect(db.all("SELECT prompt FROM design_assets")).toEqual([
    { prompt: "a lighthouse. at dusk. in watercolor" },
  ]);
});

it("is run by a teammate as an app, and edited by both", async () => {
  await fill(ada, "Flow name", "Postcards");
  await share(ada);
  await press(ada, "Save as app");
  await notice(ada, "Saved.");

  await pressNamed(bob.page, "Studio", "tab");
  await pressNamed(bob.page, "Flows", "tab");
  // The selector leaves out a disabled trigger, so the menu isn't pressed before it can open.
  await pressElement(bob.page, ".flows .dd-trigger:not(:disabled)");
  // The backslashes keep the parentheses of the app's label from being read as part of the
  // selector.
  await pressElement(bob.page, ".dd-item ::-p-text(Postcards \\(app\\))");
  await fillIn(bob.page, ".flow-form textarea", "a harbor");
  await press(bob, "Run flow");
  await hasPicture(bob, ".flow-results");

  await ada.page.waitForSelector('[aria-label="Bob Miller is here"]');
  // What Bob has filled in is his alone.
  await ada.page.waitForSelector(".flow-node ::-p-text(a lighthouse)");
  await fill(ada, "Flow name", "Greetings");
  // Bob's page isn't reloaded, so the new name has to reach the window he already has open.
  await bob.page.waitForFunction(
    () => (document.querySelector('[aria-label="Flow name"]') as HTMLInputElement).value === "Greetings",
  );
});

it("has comments on its nodes, which others see at once", async () => {
  await pressElement(ada.page, ".flow-node-head");
  await press(ada, "Comment on this node");
  await fill(ada, "Add a comment", "Which harbor?");
  await press(ada, "Comment");
  // Bob is still in the app's form from the test before and has to go to the canvas to find the
  // comments.
  await pressElement(bob.page, ".suite-tabs ::-p-text(Canvas)");
  await press(bob, "Comments");
  await bob.page.waitForSelector(".design-comments ::-p-text(Which harbor?)");
  await fill(ada, "Reply", "Any");
  // The comment was sent with its button; the reply is sent with Enter, so both ways are covered.
  await ada.page.keyboard.press("Enter");
  await bob.page.waitForSelector(".design-comments ::-p-text(Any)");
});
