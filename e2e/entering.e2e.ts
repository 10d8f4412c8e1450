/** Two people enter and change things at once, one over a slow line, while the control plane comes and goes. */
import { afterAll, beforeAll, expect, it } from "vitest";
import { listMembers } from "../tarnwick-control-plane/accounts/accounts.ts";
import { createWorkflow } from "../tarnwick-control-plane/agent-team/workflows/workflows.ts";
import { changeArticle, createArticle, listArticles } from "../tarnwick-control-plane/manage/it/articles.ts";
import { createProject } from "../tarnwick-control-plane/manage/it/projects.ts";
import { createDeal } from "../tarnwick-control-plane/manage/sales/deals.ts";
import { setRoles } from "../tarnwick-control-plane/rights/roles.ts";
import type { Tarnwick } from "./harness.ts";
import { startTwoPeople, type TwoPeople } from "./twoPeople.ts";
import { comeBack, fillIn, pressElement, pressNamed } from "./userSteps.ts";

/**
 * This one object is handed to startTwoPeople and changed later on: the test about the lost answer
 * raises delayMs to 1500 and puts it back to 100. Keep it an object and pass on this same one,
 * since a bare number handed over couldn't be changed afterwards.
 */
const line = { delayMs: 100 };
let people: TwoPeople;
beforeAll(async () => {
  people = await startTwoPeople(line);
});
// If startTwoPeople fails, people is still undefined, and the question mark keeps this hook from
// hiding that error behind one of its own.
afterAll(() => people?.stop());

/**
 * A function and not a constant, because people is only set once beforeAll has run, while this
 * line is read when the file loads.
 */
const db = () => people.cloud.services.db;
const accounts = () => listMembers(db(), db().get<{ id: string }>("SELECT id FROM tenants")?.id ?? "");
/**
 * Ada is whoever comes first in the list of members, and the tests below take the second entry to
 * be Bob. Both rest on the order in which listMembers returns them.
 */
const account = () => {
  const [ada] = accounts();
  if (!ada) throw new Error("Ada isn't there.");
  return ada;
};
const press = ({ page }: Tarnwick, name: string) => pressNamed(page, name);
const open = ({ page }: Tarnwick, module: string) => pressElement(page, `.aw-nav ::-p-text(${module})`);
const show = ({ page }: Tarnwick, entry: string) => pressElement(page, `.side-entry ::-p-text(${entry})`);

// The tests share one database and two browser windows and run from top to bottom. This one
// expects its six titles to be all the deals there are, so nothing may create a deal before it.
it("titles that are typed one after the other all arrive once, also while the control plane restarts", async () => {
  const { ada, bob } = people;
  for (const window of [ada, bob]) {
    await open(window, "Manage");
    await show(window, "Sales");
    // Both windows must show the board before the first key is pressed. Bob's page is then already
    // open when the deals arrive, which gives the last check its meaning.
    await window.page.waitForSelector('aria/New deal[role="textbox"]');
  }
  await ada.page.locator('aria/New deal[role="textbox"]').click();
  const titles = ["Alpha", "Beta", "Gamma", "Delta", "Epsilon", "Zeta"];
  const type = async () => {
    // The line break at the end of each title is typed as Enter and enters the deal. The six
    // titles make 36 keys, so at 60 ms each the typing lasts at least 2.2 seconds.
    for (const title of titles) await ada.page.keyboard.type(`${title}\n`, { delay: 60 });
  };
  const restart = async () => {
    // After 900 ms about 15 keys have been typed, which is around the third title. The restart
    // therefore falls between titles that were entered before it and titles that come during or
    // after it.
    await new Promise((resolve) => setTimeout(resolve, 900));
    await people.restartCloud();
  };
  await Promise.all([type(), restart()]);
  // Comparing the whole list in rowid order finds a lost title, a doubled one and a swapped pair
  // alike. It is polled because titles may still be on their way when the typing ends.
  await expect
    .poll(() => db().all<{ title: string }>("SELECT title FROM sales_deals ORDER BY rowid"))
    .toEqual(titles.map((title) => ({ title })));
  // Bob's page was open all the time.
  await bob.page.waitForSelector(".board-card ::-p-text(Zeta)");
});

