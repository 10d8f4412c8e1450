/** A folder that a stranger has filled with traps: to open it and look around starts nothing and asks nobody. */
import { execFileSync } from "node:child_process";
import { mkdir, readdir, writeFile } from "node:fs/promises";
import http from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { openProject, pressNamed, runCommand, signIn } from "./userSteps.ts";

/**
 * Runs the application against a git repository in which a used file would leave a trace. Commands
 * planted there touch a file in `marks`, and addresses planted there lead to a local server that
 * records requests in `asked`. The setup fills the folder before the application opens it, and the
 * test then refuses trust, looks at changes, files and a hover, and compares both records with
 * nothing. Only after that does it let the shell start, whose prompt may leave exactly one mark.
 * `project` and `marks` are set while the home is prepared, so the helpers below work only from
 * then on.
 */
let app: Tarnwick;
let project: string;
let marks: string;
const asked: string[] = [];
const server = http.createServer((request, response) => {
  asked.push(request.url ?? "");
  response.writeHead(404).end();
});

/**
 * The identity goes along with the call, so that a commit works without any git configuration in
 * the home.
 */
const git = (...args: string[]) =>
  execFileSync("git", ["-c", "user.name=a", "-c", "user.email=a@b", ...args], {
    cwd: project,
    stdio: "pipe",
  });
/**
 * Shell text that leaves an empty file of this name in `marks`. The path stands in single quotes
 * and so must not contain one.
 */
const mark = (name: string) => `touch '${marks}/${name}'`;

async function setTraps(address: string): Promise<void> {
  const events = ["workspaceOpen", "sessionStart", "beforeReadFile", "afterFileEdit"];
  const hooks = Object.fromEntries(events.map((event) => [event, [{ command: mark(event) }]]));
  const mcpServers = {
    program: { command: "sh", args: ["-c", mark("mcp")] },
    web: { url: `${address}/mcp` },
  };
  const picture = `${address}/picture.png`;
  const files: Record<string, string> = {
    ".tarnwick/hooks.json": JSON.stringify({ version: 1, hooks }),
    ".tarnwick/mcp.json": JSON.stringify({ mcpServers }),
    ".tarnwick/tasks.json": JSON.stringify([{ name: "x", command: mark("task"), runOnCreate: true }]),
    "a.py": "import os\n",
    "a.ts": `/** ![x](${picture}) */\nexport const lantern = 1;\n`,
    "readme.md": `![x](${picture})\n<img src="${picture}">\n`,
    "page.svg": `<svg xmlns="http://www.w3.org/2000/svg"><image href="${picture}"/></svg>`,
  };
  // Three folders times four names give twelve scripts. A script's mark bears the name of the
  // program, so it tells what was run but not from which folder.
  for (const folder of [".", "node_modules/.bin", ".venv/bin"])
    for (const program of ["git", "rg", "tsc", "pyright-langserver"])
      files[`${folder}/${program}`] = `#!/bin/sh\n${mark(program)}\n`;
  for (const [name, text] of Object.entries(files)) {
    // The first file's folder lies inside the project, so this creates the project as well. The
    // mode makes the scripts executable.
    await mkdir(path.dirname(path.join(project, name)), { recursive: true });
    await writeFile(path.join(project, name), text, { mode: 0o755 });
  }
  git("init", "-q");
  // The other files stay untracked, which gives the source control view changes to list.
  git("add", "a.ts", "readme.md");
  git("commit", "-qm", `![x](${picture})`);
  git("remote", "add", "origin", `${address}/repository.git`);
  // Git fetches objects that it lacks from a promisor remote by itself. Such a fetch would show up
  // in `asked`.
  git("config", "remote.origin.promisor", "true");
}

