/** The tools beside a conversation lead to the folder in which its agent works, whichever one is open. */
import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import {
  chooseFolder,
  openProject,
  pressElement,
  pressNamed,
  sayTo,
  signIn,
  trustFolders,
} from "./userSteps.ts";

let app: Tarnwick;
const at = (place: string) => path.join(app.home, place);
const WORKTREE = "shop/.tarnwick/worktrees/blue";

/**
 * Makes the record of a finished conversation. Its diff exists only in the events: a.txt on disk
 * still holds "one". Without a worktree the spread adds no key at all, so the record then names
 * only its workspaceRoot.
 */
const session = (home: string, title: string, workspaceRoot: string, worktree?: string) => {
  const common = { session_id: "s", agent_id: null };
  const time = (second: number) => `2026-01-01T00:00:0${second}.000Z`;
  const unified = "--- a/a.txt\n+++ b/a.txt\n@@ -1 +1 @@\n-one\n+two\n";
  return {
    id: `agent-${title}`,
    title,
    goal: title,
    sessionId: null,
    status: "completed",
    events: [
      { ...common, id: "1", at: time(1), type: "session_started", goal: title },
      { ...common, id: "2", at: time(2), type: "diff", path: "a.txt", unified },
      { ...common, id: "3", at: time(3), type: "session_completed" },
    ],
    lanes: {},
    createdAt: 1_767_225_600_000,
    workspaceRoot: path.join(home, workspaceRoot),
    ...(worktree && { worktree: path.join(home, worktree) }),
  };
};

beforeAll(async () => {
  app = await startTarnwick({
    env: { TARNWICK_MODELS_URL: "practice" },
    prepare: async (home) => {
      // Git runs below with HOME set to this folder and reads its identity from here; without a
      // name and an address the commits could fail on a machine that has none to offer.
      await writeFile(path.join(home, ".gitconfig"), "[user]\nname = Ada\nemail = ada@example.org\n");
      for (const name of ["shop", "blog", "notes"]) {
        const cwd = path.join(home, name);
        await mkdir(cwd);
        await writeFile(path.join(cwd, "a.txt"), "one\n");
        const git = (...args: string[]) =>
          execFileSync("git", args, { cwd, env: { ...process.env, HOME: home } });
        git("init", "-q");
        git("add", "-A");
        git("commit", "-qm", "first");
        // Needs the commit before it, since the new branch starts there. The copy therefore holds
        // its own a.txt, which the last test looks for.
        if (name === "shop") git("worktree", "add", "-q", "-b", "agent/blue", path.join(home, WORKTREE));
      }
      const sessions = path.join(home, "data", "sessions");
      await mkdir(sessions, { recursive: true });
      // Spaces leave the id and the file name, so "agent-In a copy" becomes agent-In-a-copy.json,
      // while the title keeps them and is what the tests look for in the list.
      for (const record of [
        session(home, "In the shop", "shop"),
        session(home, "In the blog", "blog"),
        session(home, "In a copy", "shop", WORKTREE),
      ])
        await writeFile(
          path.join(sessions, `${record.id.replaceAll(" ", "-")}.json`),
          JSON.stringify({ ...record, id: record.id.replaceAll(" ", "-") }),
        );
    },
  });
  await signIn(app);
  await openProject(app.page, at("shop"));
  await trustFolders(app.page, at("shop"), at("blog"), at("notes"));
});
afterAll(() => app?.stop());

async function openFolder(name: string): Promise<void> {
  const { page } = app;
  await pressNamed(page, "File", "menuitem");
  await pressNamed(page, "Open Folder…", "menuitem");
  await chooseFolder(page, at(name));
  const opened = () => page.$eval(".aw-folder", (line) => line.getAttribute("data-tip"));
  await expect.poll(opened).toBe(at(name));
  // The window shows its first page, also for a folder that was open before.
  await page.waitForSelector(".composer textarea:focus");
}