it("titles that were on their way when the window was loaded anew arrive once too", async () => {
  const { page } = people.ada;
  await people.restartCloud(async () => {
    await page.locator('aria/New deal[role="textbox"]').click();
    // Three titles end in a line break and are entered; "Kap" has none and is still only text in
    // the field when the page reloads. The first three must end up in the database, and the last
    // must come back in the field.
    await page.keyboard.type("Eta\nTheta\nIota\nKap");
    await page.reload();
  });
  await open(people.ada, "Manage");
  await show(people.ada, "Sales");
  // The slice skips the six deals of the test before, so this test needs that one to have run and
  // to have left exactly six.
  await expect
    .poll(() => db().all<{ title: string }>("SELECT title FROM sales_deals ORDER BY rowid").slice(6))
    .toEqual(["Eta", "Theta", "Iota"].map((title) => ({ title })));
  const field = await page.waitForSelector('aria/New deal[role="textbox"]');
  expect(await field?.evaluate((input) => (input as unknown as HTMLInputElement).value)).toBe("Kap");
});

it("whoever changes the same field second is asked, also when the first change shows already", async () => {
  const { ada, bob } = people;
  const id = createDeal(db(), account(), "Shared deal");
  // Bob is given the manager role before he changes a deal that was created in Ada's name.
  setRoles(db(), accounts()[1]?.id ?? "", ["manager"]);
  const amount = 'aria/Amount[role="spinbutton"]';
  const stored = () =>
    db().get<{ amount: number }>("SELECT amount FROM sales_deals WHERE id = ?", id)?.amount;
  for (const window of [ada, bob]) {
    await open(window, "Manage");
    await show(window, "Sales");
    await comeBack(window.page);
    await pressElement(window.page, ".board-card ::-p-text(Shared deal)");
    await window.page.waitForSelector(amount);
  }
  // Ada's amount is first, Bob's is second, and left is what must remain. In round one Ada stores
  // 300, Bob has typed 500 and keeps hers, so 300 stays. Round two starts from there: Ada stores
  // 310, Bob replaces it, and 510 stays.
  const rounds = [
    { answer: "Keep theirs", first: "300", second: "500", left: "300" },
    { answer: "Replace it", first: "310", second: "510", left: "510" },
  ];
  for (const { answer, first, second, left } of rounds) {
    // Bob types before Ada does but stays in his field, so his change is still open when hers is
    // stored.
    await fillIn(bob.page, amount, second);
    await fillIn(ada.page, amount, first);
    await ada.page.keyboard.press("Enter");
    // Without this wait Bob's amount could reach the database before Ada's, and then he would not
    // be the second to change it.
    await expect.poll(stored).toBe(Number(first));
    // Moving the focus elsewhere is what makes Bob leave the amount field, and only then can the
    // question appear.
    await bob.page.focus('[aria-label="Log a note, call or task"]');
    await bob.page.waitForSelector(`::-p-text(It now says “${first}”)`);
    await press(bob, answer);
    const shown = () => bob.page.$eval(amount, (field) => (field as unknown as HTMLInputElement).value);
    // The field is checked as well as the database, because after "Keep theirs" the stored amount
    // is right from the start and only the field shows that Bob's 500 has given way.
    await expect.poll(shown).toBe(left);
    await expect.poll(stored).toBe(Number(left));
    await comeBack(ada.page);
    // The first dollar sign is plain text and the second opens the placeholder, so "300" is looked
    // for as "$300".
    await ada.page.waitForSelector(`.suite-drawer ::-p-text($${left})`);
  }
});

