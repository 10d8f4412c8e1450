/** An MCP server from its definition to an agent's use of it, and one that a web page offers. */
import { existsSync } from "node:fs";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { fillIn, openProject, pressElement, pressNamed, signIn } from "./userSteps.ts";

const ROOT = path.resolve(import.meta.dirname, "..");
const NODE = path.join(ROOT, "node_modules/.bin/node");
const SERVER = path.join(ROOT, "tarnwick-orchestrator/testing/mcpServer.ts");

let app: Tarnwick;
let project: string;
beforeAll(async () => {
  app = await startTarnwick({
    env: { TARNWICK_MODELS_URL: "practice" },
    async prepare(home) {
      project = path.join(home, "project");
      await mkdir(project);
    },
  });
  await signIn(app);
  await openProject(app.page, project);
});
afterAll(() => app?.stop());

const press = (name: string, role?: string) => pressNamed(app.page, name, role);
const textOf = (selector: string) =>
  app.page.$eval(selector, (element) => element.textContent).catch(() => "");
const shows = (selector: string, text: string | RegExp) => expect.poll(() => textOf(selector)).toMatch(text);
const servers = async () =>
  JSON.parse(await readFile(path.join(project, ".tarnwick/mcp.json"), "utf8")).mcpServers;

it("adds a server and switches it off and on", async () => {
  const { page } = app;
  await pressElement(page, ".aw-nav ::-p-text(Connect)");
  await pressElement(page, ".suite-tabs ::-p-text(MCP)");
  await press("Add…");
  await fillIn(page, 'aria/Server name[role="textbox"]', "tables");
  const def = { command: NODE, args: [SERVER], env: { GREETING: "Hello" } };
  await page.locator(".mcp-add textarea").click();
  await page.keyboard.down("Control");
  await page.keyboard.press("a");
  await page.keyboard.up("Control");
  await page.keyboard.sendCharacter(JSON.stringify(def));
  await press("Add MCP server");
  await shows(".installed-list", "3 tools");
  expect(await servers()).toEqual({ tables: def });
  await press("Enable tables", "switch");
  await shows(".installed-list", "disabled");
  // Somebody else has been at the file since, as a pull would be.
  const changed = { ...def, env: { GREETING: "Good morning" } };
  await writeFile(
    path.join(project, ".tarnwick/mcp.json"),
    JSON.stringify({ mcpServers: { tables: changed } }),
  );
  await press("Enable tables", "switch");
  await shows(".modal", "GREETING=Good morning");
  await press("Start");
  await shows(".installed-list", "3 tools");
});

it("keeps a definition that is being written, and what was switched off meanwhile", async () => {
  const { page } = app;
  const definition = ".server-definition textarea";
  await press("Edit tables");
  const { tables: before } = await servers();
  const next = { ...before, env: { GREETING: "Good evening" } };
  await page.locator(definition).click();
  await page.keyboard.press("a", { commands: ["SelectAll"] });
  await page.keyboard.sendCharacter(JSON.stringify(next));
  await pressElement(page, ".aw-nav ::-p-text(New Agent)");
  await pressElement(page, ".aw-nav ::-p-text(Connect)");
  await press("Edit tables");
  await press("Show 3 tools");
  await pressElement(page, '.mcp-tools [role="switch"]');
  await expect.poll(async () => (await servers()).tables.disabledTools).toHaveLength(1);
  const [off] = (await servers()).tables.disabledTools;
  await press("Save");
  await shows(".server-definition", "Saved.");
  expect(await servers()).toEqual({ tables: { ...next, disabledTools: [off] } });
  await pressElement(page, '.mcp-tools [role="switch"][aria-checked="false"]');
  await expect.poll(servers).toEqual({ tables: next });
  await press("Customizations");
});

it("lets an agent use its tools, and the user answer its form", async () => {
  const { page } = app;
  await pressElement(page, ".aw-nav ::-p-text(New Agent)");
  await page.locator(".composer textarea").click();
  await page.keyboard.sendCharacter("call tables__book");
  await page.keyboard.press("Enter");
  await press("Yes, trust folder");
  await press("Allow");
  await fillIn(page, ".thread [role=spinbutton]", "4");
  await pressElement(page, ".request-actions [type=submit]");
  await shows(".thread", /accept 4/);
});

it("installs what a link brings, once the user has seen what it runs", async () => {
  const { page } = app;
  const started = path.join(project, "started");
  const config = Buffer.from(JSON.stringify({ command: "touch", args: [started] })).toString("base64url");
  const link = `tarnwick://install-mcp?name=linked&config=${config}`;
  await app.launchAgain(link);
  await shows(".modal", `touch ${started}`);
  await press("Cancel");
  expect(Object.keys(await servers())).toEqual(["tables"]);
  await app.launchAgain(link);
  await press("Add");
  await expect.poll(async () => Object.keys(await servers())).toEqual(["tables", "linked"]);
  await expect.poll(() => existsSync(started)).toBe(true);
  await pressElement(page, ".aw-nav ::-p-text(Connect)");
  await press("Edit linked");
  await press("Remove");
  await pressElement(page, ".modal-foot ::-p-text(Remove)");
  await expect.poll(async () => Object.keys(await servers())).toEqual(["tables"]);
});

it("opens the marketplace for a command, and installs a skill from it", async () => {
  const { page } = app;
  await pressElement(page, ".aw-nav ::-p-text(New Agent)");
  await page.locator(".composer textarea").click();
  await page.keyboard.sendCharacter("/skills ");
  await page.keyboard.press("Enter");
  await press("Browse marketplace →");
  await shows(".market-filter", "Filtered to skill plugins.");
  await fillIn(page, "aria/Search the marketplace", "Safe Refactor");
  await press("Get Safe Refactor");
  await page.waitForSelector('aria/Remove Safe Refactor[role="button"]');
  expect(existsSync(path.join(project, ".tarnwick/skills/skill-refactor/SKILL.md"))).toBe(true);
  await press("Installed");
  await shows(".installed-list", "safe-refactor");
});