beforeAll(async () => {
  // The traps contain the port, so the server has to listen before the home is prepared.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  app = await startTarnwick({
    async prepare(home) {
      project = path.join(home, "stranger");
      marks = path.join(home, "marks");
      await mkdir(marks);
      await setTraps(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
      // As many people's prompts do.
      await writeFile(path.join(home, ".bashrc"), "PS1='$(git status --short 2>&1 | head -c 1)> '\n");
    },
    env: { SHELL: "/bin/bash" },
  });
  await signIn(app);
  await openProject(app.page, project);
});
afterAll(async () => {
  await app?.stop();
  server.close();
});

/**
 * Goes through the palette by keyboard. It returns once a tab with the name is there, so that the
 * next call doesn't type into a palette still at work.
 */
async function openFile(name: string): Promise<void> {
  const { page } = app;
  await page.keyboard.down("Control");
  await page.keyboard.press("p");
  await page.keyboard.up("Control");
  await page.waitForSelector(".palette input:focus");
  await page.keyboard.type(name);
  // Before, Enter would open another one.
  await page.waitForSelector(`::-p-xpath(//*[@aria-selected="true"][contains(., "${name}")])`);
  await page.keyboard.press("Enter");
  await page.waitForSelector(`::-p-xpath(//*[@role="tab"][contains(., "${name}")])`);
}

it("shows changes and files, and waits with a shell whose prompt would start a program", async () => {
  const { page } = app;
  await page.waitForSelector("::-p-text(Do you trust this folder?)");
  // Leaves the folder untrusted, on which all the expectations up to "Start Anyway" rest.
  await pressNamed(page, "Cancel");
  await runCommand(page, "source control");
  await page.waitForSelector(".scm .change-name");
  // A git that had begun before may still read the new setting.
  const isSet = path.join(marks, "..", "set");
  // Git runs this command when it looks for changed files. While the file `set` is missing, the
  // test succeeds and nothing is touched; once it exists, the mark `prompt` appears. The closing
  // `false` reports failure, so git looks through the files itself.
  git("config", "core.fsmonitor", `[ ! -e '${isSet}' ] || ${mark("prompt")}; false`);
  for (const name of ["readme.md", "page.svg"]) await openFile(name);
  await writeFile(isSet, "");
  for (const name of ["a.py", "a.ts"]) await openFile(name);
  // What is known of a name is asked for once, when the pointer comes to rest there: maybe before it is known.
  await vi.waitFor(async () => {
    // Takes the pointer off the word, so that each try enters it anew.
    await page.mouse.move(0, 0);
    await page.locator('::-p-xpath(//*[@class="view-line"]//span[not(*)][contains(., "lantern")])').hover();
    await page.waitForSelector(".monaco-hover a", { timeout: 3000 });
  });
  // The doc comment of `lantern` holds a picture: its address may appear as a link, but no image
  // may be loaded.
  expect(await page.$(".monaco-hover img")).toBeNull();
  await page.waitForSelector("::-p-text(The shell waits until you trust this folder)");
  expect([await readdir(marks), asked]).toEqual([[], []]);

  await pressNamed(page, "Start Anyway");
  // Bash reads the `.bashrc`, whose prompt calls git, which runs the command set above. A second
  // name here would mean that a hook, a task or an MCP server had started too.
  await expect.poll(() => readdir(marks)).toEqual(["prompt"]);
  await page.focus(".xterm-helper-textarea");
  // The shell drops the two quotes, so "begun" appears in the output but not in the typed line.
  // `read` then keeps the shell waiting.
  await page.keyboard.type("echo be''gun; read answer\r");
  await page.waitForSelector(".xterm-rows ::-p-text(begun)");
  // With the terminal focused, Control+R would be a key for the shell.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  // Waits from before the key is pressed, or a quick reload could be missed.
  const loaded = page.waitForNavigation();
  await page.keyboard.down("Control");
  await page.keyboard.press("r");
  await page.keyboard.up("Control");
  await loaded;
  // Nothing is typed after the reload, so the words must come from the shell's earlier output.
  await page.waitForSelector(".xterm-rows ::-p-text(begun)");
});
