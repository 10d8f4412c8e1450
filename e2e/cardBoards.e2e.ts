/** Columns of cards that several people finish and put in order, longer than a board shows at once. */
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { IssueStatus } from "../src/lib/manage/it.ts";
import { changeIssue } from "../tarnwick-control-plane/manage/it/changes.ts";
import { createIssue } from "../tarnwick-control-plane/manage/it/issues.ts";
import { createProject } from "../tarnwick-control-plane/manage/it/projects.ts";
import { changeDeal, createDeal } from "../tarnwick-control-plane/manage/sales/deals.ts";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../tarnwick-control-plane/testing/testControlPlane.ts";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { pressElement, signIn } from "./userSteps.ts";

/**
 * Has to be more than a column shows at once, so that there is something left for the button to
 * fetch. With the card Ada drops and the one Bob finishes, the column ends at 130 + 2 = 132 cards.
 */
const FINISHED = 130;

let cloud: TestControlPlane;
let app: Tarnwick;
let page: Page;
let bob: TestAccount;
/** Where the control plane has them. */
const issues = new Map<string, string>();
let zoo = "";
beforeAll(async () => {
  cloud = await startTestControlPlane();
  const ada = await cloud.signUp("Ada");
  // Ada is the one signed in at the page. Bob changes things through the API, so his changes stand
  // for those of somebody else.
  bob = await cloud.signUp("Bob", ada);
  const { db } = cloud.services;
  const project = createProject(db, ada.account, "SHOP", "Shop");
  // The map is keyed by title, so two issues with one title would leave only the later path. The
  // tests look up paths here to change an issue as Bob.
  const add = (title: string, status: IssueStatus) => {
    const id = createIssue(db, project, { title, description: "", creator: ada.account });
    changeIssue(db, ada.account, id, { status });
    issues.set(title, `/v1/manage/it/issues/${id}`);
  };
  db.transaction(() => {
    for (let n = 1; n <= FINISHED; n++) {
      add(`Old ${n}`, "done");
      changeDeal(db, ada.account, createDeal(db, ada.account, `Old ${n}`), { stage: "won" });
    }
    // Each at a time of its own.
    for (const table of ["it_issues", "sales_deals"]) {
      // The rows are closed in one quick loop and could otherwise share a time, which would leave
      // their order open. The rank is read as seconds since 1970, so a rank of 7 becomes 00:00:07
      // on the first day. This has to run before the lost deals are made below, or their times
      // would be replaced too.
      db.run(`UPDATE ${table} SET closed_at = datetime(rank, 'unixepoch') WHERE closed_at IS NOT NULL`);
    }
    // The order counts: later tests expect Task 5 as the fifth card and scroll to Task 24 and
    // beyond.
    for (let n = 1; n <= 40; n++) add(`Task ${n}`, "in_progress");
    for (const title of ["Check A", "Check B", "Check C"]) add(title, "in_review");
    zoo = `/v1/manage/sales/deals/${createDeal(db, ada.account, "Zoo")}`;
    changeDeal(db, ada.account, createDeal(db, ada.account, "Museum"), { stage: "negotiation" });
    for (const title of ["Circus", "Fair"]) {
      // The reason goes along with the stage. Its text names the deal, so the test of the order
      // can tell from the reasons alone which deal is where.
      const why = { stage: "lost", lost_reason: `No ${title}` } as const;
      changeDeal(db, ada.account, createDeal(db, ada.account, title), why);
    }
  });
  app = await startTarnwick({ controlPlaneUrl: cloud.url });
  page = app.page;
  await page.setViewport({ width: 1400, height: 900 });
  await signIn(app, { name: "Ada", email: ada.account.email, password: "correct horse" });
  await pressElement(page, ".aw-nav ::-p-text(Manage)");
});
// The question marks matter when the setup fails halfway: then one of the two may not exist.
afterAll(async () => {
  await app?.stop();
  await cloud?.close();
});

/**
 * Gives the texts in the order of the document, and an empty list when the column has no cards or
 * isn't there. Then firstIn gives undefined instead of throwing.
 */
const cardsIn = (column: string) =>
  page.$$eval(`[aria-label="${column}"] .board-card`, (cards) => cards.map(({ textContent }) => textContent));
const firstIn = async (column: string) => (await cardsIn(column))[0];
const focused = () => page.evaluate(() => document.activeElement?.textContent);
/** As when the window comes to the front. */
const lookAgain = () =>
  page.evaluate(() => void document.dispatchEvent(new Event("visibilitychange", { bubbles: true })));
async function openSuite(name: string): Promise<void> {
  await pressElement(page, `.side-entry ::-p-text(${name})`);
  await page.waitForSelector(".board-card");
}

