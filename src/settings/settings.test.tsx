// @vitest-environment jsdom
import { act, cleanup, render, screen, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { useState } from "react";
import { afterEach, expect, test, vi } from "vitest";
import { noteHookRun } from "../agents/hooks/hookLog.ts";
import { findModel, isModelVisible, loadCustomModels, visibleModelGroups } from "../services/models/index.ts";
import { DEFAULT_SETTINGS, loadSettings, saveSettings } from "../services/settings/appSettings.ts";
import { loadEditorSettings } from "../services/settings/editorSettings.ts";
import { LanguageModelsModal, SettingsWindow } from "./index.ts";

// Runs once, before the tests. Any request fails at once, so what is tested here has to work
// without a network.
vi.stubGlobal("fetch", () => Promise.reject(new Error("offline")));
// Stored settings outlast a test, so the defaults are written back. The window is unmounted first
// and doesn't react to that.
afterEach(() => {
  cleanup();
  saveSettings(DEFAULT_SETTINGS);
});

const nothing = () => {};

/**
 * Keeps the page in state as a real parent would. With a fixed `page`, the buttons that lead to
 * other pages would do nothing.
 */
function Settings({ onClose = nothing }: { onClose?: () => void }) {
  const [page, setPage] = useState("general");
  return (
    <SettingsWindow
      page={page}
      onShowPage={setPage}
      onManageModels={nothing}
      onBrowseMarketplace={nothing}
      onSignOut={nothing}
      onClose={onClose}
    />
  );
}

test("a search shows the rows that hold its words, on whatever page, and they work", async () => {
  const user = userEvent.setup();
  // The words are typed without a click into the search field, so this also relies on the field
  // having the focus when the window opens.
  render(<Settings />);
  // Page, section and row hold a word each.
  await user.keyboard("agents inline tint");
  // The whole list is compared, so one more switch that matched would fail the test. Label and
  // description run together because `textContent` puts no space between elements.
  expect(
    screen.getAllByRole("switch").map((found) => found.ariaLabel ?? found.parentElement?.textContent),
  ).toEqual(["Themed Diff BackgroundsTint added/removed lines in diffs."]);
  await user.clear(screen.getByLabelText("Search settings"));
  await user.keyboard("spend warning");
  const [found, ...others] = screen.getAllByRole("switch");
  expect(others).toEqual([]);
  // The warning is on by default, so one click has to store false.
  await user.click(found as HTMLElement);
  expect(loadSettings().agentSpendWarningEnabled).toBe(false);
  await user.clear(screen.getByLabelText("Search settings"));
  await user.keyboard("tab ignored{Tab}");
  await user.type(screen.getByLabelText("Ignored Files"), "*.env");
  expect(loadSettings().tabIgnoredFiles).toBe("*.env");
});

test("a page of what hooks did, and limits of worktrees that keep their range", async () => {
  const user = userEvent.setup();
  render(<Settings />);
  await user.click(screen.getByRole("button", { name: "Worktrees" }));
  const size = screen.getByRole("group", { name: "Max total size in GB" });
  // Twelve steps of 5 take off as much as 60, which is meant to run into the lower limit and stop
  // there.
  for (let press = 0; press < 12; press += 1)
    await user.click(within(size).getByRole("button", { name: "Decrease" }));
  expect(loadSettings().maxWorktreeSizeGb).toBe(1);
  await user.click(within(size).getByRole("button", { name: "Increase" }));
  // A step counts from the present value: 1 and 5 make 6. It doesn't jump to the next multiple of
  // 5.
  expect(loadSettings().maxWorktreeSizeGb).toBe(6);
  await user.click(screen.getByRole("button", { name: "Hooks" }));
  // The log changes outside any event of the page, so `act` lets React finish rendering before the
  // rows are read.
  for (let run = 0; run < 60; run += 1)
    act(() => noteHookRun({ event: `run ${run}`, what: "x", outcome: "exit 0", failed: false, output: "" }));
  // Sixty runs, 0 to 59, leave the latest fifty with the newest on top: index 0 is run 59 and
  // index 49 is run 10. The ten oldest are gone.
  expect(screen.getAllByText(/^run \d+$/).map((row) => row.textContent)).toEqual(
    Array.from({ length: 50 }, (_, index) => `run ${59 - index}`),
  );
});

test("Escape closes a list first, then the window", async () => {
  const user = userEvent.setup();
  const close = vi.fn();
  render(<Settings onClose={close} />);
  await user.click(screen.getByRole("button", { name: "Git, Commits & PRs" }));
  await user.click(screen.getByRole("button", { name: /^After An Agent Finishes/ }));
  await user.click(screen.getByRole("option", { name: "Commit" }));
  expect(loadSettings().autoCommit).toBe("commit");
  await user.click(screen.getByRole("button", { name: /^After An Agent Finishes/ }));
  // The list is open again at this point, so the first Escape belongs to it. The second finds no
  // open list and reaches the window.
  await user.keyboard("{Escape}");
  expect(close).not.toHaveBeenCalled();
  await user.keyboard("{Escape}");
  expect(close).toHaveBeenCalledOnce();
});

test("numbers stay within their bounds, amounts may be typed digit by digit, tags are single", async () => {
  const user = userEvent.setup();
  render(<Settings />);
  await user.click(screen.getByRole("button", { name: "Appearance" }));
  // The first “Increase” on the page is passed over; the second is the one that changes the
  // editor's font size.
  const [, larger] = screen.getAllByRole("button", { name: "Increase" });
  // More presses than needed, to show that the size stops at 28 and the button is then disabled.
  for (let press = 0; press < 20; press += 1) await user.click(larger as HTMLElement);
  expect([loadEditorSettings().fontSize, (larger as HTMLButtonElement).disabled]).toEqual([28, true]);

  await user.click(screen.getByRole("button", { name: "Agents" }));
  const amount = screen.getByLabelText<HTMLInputElement>("Warning Threshold in dollars");
  await user.clear(amount);
  // An empty field is a step on the way to a new amount and must not be stored, so the 30 from
  // before stays.
  expect(loadSettings().agentSpendWarningUsd).toBe(30);
  await user.type(amount, "12.5");
  expect(loadSettings().agentSpendWarningUsd).toBe(12.5);
  await user.clear(amount);
  // A negative amount isn't stored, and leaving the field with Tab puts the last good one, 12.5,
  // back into it.
  await user.type(amount, "-1{Tab}");
  expect([amount.value, loadSettings().agentSpendWarningUsd]).toEqual(["12.5", 12.5]);
});

test("a model of one's own is added, replaced, hidden and removed", async () => {
  const user = userEvent.setup();
  render(<LanguageModelsModal onClose={nothing} />);
  // Uses the id "mine" each time, so a second call replaces the model instead of adding one. The
  // check in the middle shows that an id without a label isn't enough to submit.
  const add = async (label: string, group: string) => {
    await user.click(screen.getByRole("button", { name: "Add Model" }));
    await user.type(screen.getByLabelText("ID"), "mine");
    expect(screen.getByRole<HTMLButtonElement>("button", { name: "Add model" }).disabled).toBe(true);
    await user.type(screen.getByLabelText("Label"), label);
    await user.clear(screen.getByLabelText("Group"));
    if (group) await user.type(screen.getByLabelText("Group"), group);
    await user.clear(screen.getByLabelText("Context tokens"));
    await user.click(screen.getByRole("button", { name: "Add model" }));
  };
  await add("First", "");
  await add("Second", "VARO");
  // One entry is left, with the second label and group. The field for context tokens was cleared
  // before submitting, so the 128,000 comes from a default.
  expect(loadCustomModels()).toMatchObject([
    {
      id: "mine",
      label: "Second",
      group: "VARO",
      contextSize: 128_000,
      capabilities: { tools: true, vision: false },
    },
  ]);
  // A model of one's own joins the built-in group of the same name and stands last in it.
  expect(
    visibleModelGroups()
      .find(({ group }) => group === "VARO")
      ?.models.at(-1)?.id,
  ).toBe("mine");
  await user.click(screen.getByRole("button", { name: "Show Second in the model picker" }));
  expect(isModelVisible(findModel("mine") as never)).toBe(false);
  await user.type(screen.getByLabelText("Search models"), " nothing ");
  // The message repeats the search as typed, with its outer spaces.
  expect(screen.getByRole("status").textContent).toBe("No models match “ nothing ”.");
  // The search must be emptied first: it matches no models, so the row with the remove button
  // isn't shown.
  await user.clear(screen.getByLabelText("Search models"));
  await user.click(screen.getByRole("button", { name: "Remove Second" }));
  expect(loadCustomModels()).toEqual([]);
});
