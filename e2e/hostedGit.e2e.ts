/** A repository from its first push to a merged pull request, with what the page gives to copy. */
import { afterAll, beforeAll, expect, it } from "vitest";
import { createGitClient, type GitClient } from "../tarnwick-control-plane/testing/gitClient.ts";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { runCommand, signIn } from "./userSteps.ts";

let app: Tarnwick;
let client: GitClient;
beforeAll(async () => {
  app = await startTarnwick();
  client = createGitClient();
  await signIn(app);
  await runCommand(app.page, "open core");
});
afterAll(async () => {
  client?.remove();
  await app?.stop();
});

const press = (name: string) => app.page.locator(`aria/${name}[role="button"]`).click();
const fill = (name: string, text: string) => app.page.locator(`aria/${name}[role="textbox"]`).fill(text);
const choose = (selector: string, text: string) => app.page.locator(`${selector} ::-p-text(${text})`).click();
const shows = (text: string | RegExp, timeout = 30_000) =>
  expect.poll(() => app.page.$eval(".core", (page) => page.textContent), { timeout }).toMatch(text);

/** What a button copies; the browser of a test has no clipboard. */
async function copied(selector: string): Promise<string> {
  await app.page.evaluate(() => {
    navigator.clipboard.writeText = async (text) => {
      document.body.dataset.copied = text;
    };
  });
  await app.page.locator(selector).click();
  return app.page.evaluate(() => document.body.dataset.copied ?? "");
}

it("takes a project, shows it, and tells of a conflict before it is merged", async () => {
  await press("New repository");
  await fill("Name", "payments-api");
  await press("Create repository");
  await shows("This repository is empty");

  const token = await copied(".core-link");
  const [command = "", ...args] = (await copied(".core-copy button")).split(" ");
  expect(command).toBe("git");
  const withToken = args.map((part) => part.replace("://", `://ada:${token}@`));
  await client.git("", ...withToken, "work");
  await client.push("work", "main", { "src/total.js": "exports.total = 0;\n" });
  for (const branch of ["cents", "euros"]) {
    await client.git("work", "checkout", "-q", "main");
    await client.push("work", branch, { "src/total.js": `exports.total = "${branch}";\n` });
  }

  await press("All repositories");
  await choose(".core-row", "payments-api");
  await choose(".core-row", "src");
  await choose(".core-row", "total.js");
  await shows("exports.total = 0;");

  await choose(".suite-tabs", "pull requests");
  for (const branch of ["cents", "euros"]) {
    await press("New pull request");
    await fill("Title", `In ${branch}`);
    await app.page.locator('.dd-trigger[aria-label^="From"]').click();
    await choose(".dd-item", branch);
    await press("Open pull request");
    await shows(`+exports.total = "${branch}";`);
    await press("All pull requests");
  }
  // A row that comes in above moves the others.
  await shows(/In euros.*In cents/s);
  await choose(".core-row", "In cents");
  await press("Merge pull request");
  await shows(/merged as \w{7}/);
  await press("All pull requests");
  await choose(".core-row", "In euros");
  await shows("These branches conflict.");
  expect(await app.page.$eval(".core .is-primary", (button) => (button as HTMLButtonElement).disabled)).toBe(
    true,
  );
});

/** On a busy computer. */
const WHOLE_RUN = 150_000;

it("hands a pull request to an agent, whose run shows among the cloud services", {
  timeout: 2 * WHOLE_RUN,
}, async () => {
  await press("Add an instruction");
  await fill("Instruction", "create rates.txt with 2 for 1");
  await press("Ask an agent");
  await shows("It is reading the review and pushing to euros.");
  await shows(/Agent finished.*\+2 for 1.*Conversation \(1\)/s, WHOLE_RUN);
  await press("All pull requests");
  await press("All repositories");
  await press("Cloud services");
  await shows(/Running now.*payments-api/s);
  await press("Logs");
  await shows(/tool_call: \w+ rates\.txt/);
});

it("finds the merged code, and deletes the repository once its address is typed", async () => {
  await press("All repositories");
  await press("Search code");
  await fill("Find in code", "CENTS");
  await press("Search");
  await shows(/1 match for “CENTS”.*total\.js:1/s);
  await press("Open payments-api");
  await choose(".suite-tabs", "settings");
  await fill("Address of the repository to delete", "payments-api");
  await press("Delete repository");
  await shows("No repositories yet.");
});
