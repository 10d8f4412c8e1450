// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { render, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { handOffTo, hire, taskWith } from "../../../tarnwick-control-plane/testing/team.ts";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../../../tarnwick-control-plane/testing/testControlPlane.ts";
import { buildSettings } from "../../lib/buildSettings.ts";
import { accountFromLogin } from "../../services/account.ts";
import { RunPage } from "./RunPage.tsx";

// jsdom doesn't have this method, and the page would throw where it scrolls.
Element.prototype.scrollIntoView = () => {};

/**
 * One control plane serves all the tests. Each test signs up under its own name through open,
 * which puts the new account in ada, so the exact counts of workflows below see one account's
 * data.
 */
let cloud: TestControlPlane;
let ada: TestAccount;
// The address is known only once the server has started, so the setting must be filled in before a
// page is rendered.
beforeAll(async () => {
  cloud = await startTestControlPlane();
  buildSettings.controlPlaneBase = cloud.url;
});
afterAll(() => cloud.close());

/**
 * Signs up and logs the page in, but returns the rendering as a function, so a test can first
 * create members or workflows for the page to find. Each rendering has a new QueryClient, so no
 * cached answers come over from an earlier test.
 */
async function open(name: string) {
  ada = await cloud.signUp(name);
  accountFromLogin({ access_token: ada.apiToken }, { email: ada.account.email });
  const show = () =>
    render(
      <QueryClientProvider client={new QueryClient()}>
        <RunPage />
      </QueryClientProvider>,
    );
  return show;
}
const button = (name: string | RegExp) => screen.findByRole("button", { name });
const press = async (name: string | RegExp) => userEvent.click(await button(name));
/**
 * userEvent.type reads { and [ as the start of a key name, and a doubled one as the character
 * itself: "[1]" is passed as "[[1]" and arrives as "[1]". Closing brackets need no doubling.
 */
