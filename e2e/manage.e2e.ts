/** Dashboards and the business suites in the real application. */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import type { ElementHandle } from "puppeteer-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { answerPrompt, fillIn, pressElement, pressNamed, signIn } from "./userSteps.ts";

/**
 * The tests below share this one application and page and run in order, so a test starts from the
 * view and the records that the one before it left.
 */
let app: Tarnwick;
beforeAll(async () => {
  app = await startTarnwick();
  await signIn(app);
  await pressElement(app.page, ".aw-nav ::-p-text(Manage)");
});
// If the start fails, `app` is still undefined, and the optional call keeps a second error from
// covering the first.
afterAll(() => app?.stop());

const press = (name: string) => pressNamed(app.page, name);
/** Presses a button that asks for texts. */
async function answer(button: string, ...texts: string[]): Promise<void> {
  // The press is awaited last, so that the prompt can be answered while the press is still
  // pending. Awaiting it at the end still brings its failure to the test.
  const asked = press(button);
  await answerPrompt(app, ...texts);
  await asked;
}
/**
 * Waits for the new entry before it returns, so two calls in a row cannot overlap in the same
 * field. The text also goes into a selector as it stands.
 */
const add = async (field: string, text: string) => {
  await fillIn(app.page, `aria/${field}[role="textbox"]`, text);
  await app.page.keyboard.press("Enter");
  // Marked, as it may stand at the end of a long column.
  await app.page.waitForSelector(`[data-marked] ::-p-text(${text})`);
};
/**
 * `list` is the full name of the closed list including its present value, such as "Metric: AI
 * answers". A caller therefore has to know what is selected before the change.
 */
const choose = async (list: string, option: string) => {
  await press(list);
  await pressElement(app.page, `.popup ::-p-text(${option})`);
};

it("builds a dashboard, also with two quick presses, and takes a change back", async () => {
  const { page } = app;
  await press("Create the workspace overview");
  await page.waitForSelector(".dash-card .dash-number");
  await press("New dashboard");
  await choose("Metric: AI answers", "Files added");
  // Both clicks happen inside the page, the second in a later task, so the first has been
  // dispatched before the second comes and no round trip to the test slows them down.
  await page.$eval('.dash-head ~ .suite-panel [type="submit"]', (button) => {
    (button as HTMLElement).click();
    setTimeout(() => (button as HTMLElement).click());
  });
  // Two presses must give two cards with a number. A swallowed second press would leave the count
  // at 1 and let this wait time out.
  await page.waitForFunction(() => document.querySelectorAll(".dash-card .dash-number").length === 2);
  await press("Done");
  await press("History");
  // The first version is the dashboard before its widgets were added, so restoring it brings back
  // the hint for an empty one.
  await press("Restore v1");
  await page.waitForSelector("::-p-text(No widgets yet. Choose Edit to add one.)");

  await fillIn(page, 'aria/Describe a dashboard[role="textbox"]', "AI answers by model");
  await press("Build");
  await press("Create dashboard");
  await page.waitForSelector('.side-entry[aria-current="page"] ::-p-text(AI answers by model)');
});

it("runs a sprint", async () => {
  const { page } = app;
  await pressElement(page, ".side-entry ::-p-text(IT)");
  await page.waitForSelector("::-p-text(No projects yet)");
  // The two texts fill the two fields of one prompt, in this order.
  await answer("New project", "Help desk 2", "HELP");
  await add("New issue title", "Order a screen");
  await add("New issue title", "Renew the certificate");
  await answer("New sprint", "Sprint 1", "Less noise");

  await pressElement(page, ".board-card ::-p-text(Order a screen)");
  await choose("Sprint: Backlog", "Sprint 1");
  await press("Start Sprint 1");
  // Of the two issues, just "Order a screen" was moved into the sprint. "Renew the certificate"
  // stays in the backlog, so the total is 1 and not 2.
  await page.waitForSelector("::-p-text(0/1 done)");
  await choose("Status: To do", "Done");
  // The issue must stand in the column labelled "Done", not merely carry that status in its open
  // drawer.
  await page.waitForSelector('[aria-label="Done"] ::-p-text(Order a screen)');
  await fillIn(page, 'aria/Add a comment[role="textbox"]', "It has arrived.");
  await press("Send");
  await page.waitForSelector(".suite-entry ::-p-text(It has arrived.)");
  await press("Close");
  await press("Complete sprint");
  await page.waitForSelector("::-p-text(No sprint running)");
  // Undo has to bring back the running sprint together with its progress, hence 1/1 and not 0/1.
  // It is then completed again, so the test ends with no sprint running.
  await press("Undo");
  await page.waitForSelector("::-p-text(1/1 done)");
  await press("Complete sprint");
  await page.waitForSelector("::-p-text(No sprint running)");
});

