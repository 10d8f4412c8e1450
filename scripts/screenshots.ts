/**
 * Pictures of the real application with a conversation in it: `npm run screenshots` renews those of the README,
 * `npm run screenshots <folder> [name…]` makes all of them, or those named, for review.
 */
import { execFileSync } from "node:child_process";
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Page } from "puppeteer-core";
import { recordedSession } from "../e2e/fixtures/thread/openThreadPage.ts";
import { startTarnwick } from "../e2e/harness.ts";
import { chooseFolder, runCommand, signIn } from "../e2e/userSteps.ts";
import type { AgentSession } from "../src/agents/types.ts";

interface Shot {
  name: string;
  theme: "dark" | "light" | "grey";
  size: [width: number, height: number];
  /** Brings the window into the state to show; Escape leads back. */
  show?(page: Page): Promise<unknown>;
}

const README_FOLDER = "docs/screenshots";
const README_SHOTS = ["thread-dark", "thread-light", "home"];
const WIDE: Shot["size"] = [1280, 820];
const SMALLEST: Shot["size"] = [880, 600];

const showThread = (page: Page) => page.locator(".sl-open").click();
/** With the last change of the agent unfolded. */
async function showChange(page: Page): Promise<void> {
  // Each click waits for its element first: $$eval doesn't wait, and without a match there would
  // be nothing to click.
  await showThread(page);
  await page.waitForSelector(".step-group-head");
  await page.$$eval(".step-group-head", (heads) => (heads.at(-1) as HTMLElement).click());
  await page.waitForSelector(".file-change-toggle");
  await page.$$eval(".file-change-toggle", (toggles) => (toggles[0] as HTMLElement).click());
}
const showHome = (page: Page) => page.locator(".aw-nav .aw-entry").click();

/**
 * Taken in this order in one and the same window. The name is both the file's name and what the
 * command line accepts.
 */
const SHOTS: Shot[] = [
  { name: "home", theme: "dark", size: WIDE, show: showHome },
  { name: "home-light", theme: "light", size: WIDE, show: showHome },
  { name: "home-small", theme: "grey", size: SMALLEST, show: showHome },
  { name: "thread-dark", theme: "dark", size: WIDE, show: showThread },
  { name: "thread-grey", theme: "grey", size: WIDE, show: showThread },
  { name: "thread-small", theme: "dark", size: SMALLEST, show: showThread },
  { name: "thread-large", theme: "light", size: [1920, 1080], show: showThread },
  { name: "thread-light", theme: "light", size: WIDE, show: showChange },
  { name: "palette", theme: "dark", size: WIDE, show: (page) => page.click(".aw-search") },
  { name: "settings", theme: "dark", size: WIDE, show: (page) => runCommand(page, "settings: agents") },
  { name: "account", theme: "light", size: SMALLEST, show: (page) => page.click(".pm-avatar") },
];

const MINUTE = 60_000;
const OTHER_SESSIONS = [
  "Why is the checkout page slow?",
  "Prices in other currencies",
  "Invoices as PDF",
  "Flaky test of the cart",
];

