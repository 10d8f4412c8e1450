// @vitest-environment jsdom
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { addSavedTask, listSavedTasks } from "../../agents/savedTasks.ts";
import { toasts } from "../../app/notices/notices.ts";
import { SavedTasksMenu } from "./SavedTasksMenu.tsx";

test("a task that was deleted by a slip comes back", async () => {
  await addSavedTask({ name: "Dev server", command: "npm run dev", runOnCreate: true, scope: "user" });
  // Without a root the menu works on the same list that the calls without a folder read and write
  // here.
  render(<SavedTasksMenu />);
  const user = userEvent.setup();
  await user.click(screen.getByRole("button", { name: "Tasks" }));
  // The rows appear only after the list has been read, so this waits for the button.
  await user.click(await screen.findByRole("button", { name: "Delete task" }));
  // The notice follows a completed deletion, so once it is there the list can be expected to be
  // empty.
  await vi.waitFor(() => expect(toasts.get()).toHaveLength(1));
  expect(await listSavedTasks()).toEqual([]);
  // The undo returns before the task is saved, hence the repeated check below.
  toasts.get()[0]?.action?.run();
  await vi.waitFor(async () =>
    expect(await listSavedTasks()).toMatchObject([{ command: "npm run dev", runOnCreate: true }]),
  );
});
