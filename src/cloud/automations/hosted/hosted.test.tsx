// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { cleanup, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import {
  startTestControlPlane,
  type TestControlPlane,
} from "../../../../tarnwick-control-plane/testing/testControlPlane.ts";
import { buildSettings } from "../../../lib/buildSettings.ts";
import { accountFromLogin } from "../../../services/account.ts";
import { filtersOf } from "./CloudAutomationForm.tsx";
import { CloudAutomationsSection } from "./CloudAutomationsSection.tsx";

let cloud: TestControlPlane;
// One control plane serves the whole file. Its address is known only once it has started, so the
// base URL has to be set here, before anything renders.
beforeAll(async () => {
  Element.prototype.scrollIntoView = () => {};
  cloud = await startTestControlPlane();
  buildSettings.controlPlaneBase = cloud.url;
});
afterAll(() => cloud.close());

/**
 * Each call makes a new QueryClient, so no cached answer passes from one rendering to the next.
 */
const show = () =>
  render(
    <QueryClientProvider client={new QueryClient()}>
      <CloudAutomationsSection />
    </QueryClientProvider>,
  );
/**
 * Waits for the button, since many of them appear only after the server has answered. The write
 * helper doesn't wait: its text box must be there already.
 */
const press = async (name: string | RegExp) => userEvent.click(await screen.findByRole("button", { name }));
const write = async (name: string, text: string) =>
  userEvent.type(screen.getByRole("textbox", { name }), text);

test("made from a template, paused and deleted; a refusal keeps what was typed", async () => {
  const { container } = show();
  // Without an account the section renders nothing at all.
  expect(container.textContent).toBe("");
  cleanup();
  const ada = await cloud.signUp("Ada");
  accountFromLogin({ access_token: ada.apiToken }, { email: ada.account.email });
  show();
  await press("New cloud automation");
  await press("Create");
  expect(screen.getByRole("alert").textContent).toBe("An automation needs a name and something to do.");
  await press("Weekly vulnerability scan");
  await press("Create");
  expect((await screen.findByText(/^Error: Name the repository/)).textContent).toContain(
    "default environment",
  );
  await write("Repository URL (optional)", "http://127.0.0.1:9/a/b");
  // Another page was looked at meanwhile.
  cleanup();
  // Nothing is typed again after this second mount, so the name, prompt and repository that Create
  // sends must have outlived the first one.
  show();
  // The spy still lets requests through to the real fetch; it only records those made from here
  // on.
  const sent = vi.spyOn(globalThis, "fetch");
  await press("New cloud automation");
  await press("Create");
  await screen.findByText(/^schedule · 0 6 \* \* 1 · next .* · 0 runs$/);
  // The body is matched as JSON text. It proves that the template's filter reaches the request.
  const asked = expect.objectContaining({ body: expect.stringContaining('"agent_mode":"ask"') });
  expect(sent).toHaveBeenCalledWith(expect.anything(), asked);
  await press("Pause: Weekly vulnerability scan");
  await press("Resume: Weekly vulnerability scan");
  await press("Delete from the cloud: Weekly vulnerability scan");
  await screen.findByText("No cloud automations yet.");
});

const EMPTY = { name: "", prompt: "", repository: "", contains: "", branch: "", channel: "", cron: "" };
test.each([
  ["slack_reaction", { emoji: ":robot_face:" }, { emoji: "robot_face" }],
  ["slack_reaction", { emoji: "eyes", branch: "main" }, { emoji: "eyes" }],
  ["github_ci_failure", { branch: " main " }, { branch: "main" }],
  ["schedule", { channel: "C1", emoji: "eyes" }, { deliver: { slack_channel: "C1" } }],
])("%s with %j is asked for with %j", (trigger, fields, filters) => {
  // The fields of the case come last and override the blank ones. Filters passed as the second
  // argument are kept, while fields that don't suit the trigger are dropped: a branch given with
  // slack_reaction vanishes, and a channel given with schedule turns into deliver.slack_channel.
  const asked = filtersOf({ ...EMPTY, emoji: "", trigger, ...fields }, { agent_mode: "ask" });
  expect(asked).toEqual({ agent_mode: "ask", ...filters });
});
