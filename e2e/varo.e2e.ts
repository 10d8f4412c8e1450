/** VARO without a model: it quotes what the workspace has written down, and acts only when it is told to. */
import { afterAll, beforeAll, expect, it } from "vitest";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { fillIn, pressElement, pressNamed, signIn } from "./userSteps.ts";

/**
 * Starts one application, signs Ada in and then works only through its page, where the helpers
 * find things by their text or accessible name. The steps of the single test build on each other:
 * the question is answered from the message written to #general just before, and the later order
 * to post needs the same channel.
 */
let app: Tarnwick;
beforeAll(async () => {
  app = await startTarnwick();
  await signIn(app);
});
afterAll(() => app?.stop());

const open = (name: string) => pressElement(app.page, `.aw-nav ::-p-text(${name})`);
const press = (name: string) => pressNamed(app.page, name);
const write = async (name: string, text: string) => {
  await fillIn(app.page, `aria/${name}[role="textbox"]`, text);
  await app.page.keyboard.press("Enter");
};
/**
 * Polls the joined text of what matches now, so an answer that is drawn late still counts. A `^`
 * holds for the start of the first match only, as the patterns carry no `m` flag.
 */
const shows = (selector: string, text: RegExp) =>
  expect
    .poll(() => app.page.$$eval(selector, (found) => found.map((one) => one.textContent).join("\n")))
    .toMatch(text);

it("answers with the source that says it, and posts the answer after a word", async () => {
  await open("Spaces");
  await press("New channel");
  await fillIn(app.page, 'aria/Name[role="textbox"]', "general");
  await press("Create");
  await write("Message #general", "The kitchen closes at eight.");
  await shows(".spaces-body", /closes at eight/);

  await open("VARO");
  await write("Ask VARO", "When does the kitchen close?");
  await shows(".varo-answer", /^The kitchen closes at eight\. 1/);
  await press("Source 1");
  await shows(".varo-sources [aria-current]", /Ada Lovelace in #general/);

  await write("Ask VARO", 'Post "Dinner is at seven." in #general');
  await press("Do it");
  await shows(".varo-action", /Done: posted\./);
  await open("Spaces");
  await pressElement(app.page, ".side-entry ::-p-text(general)");
  await shows(".spaces-body", /Dinner is at seven\./);
});
