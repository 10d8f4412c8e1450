/** A newcomer's road: the sign-in page in a browser, then an agent whose words appear while its model writes. */
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { chunk, startModelServer } from "../tarnwick-control-plane/testing/modelServer.ts";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { ADA, openProject, pressElement } from "./userSteps.ts";

let app: Tarnwick;
/**
 * Both stay undefined until beforeAll has assigned them, which is why afterAll reaches them
 * through optional calls: a failed start must not hide its own error behind a second one.
 */
let model: Awaited<ReturnType<typeof startModelServer>>;
/** Sends another piece of the model's answer. */
let write: (text: string) => void = () => {};

beforeAll(async () => {
  model = await startModelServer(({ body }, reply) => {
    // A request without streaming gets one whole JSON answer of three lines. The last test relies
    // on there being more than one, as it clicks the ghost text that the editor draws in a view
    // zone below the line.
    if (!body.stream) {
      const message = { role: "assistant", content: "1;\nlamp();\nlamp();" };
      reply.writeHead(200, { "content-type": "application/json" });
      return void reply.end(JSON.stringify({ choices: [{ index: 0, message }] }));
    }
    reply.writeHead(200, { "content-type": "text/event-stream" });
    // The reply is never ended here, so the model seems to be still writing. Each streamed request
    // points write at its own reply, so a test reaches the latest one.
    write = (text) => void reply.write(chunk({ content: text }));
    write("The first words.");
  });
  app = await startTarnwick({
    env: { TARNWICK_MODELS_URL: model.url },
    prepare: (home) => mkdir(path.join(home, "project")).then(() => {}),
  });
});
afterAll(async () => {
  await app?.stop();
  await model?.close();
});

const press = (page: Page, name: string) => pressElement(page, `aria/${name}[role="button"]`);
/**
 * Looks through the text of the whole page and polls until the words turn up or the wait times
 * out.
 */
const shows = (text: string) =>
  app.page.waitForFunction((wanted) => document.body.textContent.includes(wanted), {}, text);

it("signs a newcomer in through the real page", async () => {
  const { page, browser, controlPlaneUrl } = app;
  await press(page, "Continue with GitHub");
  const code = await (await page.waitForSelector(".signin-code"))?.evaluate((pill) => pill.textContent);
  // A browser context of its own shares no cookies with the application's page, so the sign-in
  // goes by the code alone.
  const context = await browser.createBrowserContext();
  const site = await context.newPage();
  await site.goto(`${controlPlaneUrl}/auth/device?code=${code}&auto=1`);
  expect(await site.$eval(".code", (block) => block.textContent)).toBe(code);
  // The keys of ADA have to match the names of the form's inputs.
  for (const [name, value] of Object.entries(ADA)) await site.type(`input[name=${name}]`, value);
  await press(site, "Create account and continue");
  await site.waitForSelector("text/You're signed in");
  await context.close();
  // Nothing is pressed in the first page after the code is confirmed; it has to move on by itself.
  await page.waitForSelector(".aw");
});

it("shows words while the model writes, and keeps them when it is stopped", async () => {
  const { page, home } = app;
  await openProject(page, path.join(home, "project"));
  await page.locator("textarea").click();
  await page.keyboard.type("Tell me something");
  await page.keyboard.press("Enter");
  await press(page, "Yes, trust folder");
  await shows("The first words.");
  write(" And the second.");
  await shows("The first words. And the second.");
  await press(page, "Stop the agent");
  // Waits until the model's side of the request has ended before the text is looked for once more.
  await model.requests.at(-1)?.closed;
  await shows("The first words. And the second.");
});

it("writes on in the text after a click on a suggestion", async () => {
  const { page, home } = app;
  await writeFile(path.join(home, "project", "lamp.ts"), "");
  await press(page, "Editor View");
  await pressElement(page, ".fx-tree ::-p-text(lamp.ts)");
  await page.locator(".epane .view-lines").click();
  await page.keyboard.type("const power = ");
  await pressElement(page, ".epane .view-zones .ghost-text");
  // The click must neither accept the suggestion nor move the caret: 42 has to land right behind
  // the equals sign and space, where the suggestion's own 1 would have gone.
  await page.keyboard.type("42");
  // The editor may draw spaces as non-breaking ones, which \s matches and a plain space in the
  // pattern would not.
  await page.waitForFunction(() =>
    /power\s=\s42/.test(document.querySelector(".view-lines")?.textContent ?? ""),
  );
});