it("follows a deal until it is lost", async () => {
  const { page } = app;
  await pressElement(page, ".side-entry ::-p-text(Sales)");
  await add("New deal", "Website for the zoo");
  await pressElement(page, ".board-card");
  await fillIn(page, 'aria/Amount[role="spinbutton"]', "1200");
  await page.keyboard.press("Enter");
  // The weighted sum counts the deal at a tenth while it is in the stage Lead: 1,200 × 0.1 = 120.
  await page.waitForSelector("::-p-text(Open $1,200 · weighted $120)");
  await press("Stage: Lead");
  // Choosing "Lost" asks for a reason, so this press too is awaited after the prompt has been
  // answered.
  const lost = pressElement(page, ".popup ::-p-text(Lost)");
  await answerPrompt(app, "Too expensive");
  await lost;
  await page.waitForSelector(".suite-drawer ::-p-text(Lost: Too expensive)");
  // A lost deal no longer counts towards the open sum, which falls from $1,200 to nothing.
  await page.waitForSelector("::-p-text(Open $0)");
});

it("spends money once it is approved", async () => {
  const { page } = app;
  await pressElement(page, ".side-entry ::-p-text(Finance)");
  await press("Budgets");
  await page.waitForSelector("::-p-text(No budgets yet)");
  // The limit of 100 lies below the request of 120.50 that follows, so that the request goes over
  // it.
  await answer("Budget", "Travel", "100");
  await page.waitForSelector("th ::-p-text(Travel)");

  await press("My requests");
  await fillIn(page, 'aria/What for[role="textbox"]', "Train to Ghent");
  await fillIn(page, 'aria/Amount[role="spinbutton"]', "120.50");
  await choose("Budget: No budget", "Travel");
  // Choosing a budget took the focus to the list. The click brings it back to a field of the form,
  // so that Enter submits the request.
  await page.locator('aria/Amount[role="spinbutton"]').click();
  await page.keyboard.press("Enter");
  // Going over the limit gives a warning but does not stop the request: it can still be approved
  // and paid below.
  await page.waitForSelector("::-p-text(This takes the budget over its limit)");
  await press("To approve");
  // The same user asks and approves here, so no second account is needed.
  await press("Approve");
  await page.waitForSelector("::-p-text(Nothing is waiting for you.)");
  await press("All spend");
  await press("Mark paid");
  await page.waitForSelector("::-p-text(expense · $120.50 · paid · Travel)");
  await press("Budgets");
  // 120.50 of 100 is 120.5%, shown rounded as 121%. The inner brackets belong to the text that is
  // looked for.
  await page.waitForSelector(".is-over ::-p-text((121%))");
});

it("works off a process that repeats", async () => {
  const { page } = app;
  await pressElement(page, ".side-entry ::-p-text(Operations)");
  await press("Show processes");
  await press("Process");
  // Matched by the start of its label, so that the rest of the label does not matter.
  await pressElement(page, '.asked-texts [aria-label^="Repeat"]');
  // The interval is picked before the texts are given, while the prompt is still open.
  await pressElement(page, "::-p-text(Monthly)");
  // The second text becomes two steps, "Count" and "Report", without their numbers. The third is a
  // time in hours: 72 / 24 gives the "due in 3d" below.
  await answerPrompt(app, "Month-end close", "1. Count; 2. Report", "72");
  await page.waitForSelector("::-p-text(monthly)");
  await press("Start run");
  await page.waitForSelector("::-p-text(open · 0/2 steps · due in 3d)");
  await pressNamed(page, "Count", "checkbox");
  await page.waitForSelector("::-p-text(open · 1/2 steps · due in 3d)");
  // Ticking the last step ends the run by itself. It then counts as done and on time, and leaves
  // the list of open runs.
  await pressNamed(page, "Report", "checkbox");
  await page.waitForSelector("::-p-text(1 done in 30 days · 100% on time)");
  await page.waitForSelector("::-p-text(No open runs.)");
  await press("Processes");
  await press("Stop repeating");
  // The button that opens the question and the one that confirms it have the same name, so the
  // second is looked for inside the dialog.
  await pressElement(page, ".modal button ::-p-text(Stop repeating)");
  await page.waitForSelector("::-p-text(monthly)", { hidden: true });

  await press("Start run");
  await press("Cancel run");
  await press("Keep");
  // The dialog must be gone before the next press, as its own "Cancel run" button could otherwise
  // be found instead of the one on the page.
  await page.waitForSelector(".modal", { hidden: true });
  await press("Cancel run");
  await pressElement(page, ".modal button ::-p-text(Cancel run)");
  await page.waitForSelector("::-p-text(No open runs.)");
});