/** A project, what an agent did in it, and what else went on there. */
async function prepare(home: string): Promise<void> {
  const project = path.join(home, "totals");
  await mkdir(path.join(project, "src"), { recursive: true });
  await writeFile(path.join(project, "src/total.js"), "exports.total = (prices) => 0;\n");
  // The name and address of the committer are given here so that the commit doesn't depend on the
  // Git settings of the machine.
  for (const args of [
    ["init", "-q"],
    ["add", "-A"],
    ["-c", "user.name=Ada", "-c", "user.email=ada@example.org", "commit", "-qm", "Totals"],
  ])
    execFileSync("git", args, { cwd: project });
  const now = Date.now();
  const recorded = await recordedSession("scripted");
  // The last prompt of the record waits for an answer that will not come.
  const end = recorded.events.findLastIndex(({ type }) => type === "session_started");
  // Leaves out the start of that last turn as well; its prompt is taken from followUps below, so
  // that the two still agree.
  const events = recorded.events.slice(0, end);
  const times = events.map(({ at }) => Date.parse(at));
  // Moves all events by the same span, so that their distances stay and the newest lies a minute
  // back. If it was recorded at 08:00 and it is now 12:00, the span is 3:59 hours, and an event of
  // 07:58 moves to 11:57.
  const later = now - MINUTE - Math.max(...times);
  const finished: Partial<AgentSession> = { status: "completed", workspaceRoot: project };
  // The first session keeps the recorded events; the others only need to fill the list. They began
  // 60, 120, 180 and 240 minutes ago and took 1 to 4 minutes, as the second begins at 120 and ends
  // at 118.
  const sessions: AgentSession[] = [
    {
      ...recorded,
      ...finished,
      title: "Negative totals",
      followUps: recorded.followUps?.slice(0, -1) ?? [],
      events: events.map((event, index) => ({
        ...event,
        at: new Date((times[index] ?? 0) + later).toISOString(),
      })),
      createdAt: now - 2 * MINUTE,
      turnStartedAt: now - 1.5 * MINUTE,
      finishedAt: now - MINUTE,
    },
    ...OTHER_SESSIONS.map((title, index) => ({
      ...recorded,
      ...finished,
      id: `agent-other-${index}`,
      title,
      goal: title,
      followUps: [],
      events: [],
      createdAt: now - (index + 1) * 60 * MINUTE,
      finishedAt: now - (index + 1) * 59 * MINUTE,
    })),
  ];
  const folder = path.join(home, "data", "sessions");
  await mkdir(folder, { recursive: true });
  // Files are named by id, which is why the other sessions get ids of their own: with the recorded
  // one they would overwrite each other.
  for (const session of sessions)
    await writeFile(path.join(folder, `${session.id}.json`), JSON.stringify(session));
}

const [folder = README_FOLDER, ...named] = process.argv.slice(2);
/**
 * Names given win over everything. Without them the README's folder gets the README's pictures,
 * and any other folder gets all, for which undefined stands. The folder is compared as typed, so
 * "./docs/screenshots" counts as another one.
 */
const only = named.length > 0 ? named : folder === README_FOLDER ? README_SHOTS : undefined;
const isWanted = (name: string) => only?.includes(name) ?? true;
await mkdir(folder, { recursive: true });
const app = await startTarnwick({ prepare });
try {
  const { page } = app;
  const save = async (name: string) => {
    // Nothing tells when the window has come to rest after the last step, so each picture waits a
    // fixed time.
    await new Promise((resolve) => setTimeout(resolve, 600));
    await page.screenshot({ path: path.join(folder, `${name}.png`) as `${string}.png` });
    console.log(`${folder}/${name}.png`);
  };
  // This picture and the next aren't in SHOTS, because the states they show are gone once the
  // sign-in and the choice of a folder are done.
  if (isWanted("sign-in")) await save("sign-in");
  await signIn(app);
  if (isWanted("first-start")) await save("first-start");
  // Opens the project that prepare made; the folder's name has to be the same in both places.
  await page.locator('aria/Open Folder…[role="button"]').click();
  await chooseFolder(page, path.join(app.home, "totals"));
  await page.waitForSelector(".aw-folder");
  await page.locator("aria/Filter sessions").click();
  // Otherwise the prepared sessions could show up as unread in the pictures.
  await page.locator("::-p-text(Mark All as Read)").click();
  // Size and theme come before show, so that the state to be pictured is the last thing brought
  // about.
  for (const { name, theme, size, show } of SHOTS.filter(({ name }) => isWanted(name))) {
    await page.setViewport({ width: size[0], height: size[1] });
    await runCommand(page, `${theme} theme`);
    await show?.(page);
    // Parks the pointer near the lower right corner, at 1275, 815 in a wide window, away from what
    // show has just clicked.
    await page.mouse.move(size[0] - 5, size[1] - 5);
    await save(name);
    // The next shot starts from the same window, so what this one opened, such as the palette, has
    // to close.
    await page.keyboard.press("Escape");
  }
} finally {
  // Also after a shot that failed, or the application would go on running.
  await app.stop();
}