/** Where the commands of the terminal run that is shown. */
async function terminalFolder(): Promise<string> {
  const { page } = app;
  // An answer left by the conversation before would end the poll at once with the wrong folder.
  await rm(at("where"), { force: true });
  // Types the command anew at each look, because a shell that is still starting may not take the
  // first one. A missing or empty file counts as no answer yet.
  const read = async () => {
    await page.locator(".dock-tool:not([hidden]) .xterm-helper-textarea").click();
    await page.keyboard.type(`pwd > ${at("where")}`);
    await page.keyboard.press("Enter");
    return (await readFile(at("where"), "utf8").catch(() => "")).trim();
  };
  let folder = "";
  const look = async () => {
    folder = await read();
    return folder;
  };
  await expect.poll(look, { interval: 1000 }).not.toBe("");
  return folder;
}

it("terminal and changes", async () => {
  const { page } = app;
  // Collects mismatches instead of stopping at the first, so one run reports on all six pairs of
  // open folder and conversation.
  const wrong: string[] = [];
  // notes is a repository to which no conversation belongs, so in the second round each tool must
  // follow the conversation and not the window.
  for (const open of ["shop", "notes"]) {
    if (open !== "shop") await openFolder(open);
    for (const [title, folder] of [
      // The user has never opened this one in the window.
      ["In the blog", "blog"],
      ["In a copy", WORKTREE],
      ["In the shop", "shop"],
    ] as const) {
      await pressElement(page, `.sl-open ::-p-text(${title})`);
      await page.waitForSelector(`.thread[aria-label="${title}"]`);
      // Takes the pointer off the list first, so that the hover enters the row anew even if the
      // pointer already rested there.
      await page.mouse.move(600, 300);
      await page.locator(`.sl-open ::-p-text(${title})`).hover();
      const card = await page.waitForSelector(".sl-card");
      const told = await card?.evaluate((element) => element.textContent);
      if (!told?.includes(at(folder))) wrong.push(`${open}: ${title}: the list tells ${told}`);
      await pressElement(page, ".run-footer-item ::-p-text(Terminal)");
      const terminal = await terminalFolder();
      if (terminal !== at(folder)) wrong.push(`${open}: ${title}: terminal in ${terminal}`);
      await pressElement(page, "aria/View All Edits[role='button']");
      await page.waitForSelector(".dock-column .scm");
      const changes = await page.$eval(".dock-column .scm", (panel) =>
        panel.querySelector(".scm-worktree")?.getAttribute("data-tip"),
      );
      // A panel that names no worktree is taken to show shop. For the blog a missing name would
      // thus compare shop with blog and be recorded.
      if ((changes ?? at("shop")) !== at(folder)) wrong.push(`${open}: ${title}: changes of ${changes}`);
      await pressElement(page, "aria/Toggle side panel[role='button']");
    }
  }
  expect(wrong).toEqual([]);
});

/**
 * Needs the copy's folder to exist beforehand. Returns only when it is gone from disk, so that
 * finding it later proves it was made again.
 */
async function archiveTheCopy(): Promise<void> {
  const { page } = app;
  await pressElement(page, ".sl-open ::-p-text(In a copy)");
  await page.waitForSelector('.thread[aria-label="In a copy"]');
  await pressNamed(page, "More actions");
  await pressElement(page, '[role="menuitem"] ::-p-text(Archive)');
  await expect.poll(() => existsSync(at(WORKTREE))).toBe(false);
}

it("whoever writes to an archived conversation has it back, with its folder", async () => {
  const { page } = app;
  // The test before leaves notes open.
  await openFolder("shop");
  await archiveTheCopy();
  await sayTo(page, 'create b.txt with "B"');
  await page.waitForSelector("text/Completed");
  await expect.poll(() => existsSync(at(`${WORKTREE}/b.txt`))).toBe(true);
  expect(await page.$(".thread ::-p-text(Archived)")).toBeNull();
});

it("the terminal of an archived conversation has its folder back", async () => {
  await archiveTheCopy();
  await pressElement(app.page, ".run-footer-item ::-p-text(Terminal)");
  await expect.poll(() => existsSync(at(`${WORKTREE}/a.txt`))).toBe(true);
});