it("fills a type from a file, finds its records and changes one with an approval", async () => {
  const { page, home } = app;
  // Puts a text into a field by its label, which must match the name of the text box.
  const type = (field: string, text: string) => fillIn(page, `aria/${field}[role="textbox"]`, text);
  await pressElement(page, ".side-entry ::-p-text(Data)");
  await press("Setup");
  await type("Name of the new type", "Customer");
  await press("Create type");
  await page.waitForSelector("::-p-text(Customer · id:string)");
  await type("Name of the new source", "Export");
  await press("Add source");
  await page.waitForSelector("::-p-text(never synced)");
  const file = path.join(home, "customers.csv");
  // The first record has the separator inside a quoted name, which must not split it. The last has
  // "ten" where the others have a number, so it is to be skipped.
  await writeFile(file, 'ID;Name;Status;Amount\n1;"Acme; Ltd";Gold;10\n2;Zoo;Silver;9\n3;Bad;Gold;ten\n');
  const input = await page.waitForSelector('input[accept*=".csv"]');
  await (input as ElementHandle<HTMLInputElement>).uploadFile(file);
  await page.waitForSelector("::-p-text(2 created, 0 updated, 1 skipped — Line 4)");
  await type("Name of the new action", "Change status");
  // The column is headed "Status" in the file, but the property made from it is addressed in lower
  // case.
  await type("Property", "status");
  await pressElement(page, "::-p-text(Needs approval)");
  await press("Create action");
  await page.waitForSelector("::-p-text(Action created.)");

  await press("Explore");
  await type("Ask your data", "gold customers");
  await press("Ask");
  // Two records in the file say Gold, but the third was skipped on import, so one is found. The
  // Silver one does not match.
  await page.waitForSelector("::-p-text(1 object)");
  // The name shows without its quotes and with its semicolon, which proves that the field was read
  // as one.
  await pressElement(page, ".data-table ::-p-text(Acme; Ltd)");
  await press("Change status");
  await type("New status", "Bronze");
  await press("Request Change status");
  // The action was created with "Needs approval", so the request waits here, counted in the
  // button's name, until it is approved.
  await press("Approvals (1)");
  await press("Approve");
  await page.waitForSelector("::-p-text(Nothing waiting for approval.)");
  await press("Explore");
  // The table is opened again, so this reads the changed record and not what the form held.
  await page.waitForSelector(".data-table ::-p-text(Bronze)");
});

it("asks for time off, and welcomes somebody new", async () => {
  const { page } = app;
  await pressElement(page, ".side-entry ::-p-text(People)");
  await page.waitForSelector(".suite-row ::-p-text(ada@example.org)");
  await press("Leave");
  await page.waitForSelector("::-p-text(25 of 25 days left)");
  // This date reads alike in every order of day and month.
  await page.type('aria/First day[role="Date"]', "12122029");
  // The last day was not filled in and follows the first. Half of that one day gives the 0.5 days
  // below.
  await choose("Whole or half day: Whole day", "Morning only");
  await press("Request");
  await page.waitForSelector("::-p-text(vacation · Dec 12, 2029 → Dec 12, 2029 (0.5 days))");
  await press("Approve");
  await page.waitForSelector(".suite-row small ::-p-text(approved)");
  await press("Cancel");
  // "Cancel" on the entry asks first, and this is the button that confirms.
  await press("Cancel time off");
  await page.waitForSelector(".suite-row small ::-p-text(cancelled)");

  await press("On/offboarding");
  await fillIn(page, 'aria/Name[role="textbox"]', "Grace");
  await press("Start");
  await page.waitForSelector("::-p-text(Onboarding: Grace)");
  // Starting the onboarding also files an issue with IT, without a further press.
  await page.waitForSelector("::-p-text(IT issue filed)");
});