it("a form that had arrived when its answer was lost to a reload arrives once", async () => {
  const { ada } = people;
  const requests = () => db().all<{ title: string }>("SELECT title FROM finance_requests");
  const showForm = async () => {
    await open(ada, "Manage");
    await show(ada, "Finance");
    await ada.page.waitForSelector('aria/What for[role="textbox"]');
  };
  await showForm();
  const send = () => pressElement(ada.page, '.spend-form [type="submit"]');
  await fillIn(ada.page, 'aria/What for[role="textbox"]', "Chairs");
  await fillIn(ada.page, 'aria/Amount[role="spinbutton"]', "90");
  // The line is slowed only once the form is filled in, which leaves time to reload between the
  // moment the request is stored and the moment its answer arrives.
  line.delayMs = 1500;
  await send();
  // Polling every 20 ms notices the row soon after it is written. A slow poll could use up the
  // delay, and the answer would arrive before the reload.
  await expect.poll(requests, { interval: 20 }).toHaveLength(1);
  await ada.page.reload();
  line.delayMs = 100;

  await showForm();
  // Nothing is typed before this second sending: the form has to bring back "Chairs" and 90 by
  // itself, and the request has to be known as the one already stored.
  await send();
  const isEmpty = () =>
    ada.page.$eval('[aria-label="What for"]', (field) => !(field as HTMLInputElement).value);
  // The emptied field is the sign that the sending is over. Counting the rows earlier could pass
  // before a second one had time to appear.
  await expect.poll(isEmpty).toBe(true);
  expect(requests()).toEqual([{ title: "Chairs" }]);
  // The same words, entered once more, are a second request.
  await fillIn(ada.page, 'aria/What for[role="textbox"]', "Chairs");
  await fillIn(ada.page, 'aria/Amount[role="spinbutton"]', "90");
  await send();
  await expect.poll(requests).toHaveLength(2);
});

it("messages that are typed quickly are one each, in their order", async () => {
  const { page } = people.ada;
  await open(people.ada, "Spaces");
  await press(people.ada, "New channel");
  await fillIn(page, 'aria/Name[role="textbox"]', "general");
  await press(people.ada, "Create");
  await page.locator('aria/Message #general[role="textbox"]').click();
  const texts = ["One", "Two", "Three", "Four"];
  // There is no delay between the keys here, so a message can be entered while the one before it
  // is still being sent.
  for (const text of texts) await page.keyboard.type(`${text}\n`);
  await expect
    .poll(() => db().all<{ body: string }>("SELECT body FROM spaces_messages ORDER BY id"))
    .toEqual(texts.map((body) => ({ body })));
});

it("what a new thing needs stays in its form until that has arrived", async () => {
  const { ada } = people;
  // The fields are named by their position: 0 is the name, 1 the steps, parted by semicolons, and
  // 2 the hours.
  const field = (index: number) => `.asked-texts [name="${index}"]`;
  const ask = async () => {
    await open(ada, "Manage");
    await show(ada, "Operations");
    await press(ada, "Show processes");
    await press(ada, "Process");
    await ada.page.waitForSelector(field(0));
  };
  await ask();
  await fillIn(ada.page, field(0), "Month-end close");
  await fillIn(ada.page, field(1), "Count; Report");
  // 20000 hours are refused, which leaves a filled form that was never stored. It is then closed
  // with Escape and the page reloaded.
  await fillIn(ada.page, field(2), "20000");
  await press(ada, "OK");
  await ada.page.waitForSelector(".modal ::-p-text(These are too many hours.)");
  await ada.page.keyboard.press("Escape");
  await ada.page.reload();

  await ask();
  // Only the hours are typed again. The name and the steps in the row checked below can therefore
  // only come from what the form kept.
  await fillIn(ada.page, field(2), "48");
  await press(ada, "OK");
  await ada.page.waitForSelector(".asked-texts", { hidden: true });
  expect(db().all("SELECT name, steps, sla_hours FROM ops_processes")).toEqual([
    { name: "Month-end close", steps: '["Count","Report"]', sla_hours: 48 },
  ]);
  await press(ada, "Process");
  const shown = await ada.page.waitForSelector(field(0));
  // Once the process has arrived, its kept text must be gone, or the next process would start with
  // the old name.
  expect(await shown?.evaluate((input) => (input as unknown as HTMLInputElement).value)).toBe("");
  await press(ada, "Cancel");
});

