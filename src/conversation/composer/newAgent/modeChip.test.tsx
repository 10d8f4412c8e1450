// @vitest-environment jsdom
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { listCustomModes, saveCustomMode } from "../../../agents/modes/index.ts";
import { toasts } from "../../../app/notices/notices.ts";
import { ModeChip } from "./ModeChip.tsx";

// The chosen mode is plan throughout, so deleting the other mode never reaches onMode.
test("an own mode that was deleted by a slip comes back as it was", async () => {
  const mode = saveCustomMode({ label: "Reviewer", instructions: "Look for races." });
  const nothing = () => {};
  render(<ModeChip mode="plan" onMode={nothing} onImage={nothing} onPickSkill={nothing} />);
  const user = userEvent.setup();
  await user.click(screen.getByRole("button", { name: /^Mode: / }));
  await user.click(screen.getByRole("menuitem", { name: "Edit mode Reviewer" }));
  await user.click(screen.getByRole("button", { name: "Delete" }));
  expect(listCustomModes()).toEqual([]);
  // Without a toast the optional calls do nothing, and the last expectation fails.
  toasts.get()[0]?.action?.run();
  // Compared with the whole object from the first save, so an undo that gave the mode a new id
  // would fail here.
  expect(listCustomModes()).toEqual([mode]);
});