it("shows what a system reports, and sees an incident through", async () => {
  const { page, controlPlaneUrl } = app;
  await pressElement(page, ".side-entry ::-p-text(Observability)");
  await press("Setup");
  await fillIn(page, 'aria/Key name, e.g. production collector[role="textbox"]', "Collector");
  await press("Create key");
  const readSnippet = () => page.$eval(".obs-snippet", (element) => element.textContent);
  // The snippet holds a placeholder at first. Reading it too early would send the reports with
  // "<key>" as their key.
  await expect.poll(readSnippet).not.toContain("<key>");
  const text = await readSnippet();
  // Without a match the fallback leaves `endpoint` undefined, so the assertion below fails with a
  // clear message instead of an error in the destructuring. The dot stops at the end of the line,
  // so just the address is taken.
  const [, endpoint] = /endpoint: (.+)/.exec(text) ?? [];
  const [, key] = /Bearer (.+)"/.exec(text) ?? [];
  expect(endpoint).toBe(`${controlPlaneUrl}/v1/obs/otlp`);
  const resource = { attributes: [{ key: "service.name", value: { stringValue: "shop" } }] };
  // The log record and both spans carry this id. It is what lets the log entry lead to its trace
  // further down.
  const traceId = "5b8efff798038103d269b633813fc60c";
  // Five seconds ago, in nanoseconds. That is about 1.7 × 10^18, beyond the 2^53 up to which a
  // plain number is exact, hence the BigInt.
  const start = BigInt(Date.now() - 5000) * 1_000_000n;
  // `startMs` is an offset from `start`, while the end is fixed at 200 ms. "charge card" starts at
  // 80 and so lasts 120 ms, within its parent. A span without a parent is of the server kind (2),
  // the other internal (1). Times are sent as strings, since `JSON.stringify` throws on a BigInt.
  const span = (spanId: string, parentSpanId: string, name: string, startMs: bigint, code: number) => ({
    traceId,
    spanId,
    parentSpanId,
    name,
    kind: parentSpanId ? 1 : 2,
    startTimeUnixNano: String(start + startMs * 1_000_000n),
    endTimeUnixNano: String(start + 200_000_000n),
    status: { code, message: code ? "Card refused" : "" },
  });
  const logRecord = {
    timeUnixNano: String(start),
    severityNumber: 17,
    body: { stringValue: "Payment failed" },
    traceId,
  };
  // The second span names the first as its parent and has the status code for an error, so the
  // waterfall has one row to mark.
  const spans = [
    span("eeb3b552a8d2c15a", "", "POST /checkout", 0n, 0),
    span("eee19b7ec3c1b175", "eeb3b552a8d2c15a", "charge card", 80n, 2),
  ];
  // The keys serve as the last part of the address in the loop below, so they must stay `logs` and
  // `traces`.
  const reports = {
    logs: { resourceLogs: [{ resource, scopeLogs: [{ logRecords: [logRecord] }] }] },
    traces: { resourceSpans: [{ resource, scopeSpans: [{ spans }] }] },
  };
  for (const [signal, report] of Object.entries(reports)) {
    const { status } = await fetch(`${endpoint}/v1/${signal}`, {
      method: "POST",
      headers: { authorization: `Bearer ${key}`, "content-type": "application/json" },
      body: JSON.stringify(report),
    });
    expect(status).toBe(200);
  }

  await press("Explore");
  await page.waitForSelector(".obs-log ::-p-text(Payment failed)");
  await press("trace");
  await page.waitForSelector(".obs-waterfall .is-error");
  await press("Services");
  // The service is not set up anywhere: its name comes from the `service.name` of the reports.
  await page.waitForSelector(".obs-list ::-p-text(shop)");

  await press("Incidents");
  await fillIn(page, 'aria/Declare an incident — what\'s wrong?[role="textbox"]', "Cards are refused");
  await press("Declare");
  await press("Acknowledge");
  await fillIn(page, 'aria/Add a note to the timeline[role="textbox"]', "The bank is down.");
  await press("Add");
  await page.waitForSelector("::-p-text(Ada Lovelace: The bank is down.)");
  await press("Resolve");
  // A resolved incident leaves the list, so the empty text shows that it was seen through.
  await page.waitForSelector("::-p-text(No incidents.)");

  // Last, as it opens an incident by itself with the next minute.
  await press("Alerts");
  await fillIn(page, 'aria/Name[role="textbox"]', "Checkout errors");
  await press("Create alert");
  await press("Test");
  // The one failed request reported above is what the test of the alert counts. Without the
  // reports there would be nothing to fire on.
  await page.waitForSelector("::-p-text(1 → would fire)");
});