const write = async (field: string | RegExp, text: string) => {
  const box = await screen.findByRole("textbox", { name: field });
  await userEvent.clear(box);
  await userEvent.type(box, text.replace(/[{[]/g, "$&$&"));
};

test("hires from the catalog, talks, hands off a task, and sends it back once", async () => {
  const show = await open("Ada");
  show();
  await press("Hire");
  await userEvent.type(await screen.findByRole("searchbox"), "newsletter");
  await press("Hire Newsletter editor");
  await write("Name", "Nora");
  await write(/Monthly budget/, "ten");
  await userEvent.click(screen.getByRole("checkbox"));
  // What was entered outlasts a look at something else.
  await press("Cancel");
  await press("Hire Newsletter editor");
  // The search is kept to this form because a button named Hire was also what led here.
  const form = screen.getByRole("textbox", { name: "Name" }).closest("form") as HTMLElement;
  await userEvent.click(within(form).getByRole("button", { name: "Hire" }));
  // "ten" is no number, so nobody is hired and the form stays open for the corrected budget.
  expect(screen.getByRole("alert").textContent).toBe("Budget must be a positive number.");
  await write(/Monthly budget/, "10");
  await userEvent.click(within(form).getByRole("button", { name: "Hire" }));

  await write("Message Nora", "Hello");
  await userEvent.keyboard("{Enter}");
  await waitFor(() => expect(document.querySelector(".is-agent")?.textContent).toMatch(/before a model/));
  await press("Tasks");
  await write("Task title", "Autumn letter");
  await write("Instructions", "Write it.");
  await press("Hand off");
  // The name holds the title and then the state, so this waits until the work has come as far as
  // the review.
  const task = await button(/Autumn letter.*needs review/);
  await userEvent.click(task);
  // Work can't be sent back without saying why, so the button is disabled until there are notes.
  expect(((await button("Request changes")) as HTMLButtonElement).disabled).toBe(true);
  await write("Notes for the agent", "Shorter, please.");
  await press("Request changes");
  // The first round ended in "needs review" too; only the revision tells the second one from it.
  await button(/Autumn letter.*revision 1.*needs review/);
  expect(document.querySelector(".run-card-body")?.textContent).toMatch(/says the reviewer: Shorter, please/);
});

test("shows the settings that are in force, also after an earlier version was restored", async () => {
  const show = await open("Bea");
  const [lead, mia] = [await hire(ada, "Lead"), await hire(ada, "Mia")];
  // Done before show, so the page has Lead as the manager from its first load, and the member
  // already has a second version.
  await ada.json(`/v1/run/agents/${mia.id}`, { reports_to: lead.id }, "PATCH");
  show();
  await press(/^Mia/);
  await press("Tasks");
  await userEvent.click(await screen.findByRole("checkbox"));
  // Looks the checkbox up each time, as going to the chat and back can replace the element.
  const isReviewed = () => (screen.getByRole("checkbox") as HTMLInputElement).checked;
  await waitFor(() => expect(isReviewed()).toBe(true));
  await press("Chat");
  await press("Tasks");
  // No waiting here: the tick must be right at once when the view is opened again, from the team
  // that was loaded after the change.
  expect(isReviewed()).toBe(true);
  await press("History");
  await press("Restore v1");
  await waitFor(() => expect(isReviewed()).toBe(false));
  // Version 1 is older than the manager, so restoring it takes away Lead as well as the tick.
  await button("Reports to: Nobody (top of the team)");
  // Hiring made v1, the manager v2 and the tick v3. A restore is a change like the others and adds
  // v4.
  await screen.findByText("v4");
});

test("a workflow that can't be published yet is one draft, and an approval is given once", async () => {
  const show = await open("Cleo");
  const { id } = await hire(ada, "Mia");
  await taskWith(ada, (await handOffTo(ada, id, "First")).id, "done");
  show();
  await press("Workflows");
  await press("New workflow");
  await write("Name", "Greeting");
  await press("Person approves");
  await press("Wait");
  // Leaves the editor with nothing saved, so the name found after coming back can only be from the
  // draft.
  await press("My team");
  await press("Workflows");
  expect(((await screen.findByRole("textbox", { name: "Name" })) as HTMLInputElement).value).toBe("Greeting");
  // An empty number of minutes is what keeps the workflow from being published.
  await userEvent.clear(await screen.findByRole("spinbutton", { name: "Minutes" }));
  await press("Publish");
  expect((await screen.findByRole("alert")).textContent).toMatch(/must wait between 1 and 10080 minutes/);
  // The second button belongs to the wait. With that step gone the approval is left, and the
  // workflow can be published.
  await userEvent.click(screen.getAllByRole("button", { name: "Remove step" })[1] as HTMLElement);
  await press("Publish");
  await press(/^Greeting/);
  // This is valid JSON but not an object, so the refusal is about the kind of value and not the
  // syntax.
  await write("Input", "[1]");
  await press("Run now");
  expect((await screen.findByRole("alert")).textContent).toMatch(/must be a JSON object/);
  await write("Input", '{"company": "Acme"}');
  await press("Run now");
  const approve = await button("Approve");
  // The second click must not give the approval again; an error from it would show in the check
  // for alerts below.
  await userEvent.dblClick(approve);
  await button(/succeeded/);
  expect(screen.queryByRole("alert")).toBeNull();
  // The refused publish and the one that worked must have written to the same workflow, so there
  // is one and not two.
  const { workflows } = await ada.json<{ workflows: object[] }>("/v1/run/workflows");
  expect(workflows).toHaveLength(1);
});

test("keys go on in the workflow that they opened, and in the list after it", async () => {
  const show = await open("Gwen");
  await ada.json("/v1/run/workflows", {
    name: "Greeting",
    definition: { trigger: { kind: "manual" }, steps: [] },
  });
  show();
  await press("Workflows");
  // Focus has to be on the labelled part itself, not on something inside it.
  const isIn = (part: string) =>
    waitFor(() => expect(document.activeElement?.getAttribute("aria-label")).toBe(part));
  // The first name opens the workflow's own page, the second its editor; both must give the focus
  // back to the list.
  for (const [name, page] of [
    [/^Greeting/, "Greeting"],
    ["Edit Greeting", "Edit workflow"],
  ] as const) {
    // Focus and Enter in place of a click, because a click would move the focus by itself.
    (await button(name)).focus();
    await userEvent.keyboard("{Enter}");
    await isIn(page);
    // The button pressed above to reach the list is named Workflows too, so the last match is
    // taken as the one that leads back.
    const [back] = screen.getAllByRole("button", { name: /^(Cancel|Workflows)$/ }).slice(-1);
    back?.focus();
    await userEvent.keyboard("{Enter}");
    await isIn("Workflows");
  }
});

test("what is written in a workflow that somebody archives meanwhile becomes a new one", async () => {
  const show = await open("Dora");
  const definition = { trigger: { kind: "manual" }, steps: [] };
  const { id } = await ada.json("/v1/run/workflows", { name: "Launch", definition });
  show();
  await press("Workflows");
  await press("Edit Launch");
  await press("Wait");
  // Goes straight to the control plane, so the open editor knows nothing of it until it saves.
  await ada.json(`/v1/run/workflows/${id}`, { status: "archived" }, "PATCH");
  await press("Save draft");
  // The first save only tells what happened and keeps the text; the second one makes the new
  // workflow.
  expect((await screen.findByRole("alert")).textContent).toMatch(/archived meanwhile/);
  await press("Save draft");
  await button("Edit Launch");
  const { workflows } = await ada.json<{ workflows: object[] }>("/v1/run/workflows");
  // An array must match in length too, so the archived Launch isn't listed beside the new one, and
  // the new one has the step added in the editor.
  expect(workflows).toMatchObject([{ name: "Launch", definition: { steps: [{ type: "wait" }] } }]);
});

test("nobody publishes what a colleague has added unseen", async () => {
  const show = await open("Eli");
  const wait = (id: string) => ({ id, type: "wait", minutes: 5 });
  const definition = { trigger: { kind: "manual" }, steps: [wait("wait_1")] };
  const { id } = await ada.json("/v1/run/workflows", { name: "Launch", definition });
  show();
  await press("Workflows");
  await press("Edit Launch");
  await write("Name", "Launch day");
  // The editor has read wait_1 only; half_done is added behind it while the name is being changed.
  const steps = [wait("wait_1"), wait("half_done")];
  await ada.json(`/v1/run/workflows/${id}`, { definition: { ...definition, steps } }, "PATCH");
  // The first press publishes nothing. It brings the colleague's step into view, and the second
  // press publishes with it.
  await press("Publish");
  expect((await screen.findByRole("alert")).textContent).toMatch(/Look at it, then publish/);
  await screen.findByText("id: half_done");
  await press("Publish");
  await button("Edit Launch day");
  const { workflows } = await ada.json<{ workflows: object[] }>("/v1/run/workflows");
  // Version 1 shows that only one of the two presses published. Both steps are in it, and the name
  // typed here was kept as well.
  expect(workflows).toMatchObject([{ published_version: 1, definition: { steps } }]);
});

test("a workflow whose start wasn't heard of is started once, and again when that is wanted", async () => {
  const show = await open("Fay");
  const steps = [{ id: "check", type: "approval", message: "Check it.", timeout_hours: 24 }];
  const definition = { trigger: { kind: "manual" }, steps };
  const { id } = await ada.json("/v1/run/workflows", { name: "Launch", definition });
  // Taken before fetch is replaced, since the replacement would otherwise call itself.
  const ask = globalThis.fetch;
  let lost: string[] = [];
  // The request does reach the control plane, and only its reply is swapped for an error. So a
  // start really happens though the page hears of a failure. A call without a method counts as
  // GET.
  const line = vi.spyOn(globalThis, "fetch").mockImplementation(async (url, init) => {
    const reply = await ask(url, init);
    return lost.includes(init?.method ?? "GET") ? new Response("The line is down.", { status: 500 }) : reply;
  });
  const countRuns = async () =>
    (await ada.json<{ runs: object[] }>(`/v1/run/workflow-runs?workflow_id=${id}`)).runs.length;
  try {
    show();
    await press("Workflows");
    await press("Edit Launch");
    await press("Publish");
    // The list hasn't heard of it yet.
    await press(/^Launch/);
    const start = (await button("Run now")) as HTMLButtonElement;
    // Waits until the button works again before the line is mended, so the attempt ends while its
    // replies are still being lost.
    const startUnheard = async (...methods: string[]) => {
      lost = methods;
      await press("Run now");
      await screen.findByRole("alert");
      await waitFor(() => expect(start.disabled).toBe(false));
      lost = [];
    };
    // With GET lost too, the page can't learn from the list that the run began. The next press
    // must therefore count as the same start, which leaves one run.
    await startUnheard("GET", "POST");
    await press("Run now");
    await button("Approve");
    expect(await countRuns()).toBe(1);
    // This time the list shows that it was started.
    await startUnheard("POST");
    await press("Run now");
    // One run from before, one whose reply was lost, and one from the last press, which is a new
    // start because the list already showed the second.
    await expect.poll(countRuns).toBe(3);
  } finally {
    // Runs after a failed expectation too, so fetch doesn't stay replaced.
    line.mockRestore();
  }
});