// Each row holds the suite, the column, the card Ada moves, what Bob does and the title of his
// card. Bob's part is a function because the table is built before beforeAll has filled the issues
// and the path of Zoo.
test.each([
  [
    "IT",
    "Done",
    "Check A",
    () => bob.json(issues.get("Task 9") ?? "", { status: "done" }, "PATCH"),
    "Task 9",
  ],
  ["Sales", "Won", "Museum", () => bob.json(zoo, { stage: "won" }, "PATCH"), "Zoo"],
])("%s: a card that is put at the top of what is shown of “%s” stays there", async (...row) => {
  const [suite, column, card, finishAnother, another] = row;
  await openSuite(suite);
  const former = await firstIn(column);
  await page.$eval(`.board ::-p-text(${card})`, (text) => text.closest("button")?.focus());
  // Space lifts the card, the arrow takes it one column to the right and Space drops it. Check A
  // goes from review to Done, Museum from negotiation to Won.
  for (const key of ["Space", "ArrowRight", "Space"] as const) await page.keyboard.press(key);
  await page.waitForSelector(".board-card.is-dropped", { hidden: true });
  const isFirst = expect.stringContaining(card);
  expect([await firstIn(column), await focused()]).toEqual([isFirst, isFirst]);

  // The wait begins before the page is made to ask, or a quick reply could be missed. A 304 says
  // that the board the page holds is still current, so the card has to stay on top without new
  // data.
  const isSpared = page.waitForResponse(
    (reply) => /\/board|\/pipeline/.test(reply.url()) && reply.status() === 304,
  );
  await lookAgain();
  await isSpared;
  await finishAnother();
  await lookAgain();
  // Bob's card is the latest to be finished and comes last. Its arrival also proves that the page
  // has taken in a new board, so the next check isn't made against the old one.
  await expect.poll(async () => (await cardsIn(column)).at(-1)).toContain(another);
  expect((await cardsIn(column)).slice(0, 2)).toEqual([isFirst, former]);

  // The focus leaves the card for the button here, and has to come back to the card once the
  // earlier ones stand above it.
  await page.focus(".board-earlier");
  await page.keyboard.press("Enter");
  await expect.poll(() => firstIn(column)).toContain("Old 1");
  await expect.poll(focused).toEqual(isFirst);
  await expect.poll(() => cardsIn(column)).toHaveLength(FINISHED + 2);
});

test("lost deals are put in order without a question, and keep their reasons", async () => {
  await openSuite("Sales");
  await page.$eval(".board ::-p-text(Fair)", (text) => text.closest("button")?.focus());
  for (const key of ["Space", "ArrowUp", "Space"] as const) await page.keyboard.press(key);
  const reasons = () =>
    cloud.services.db.all("SELECT lost_reason FROM sales_deals WHERE stage = 'lost' ORDER BY rank");
  // Circus was made before Fair, so one step up turns the order round. The database is asked again
  // and again because the page saves after the key is pressed.
  await expect.poll(reasons).toEqual([{ lost_reason: "No Fair" }, { lost_reason: "No Circus" }]);
});

test("a card that is dropped beside the others lands at the height of the pointer", async () => {
  await openSuite("IT");
  const boxOf = async (selector: string) => {
    const box = await (await page.waitForSelector(selector))?.boundingBox();
    if (!box) throw new Error(`${selector} isn't to be seen.`);
    return box;
  };
  // The numbers are shares of the width of the list: close to its left edge, then close to its
  // right one. Rounded they are 0 and 1, which also gives the place expected below. Check B lands
  // above Task 5 at index 4 and pushes it to 5; Check C then lands above Task 5 at index 5.
  for (const [card, edge] of [
    ["Check B", 0.01],
    ["Check C", 0.99],
  ] as const) {
    const from = await boxOf(`.board ::-p-text(${card})`);
    const to = await boxOf(".board ::-p-text(Task 5)");
    const list = await boxOf('[aria-label="In progress"] .board-cards');
    await page.mouse.move(from.x + 5, from.y + 5);
    await page.mouse.down();
    await page.mouse.move(from.x - 20, from.y + 5);
    // The way is sent as five moves, so the page sees the pointer travel. The button is let go
    // only after the line at Task 5 shows where the card would land.
    await page.mouse.move(list.x + edge * list.width, to.y + 5, { steps: 5 });
    await page.waitForSelector(".has-line ::-p-text(Task 5)");
    await page.mouse.up();
    await expect.poll(async () => (await cardsIn("In progress"))[4 + Math.round(edge)]).toContain(card);
  }
});

test("what others do above leaves the cards that are read where they are on the screen", async () => {
  await openSuite("IT");
  const list = '[aria-label="In progress"] .board-cards';
  /** As it is painted: then the browser has made up for what has come or gone above. */
  const heightOf = (title: string) =>
    page.$eval(`${list} ::-p-text(${title})`, async (text) => {
      for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
      return text.closest("button")?.getBoundingClientRect().top ?? 0;
    });
  // Rank 1 puts the card at the top of its column, above the one being read.
  const move = (title: string, status: string) => bob.json(`${issues.get(title)}/move`, { status, rank: 1 });
  // The rows build on each other: Check A comes in, Task 8 leaves, returns and leaves again, then
  // Check A leaves. Changing the order would change what a move does.
  for (const [topmost, title, status] of [
    ["Task 24", "Check A", "in_progress"],
    ["Task 25", "Task 8", "todo"],
    ["Task 26", "Task 8", "in_progress"],
    ["Task 27", "Task 8", "in_review"],
    ["Task 25", "Check A", "in_review"],
  ] as const) {
    await page.$eval(`${list} ::-p-text(${topmost})`, (text) => text.closest("button")?.scrollIntoView());
    const before = await heightOf(topmost);
    await move(title, status);
    await lookAgain();
    await expect
      .poll(async () => (await cardsIn("In progress")).join().includes(title))
      .toBe(status === "in_progress");
    // Each has a height of its own, of which the browser makes whole pixels.
    expect(Math.abs((await heightOf(topmost)) - before), `${topmost} while ${title} moves`).toBeLessThan(2);
  }
});