it("a pasted text that is too long for its field isn't cut off without a word", async () => {
  const { page } = people.ada;
  await open(people.ada, "Spaces");
  await press(people.ada, "New channel");
  const name = 'aria/Name[role="textbox"]';
  await fillIn(page, name, "x".repeat(50));
  await page.keyboard.press("a", { commands: ["SelectAll"] });
  await page.keyboard.press("c", { commands: ["Copy"] });
  // End drops the selection and puts the caret behind the text. Otherwise the paste would replace
  // the 50 characters with the same 50; this way it makes 100, which is 20 more than the 80
  // allowed.
  await page.keyboard.press("End");
  await page.keyboard.press("v", { commands: ["Paste"] });
  await page.waitForSelector(".toast ::-p-text(takes 80 characters: the last 20)");
  await press(people.ada, "Cancel");
});

it("an article that is being written outlasts another page, a colleague's save and a reload", async () => {
  const { ada } = people;
  await open(ada, "Manage");
  const project = createProject(db(), account(), "WEB", "Website").id;
  createArticle(db(), project, { title: "Printers", body: "Turn it off." });
  const [article] = listArticles(db(), project);
  if (!article) throw new Error("No article.");
  await show(ada, "IT");
  await press(ada, "Knowledge base");
  await press(ada, "Edit");
  const text = 'aria/Article text[role="textbox"]';
  await ada.page.locator(text).click();
  await ada.page.keyboard.type(" And on again.");
  await show(ada, "Sales");
  // The change goes straight to the database while Ada's draft is open on another page. It alters
  // only the title and she alters only the text, so both can be kept.
  changeArticle(db(), account(), article.id, { title: "All printers", body: "Turn it off." });
  await ada.page.reload();

  await open(ada, "Manage");
  await show(ada, "IT");
  await press(ada, "Knowledge base");
  await press(ada, "Edit");
  const written = await ada.page.waitForSelector(text);
  // Where the click put the caret decides where the words land, so the test looks for them
  // anywhere in the text and later compares the stored body with exactly this value.
  const typed = await written?.evaluate((field) => (field as unknown as HTMLTextAreaElement).value);
  expect(typed).toContain("And on again.");
  await press(ada, "Save draft");
  await expect
    .poll(() => listArticles(db(), project))
    .toMatchObject([{ title: "All printers", body: typed }]);
});

it("an alert rule outlasts a reload half typed, and takes what two people change at once", async () => {
  const { ada, bob } = people;
  setRoles(db(), accounts()[1]?.id ?? "", ["manager"]);
  const name = 'aria/Name[role="textbox"]';
  const showAlerts = async (window: Tarnwick) => {
    await open(window, "Manage");
    await show(window, "Observability");
    await press(window, "Alerts");
    await window.page.waitForSelector(name);
  };
  await showAlerts(ada);
  await fillIn(ada.page, name, "Checkout");
  await ada.page.reload();
  await showAlerts(ada);
  // The name isn't typed again after the reload, so the alert can only be called "Checkout" if the
  // half-typed rule was kept.
  await press(ada, "Create alert");
  await ada.page.waitForSelector(".suite-row ::-p-text(Checkout)");

  await showAlerts(bob);
  // Both open the rule before either saves, so each starts from the same stored state.
  for (const window of [ada, bob]) {
    await pressElement(window.page, ".suite-row ::-p-text(Edit)");
    await window.page.waitForSelector('aria/Save[role="button"]');
  }
  await fillIn(ada.page, name, "Checkout errors");
  await fillIn(bob.page, 'aria/Minutes[role="spinbutton"]', "9");
  // Bob saves 9 minutes first, then Ada saves from a form that was opened before that. Her save
  // must bring the new name without putting the old minutes back.
  for (const window of [bob, ada]) {
    await press(window, "Save");
    await window.page.waitForSelector('aria/Create alert[role="button"]');
  }
  const rules = db().all<{ rule: string }>("SELECT rule FROM obs_alerts");
  expect(rules.map(({ rule }) => JSON.parse(rule))).toMatchObject([
    { name: "Checkout errors", window_minutes: 9 },
  ]);
});

