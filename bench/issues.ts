/** A project of 5,000 issues: how long its board keeps the window busy when it opens, and how smoothly it scrolls. */
import { setTimeout as pause } from "node:timers/promises";
import { startTarnwick } from "../e2e/harness.ts";
import { signIn } from "../e2e/userSteps.ts";
import { createIssue } from "../tarnwick-control-plane/manage/it/issues.ts";
import { createProject } from "../tarnwick-control-plane/manage/it/projects.ts";
import { startTestControlPlane } from "../tarnwick-control-plane/testing/testControlPlane.ts";
import { countFrames, longTasks, measureTasks } from "./measure/pageTasks.ts";

const ISSUES = 5000;
/** Most are done, as after a year. */
const STATUSES = ["todo", "done", "done", "in_progress", "done", "done", "in_review", "done"];
const GOAL_MS = 200;
const SECONDS = 5;

const cloud = await startTestControlPlane();
const ada = await cloud.signUp("Ada");
const { db } = cloud.services;
const project = createProject(db, ada.account, "SHOP", "Shop");
// One transaction around the 5,000 issues spares the database a commit for each statement.
db.transaction(() => {
  for (let n = 0; n < ISSUES; n++) {
    const description = `What is asked for in number ${n}, with some words more.`;
    const id = createIssue(db, project, {
      title: `Do the work number ${n}`,
      description,
      creator: ada.account,
    });
    // The list of eight repeats, with done in five places: 3,125 issues are done, and the other
    // three statuses get 625 each.
    db.run("UPDATE it_issues SET status = ? WHERE id = ?", STATUSES[n % STATUSES.length] ?? "todo", id);
  }
});

const app = await startTarnwick({ controlPlaneUrl: cloud.url });
try {
  const { page } = app;
  await page.setViewport({ width: 1600, height: 1000 });
  await signIn(app, { name: "Ada", email: ada.account.email, password: "correct horse" });
  await page.locator(".aw-nav ::-p-text(Manage)").click();
  // Manage is opened on another page first, so the measured step is the change to IT and not the
  // loading of what surrounds it.
  await page.locator(".side-entry ::-p-text(People)").click();
  await page.waitForSelector("::-p-text(ada@example.com)");
  const opening = await measureTasks(page, async () => {
    await page.locator(".side-entry ::-p-text(IT)").click();
    await page.waitForSelector("::-p-text(Do the work number)");
    // Takes in the tasks that follow the first visible issue.
    await pause(1000);
  });
  console.log(`Opening: ${longTasks(opening, GOAL_MS)}`);
  // Takes the last entry for the longest, which needs a list in ascending order. If the list is
  // empty, 0 meets the goal.
  if ((opening.at(-1) ?? 0) > GOAL_MS) process.exitCode = 1;

  // The wheel acts on what lies under the pointer, so it has to stand over the board.
  await page.mouse.move(800, 700);
  // Not awaited yet: the frames are counted during the same five seconds in which the wheel turns.
  const frames = countFrames(page, SECONDS * 1000);
  const end = Date.now() + SECONDS * 1000;
  while (Date.now() < end) await page.mouse.wheel({ deltaY: 120 });
  console.log(`Scrolling: ${(await frames).toFixed(0)} frames a second`);
  if (process.argv[2]) await page.screenshot({ path: process.argv[2] as `${string}.png` });
} finally {
  await app.stop();
  await cloud.close();
}
