// @vitest-environment jsdom
import { render, screen } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { WindowNotices } from "../../../app/notices/WindowNotices.tsx";
import { loadOperatorSettings } from "../../../services/operatorSettings.ts";
import { OperatorSetup } from "./OperatorSetup.tsx";

// Walks the consent path in order: stored settings are cleaned, Cancel keeps the feature off,
// Allow turns it on, and the task field still waits for the system's own permission.
test("nothing happens on the computer before its user has allowed it", async () => {
  // Each value here is unusable as stored: "yes" reads back as false, "wild" as "ask_each", 500
  // steps as 100, and 60 blocked apps as the first 50.
  localStorage.setItem(
    "tarnwick.varo.operator",
    JSON.stringify({ enabled: "yes", autonomy: "wild", maxSteps: 500, blockedApps: Array(60).fill("Bank") }),
  );
  localStorage.setItem("tarnwick.account", JSON.stringify({ email: "a@b.c", accessToken: "secret" }));
  expect(loadOperatorSettings()).toEqual({
    enabled: false,
    autonomy: "ask_each",
    maxSteps: 100,
    blockedApps: Array(50).fill("Bank"),
  });
  const idle = { status: "idle", task: "", step: 0, maxSteps: 40, log: [] };
  // Accessibility is false in permissions and true in the answer to request, so the Task field can
  // be enabled only after "Allow control" is pressed.
  const operator = {
    permissions: async () => ({ platform: "darwin", screen: "granted", accessibility: false }),
    request: vi.fn(async () => ({ platform: "darwin", screen: "granted", accessibility: true })),
    state: async () => idle,
    onState: () => () => {},
    start: vi.fn(async () => {
      // The text has the prefix that Electron puts before an error from the main process. The
      // alert checked below must show just the last sentence.
      throw new Error(
        "Error invoking remote method 'operator:start': Error: VARO is already working on something.",
      );
    }),
  };
  Object.assign(globalThis, { tarnwick: { operator } });
  render(
    <>
      <OperatorSetup />
      <WindowNotices />
    </>,
  );
  // Finding the button waits for it, since the dialog and its buttons appear after a click.
  const press = async (name: string) => userEvent.click(await screen.findByRole("button", { name }));
  const enable = () => userEvent.click(screen.getByRole("checkbox", { name: "Let VARO use my computer" }));
  await enable();
  await press("Cancel");
  expect(loadOperatorSettings().enabled).toBe(false);
  await enable();
  await press("Allow");
  const task = await screen.findByRole<HTMLTextAreaElement>("textbox", { name: "Task" });
  expect(task.disabled).toBe(true);
  await press("Allow control");
  await vi.waitFor(() => expect(task.disabled).toBe(false));
  await userEvent.type(task, "Pay the invoice");
  await press("Do it");
  expect((await screen.findByRole("alert")).textContent).toBe("VARO is already working on something.");
  // The token comes from the accessToken in the stored account, not from the form.
  expect(operator.start).toHaveBeenCalledWith(
    expect.objectContaining({ task: "Pay the invoice", token: "secret", autonomy: "ask_each" }),
  );
});