it("steps that both add to one workflow are all there", async () => {
  const { ada, bob } = people;
  const definition = { trigger: { kind: "manual" as const }, steps: [] };
  const { id } = createWorkflow(people.cloud.services, account(), { name: "Launch", definition });
  setRoles(db(), accounts()[1]?.id ?? "", ["manager"]);
  for (const window of [ada, bob]) {
    await open(window, "Run");
    await press(window, "Workflows");
    await press(window, "Edit Launch");
    await press(window, "Person approves");
  }
  // Both drafts began with no steps and each added one approval. The second save must add its step
  // under an id of its own instead of replacing the first.
  for (const window of [ada, bob]) {
    await press(window, "Save draft");
    await window.page.waitForSelector('aria/Edit Launch[role="button"]');
  }
  const { definition: stored } = db().get<{ definition: string }>(
    "SELECT definition FROM run_workflows WHERE id = ?",
    id,
  ) ?? { definition: "" };
  // The ids are sorted because either person's step may come first; only their presence and their
  // difference count.
  expect(
    JSON.parse(stored)
      .steps.map((step: { id: string }) => step.id)
      .sort(),
  ).toEqual(["approval_1", "approval_2"]);
});

it("a flow that isn't saved yet outlasts a reload", async () => {
  const { page } = people.ada;
  const name = 'aria/Flow name[role="textbox"]';
  const showFlows = async () => {
    await open(people.ada, "Design");
    await pressNamed(page, "Flows", "tab");
    await page.waitForSelector(name);
  };
  await showFlows();
  await fillIn(page, name, "Posters");
  await press(people.ada, "Prompt");
  // The flow is never saved before this reload, so the name can't come from a stored flow.
  await page.reload();
  await showFlows();
  const shown = await page.$eval('[aria-label="Flow name"]', (field) => (field as HTMLInputElement).value);
  expect(shown).toBe("Posters");
});

it("a field that is left by a key for another page keeps what was typed", async () => {
  const { ada } = people;
  const id = createDeal(db(), account(), "Left by a key");
  // The keys are held down together and let go in reverse order. The page is left without Enter or
  // a click elsewhere, either of which would end the typing in the field by itself.
  const leaveByKey = async () => {
    for (const key of ["Control", "Alt"] as const) await ada.page.keyboard.down(key);
    await ada.page.keyboard.press("7");
    for (const key of ["Alt", "Control"] as const) await ada.page.keyboard.up(key);
  };
  await open(ada, "Manage");
  await show(ada, "Sales");
  await pressElement(ada.page, ".board-card ::-p-text(Left by a key)");
  await fillIn(ada.page, 'aria/Amount[role="spinbutton"]', "6000");
  await leaveByKey();
  await expect
    .poll(() => db().get("SELECT amount FROM sales_deals WHERE id = ?", id))
    .toEqual({ amount: 6000 });

  await open(ada, "Spaces");
  await show(ada, "Drive");
  await press(ada, "Doc");
  await ada.page.waitForSelector(".cm-content");
  await fillIn(ada.page, 'aria/Title[role="textbox"]', "Offer");
  await leaveByKey();
  // This is the same check for a document's title. It expects a single document, so no earlier
  // test in this file may leave one behind.
  await expect.poll(() => db().all("SELECT title FROM documents")).toEqual([{ title: "Offer" }]);
});
