/** A newcomer without a model hires a team member, hands off a task and lets a workflow start it. */
import { afterAll, beforeAll, expect, it } from "vitest";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { fillIn, pressElement, pressNamed, signIn } from "./userSteps.ts";

/**
 * Both tests share it: the second one gives its work to the team member hired in the first.
 */
let app: Tarnwick;
beforeAll(async () => {
  app = await startTarnwick();
  await signIn(app);
  await pressElement(app.page, ".aw-nav ::-p-text(Run)");
});
afterAll(() => app?.stop());

const press = (name: string) => pressNamed(app.page, name);
const write = (name: string, text: string) => fillIn(app.page, `aria/${name}[role="textbox"]`, text);
/**
 * Joins the matches with line breaks. As a dot does not cross these, `.*` cannot pair a title in
 * one card with a state in another. Without a match the text is empty and the poll goes on.
 */
const shows = (selector: string, text: RegExp) =>
  expect
    .poll(() => app.page.$$eval(selector, (found) => found.map((element) => element.textContent).join("\n")))
    .toMatch(text);

it("hires, hands off, and shows what came of it", async () => {
  await press("Hire");
  await press("Hire Translator");
  await write("Name", "Tess");
  await pressElement(app.page, ".run-form [type=submit]");
  await write("Message Tess", "Hello");
  await app.page.focus('[aria-label="Message Tess"]');
  await app.page.keyboard.press("Enter");
  // No model is connected in this application, so the team member has to reply with a notice that
  // says so.
  await shows(".run-message.is-agent", /before a model is connected/);
  await press("Tasks");
  await write("Task title", "Menu in French");
  await write("Instructions", "Soup and fish.");
  await press("Hand off");
  // The list looks again by itself.
  await shows(".run-card", /Menu in French.*done/);
  // The state is part of the button's name, so this finds the task just once it is done.
  await press("Menu in French done");
  await shows(".run-card-body", /Soup and fish[\s\S]*Made by the practice model/);
});

it("starts a workflow when another application calls its address", async () => {
  await press("Team");
  await press("Workflows");
  await press("New workflow");
  await write("Name", "Translate");
  // The name of a closed list holds its present choice, here the start that a new workflow has.
  await press("Starts: When someone runs it");
  await pressElement(app.page, ".dd-menu ::-p-text(When another app calls a URL)");
  await press("Team member does work");
  await press("Team member: Choose a team member…");
  await pressElement(app.page, ".dd-menu ::-p-text(Tess)");
  // The placeholder is filled from the `text` field of the request's body, here "Good morning".
  await write("Task title", "Translate {{input.text}}");
  await write("Instructions", "Into French: {{input.text}}");
  await press("Publish");
  const field = await app.page.waitForSelector(".run-address input");
  const url = await field?.evaluate((input) => (input as HTMLInputElement).value);
  const headers = { "content-type": "application/json" };
  const reply = await fetch(url ?? "", { method: "POST", headers, body: '{"text": "Good morning"}' });
  // 202 means accepted, not finished: the run goes on after the reply, and its outcome is polled
  // for at the end.
  expect(reply.status).toBe(202);
  await press("Done");
  await press("Archive Translate");
  await app.page.waitForSelector("::-p-text(No workflows yet)");
  // Archiving and undoing it must keep the workflow's runs, as the one just started is looked up
  // afterwards.
  await press("Undo");
  await pressElement(app.page, ".run-open ::-p-text(Translate)");
  await shows(".run-card", /webhook.*succeeded/);
});
