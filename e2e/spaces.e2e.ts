/** Two people in two windows who write to each other, also after the control plane was started again. */
import { afterAll, beforeAll, expect, it } from "vitest";
import { connectComputer, cookieOf, submit } from "../tarnwick-control-plane/testing/visitor.ts";
import type { Tarnwick } from "./harness.ts";
import { startTwoPeople, type TwoPeople } from "./twoPeople.ts";
import { ADA, fillIn, pressElement, pressNamed } from "./userSteps.ts";

let people: TwoPeople;
let ada: Tarnwick;
let bob: Tarnwick;
beforeAll(async () => {
  people = await startTwoPeople();
  // The parentheses make this an assignment; a brace at the start of a statement would open a
  // block.
  ({ ada, bob } = people);
});
afterAll(() => people?.stop());

const press = ({ page }: Tarnwick, name: string) => pressNamed(page, name);
/**
 * Waits for the field that bears the channel's name, so that what is written next can't land in
 * the channel shown before.
 */
const openChannel = async ({ page }: Tarnwick, name: string) => {
  await pressElement(page, `.side-entry ::-p-text(${name})`);
  await page.waitForSelector(`aria/Message #${name}[role="textbox"]`);
};
/**
 * Enter goes to whatever has the focus, so this relies on fillIn leaving it in the field.
 */
const write = async ({ page }: Tarnwick, field: string, text: string) => {
  await fillIn(page, `aria/${field}[role="textbox"]`, text);
  await page.keyboard.press("Enter");
};
/**
 * Joins the text of every match, so one hit among many is enough. No match gives an empty text and
 * the poll goes on. Returns a promise that the caller must await.
 */
const shows = ({ page }: Tarnwick, selector: string, text: string | RegExp) =>
  expect
    .poll(() => page.$$eval(selector, (found) => found.map((element) => element.textContent).join("\n")))
    .toMatch(text);

it("shows a message, a reply and a reaction in the other window", async () => {
  // The form is left half way and opened again, since its field must have the focus the second
  // time too.
  await press(ada, "New channel");
  await pressElement(ada.page, ".side-entry ::-p-text(Drive)");
  await press(ada, "New channel");
  await ada.page.waitForSelector(".spaces-form input:focus");
  await ada.page.keyboard.type("general");
  await press(ada, "Create");
  await ada.page.waitForSelector('aria/Message #general[role="textbox"]');
  await write(ada, "Message #general", "The branch is cut.");
  await openChannel(bob, "general");
  await shows(bob, ".spaces-body", "The branch is cut.");

  await bob.page.hover(".spaces-message");
  await press(bob, "React 🎉");
  await shows(ada, ".spaces-reaction", "🎉 1");
  await press(bob, "Reply");
  await write(bob, "Reply…", "Thank you!");
  await shows(ada, ".spaces-reaction", "1 reply");
  await press(ada, "1 reply");
  await shows(ada, ".spaces-panel .spaces-body", "Thank you!");
});

it("offers whom a message can name", async () => {
  const { page } = ada;
  await page.focus('[aria-label="Message #general"]');
  await page.keyboard.type("Look, @");
  await page.waitForSelector(".cmp-auto ::-p-text(@varo)");
  // "mil" is from the surname, so a name is found by more than its beginning.
  await page.keyboard.type("mil");
  await page.waitForSelector(".cmp-auto-item.is-active ::-p-text(@Bob Miller)");
  // The first Enter takes the suggestion and the second one sends. No space is typed before "it",
  // so the one in the message comes from taking the name.
  await page.keyboard.press("Enter");
  await page.keyboard.type("it works.");
  await page.keyboard.press("Enter");
  await shows(bob, ".spaces-body", "Look, @Bob Miller it works.");
});

it("is written on in after a message was sent with the mouse", async () => {
  const { page } = ada;
  await page.focus('[aria-label="Message #general"]');
  await page.keyboard.type("By hand,");
  // The second click meets a button that is switched off.
  await page.locator(".spaces-composer .is-primary").click({ count: 2 });
  await shows(bob, ".spaces-body", "By hand,");
  // Typed without a click or focus beforehand: the words arrive only if the field has the focus
  // again after sending.
  await page.keyboard.type("and the next.");
  await page.keyboard.press("Enter");
  await shows(bob, ".spaces-body", "and the next.");
});

it("goes on after the control plane was started again", async () => {
  // The message written in the callback has to fail, and any text in the error line will do.
  await people.restartCloud(async () => {
    await write(ada, "Message #general", "Is anybody there?");
    await shows(ada, ".spaces-error", /./);
  });
  await ada.page.focus('[aria-label="Message #general"]');
  // Enter alone sends the message, which shows that the failed text was still in the field.
  await ada.page.keyboard.press("Enter");
  await shows(bob, ".spaces-body", "Is anybody there?");
  await write(bob, "Message #general", "Back again.");
  await shows(ada, ".spaces-body", "Back again.");
});

it("keeps what is being written where it was begun", async () => {
  await press(ada, "New direct message");
  const { page } = ada;
  await pressElement(page, ".spaces-people ::-p-text(Bob Miller)");
  await fillIn(page, 'aria/Message Bob Miller[role="textbox"]', "Between us: ");
  await openChannel(ada, "general");
  const textOf = (name: string) =>
    page.$eval(`[aria-label="${name}"]`, (box) => (box as HTMLTextAreaElement).value);
  // Another conversation's draft must not follow into this field.
  expect(await textOf("Message #general")).toBe("");
  await pressElement(page, ".side-entry ::-p-text(Bob Miller)");
  await page.waitForSelector('aria/Message Bob Miller[role="textbox"]');
  expect(await textOf("Message Bob Miller")).toBe("Between us: ");
});

it("draws the newest messages of each long channel that is opened", async () => {
  const { url } = people.cloud;
  const { api_token } = await connectComputer(url, cookieOf(await submit(url, "/auth/sign-in", ADA)));
  // Posts through the API, since typing 360 messages in the window would take far longer.
  const post = async (path: string, body: object) => {
    const headers = { authorization: `Bearer ${api_token}`, "content-type": "application/json" };
    const reply = await fetch(`${url}/v1/spaces/${path}`, {
      method: "POST",
      headers,
      body: JSON.stringify(body),
    });
    return (await reply.json()) as { id: string };
  };
  const names = ["alpha", "beta", "gamma"];
  for (const name of names) {
    const { id } = await post("channels", { name });
    // Each message is awaited, so they keep their order. (n * 7) % 9 runs through all nine
    // remainders: n = 0, 1, 2 give 5, 40 and 30 repeats, so neighbouring messages differ in
    // length.
    for (let n = 0; n < 120; n++)
      await post(`channels/${id}/messages`, {
        body: "Words that fill the row. ".repeat(5 * (1 + ((n * 7) % 9))),
      });
  }
  for (const name of names) {
    await openChannel(ada, name);
    await shows(ada, ".spaces-body", "Words that fill the row.");
    // A list that stood at its top would give 0; the newest messages are at the bottom.
    await expect.poll(() => ada.page.$eval(".spaces-scroll", (list) => list.scrollTop)).toBeGreaterThan(1000);
    // The document holds the messages in any case. An empty window makes a picture of some fifty thousand bytes.
    expect((await ada.page.screenshot()).length).toBeGreaterThan(100_000);
  }
});
