// @vitest-environment jsdom
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { useState } from "react";
import { expect, test, vi } from "vitest";
import { Dropdown } from "./Dropdown.tsx";
import { Modal } from "./Modal.tsx";
import { vendorIconFor } from "./ModelPicker.tsx";

/**
 * Tries the dropdown inside a dialog: choosing by mouse, arrow keys and typed names, and which
 * layer Escape or a click elsewhere closes. The last test is about the marks beside models in the
 * model picker. Two options start with "Leek", so that typing has to tell them apart.
 */
const groups = [
  { group: "Fruit", options: ["Apple", "Banana"].map((label) => ({ value: label.toLowerCase(), label })) },
  {
    options: [
      { value: "leek", label: "Leek", hint: "A vegetable" },
      { value: "soup", label: "Leek soup" },
    ],
  },
];

function Choice({ onClose = () => {} }) {
  const [value, setValue] = useState("none");
  return (
    <Modal title="Food" onClose={onClose}>
      <Dropdown value={value} groups={groups} onChange={setValue} label="Food" />
      <button type="button">Other</button>
    </Modal>
  );
}
const list = () => screen.queryByRole("listbox");

test("is chosen from by mouse and by keyboard", async () => {
  const user = userEvent.setup();
  render(<Choice />);
  // "none" is not among the options, so the name falls back to the word "none" while the button
  // itself shows "Select…".
  const trigger = screen.getByRole("button", { name: "Food: none" });
  expect(trigger.textContent).toBe("Select…");
  await user.click(trigger);
  await user.click(screen.getByRole("option", { name: "Banana" }));
  expect(trigger.textContent).toBe("Banana");
  expect(list()).toBeNull();

  // The first arrow opens the list at Banana, the present choice, and the second goes on to Leek,
  // across the border of the groups.
  await user.keyboard("{ArrowDown}{ArrowDown}{Enter}");
  expect(trigger.textContent).toBe("Leek");
  await user.keyboard("{Enter}{ArrowUp}{Enter}");
  expect(trigger.textContent).toBe("Banana");
  expect(document.activeElement).toBe(trigger);
});

test("is chosen from by typing a name, or its first letter again and again", async () => {
  const user = userEvent.setup();
  render(<Choice />);
  const trigger = screen.getByRole("button", { name: "Food: none" });
  trigger.focus();
  // "leek" alone fits both options; the space and the "s" leave only Leek soup.
  await user.keyboard("{Enter}leek s{Enter}");
  expect(trigger.textContent).toBe("Leek soup");
  // Two seconds later by the mocked clock, "l" begins a new search instead of adding to "leek s".
  const soon = vi.spyOn(performance, "now").mockReturnValue(performance.now() + 2000);
  await user.keyboard("{Enter}l{Enter}");
  expect(trigger.textContent).toBe("Leek");
  // The clock is still mocked here, so this adds two seconds to the mocked time.
  soon.mockReturnValue(performance.now() + 2000);
  // From Leek, the first "l" leads to Leek soup and the second one round to Leek again.
  await user.keyboard("{Enter}ll{Enter}");
  expect(trigger.textContent).toBe("Leek");
  soon.mockRestore();
});

test("only the topmost layer closes, and the window can be moved again once all have", async () => {
  const user = userEvent.setup();
  const closeDialog = vi.fn();
  const keyOfPage = vi.fn();
  window.addEventListener("keydown", keyOfPage);
  render(<Choice onClose={closeDialog} />);
  const trigger = screen.getByRole("button", { name: "Food: none" });

  await user.click(trigger);
  expect(document.body.className).toBe("tw-menu-open");
  await user.keyboard("{Escape}");
  // Escape closes the list alone: neither the dialog nor a key listener of the window hears of it.
  expect([list(), closeDialog.mock.calls.length, keyOfPage.mock.calls.length]).toEqual([null, 0, 0]);
  expect(document.body.className).toBe("");

  await user.click(trigger);
  // A second press on the trigger must leave the list closed, not close it as a click outside and
  // open it again.
  await user.click(trigger);
  expect(list()).toBeNull();
  await user.click(trigger);
  // A click elsewhere in the dialog closes the list but leaves the dialog open.
  await user.click(screen.getByRole("button", { name: "Other" }));
  expect([list(), closeDialog.mock.calls.length]).toEqual([null, 0]);

  // With the list gone, the same key now reaches the dialog.
  await user.keyboard("{Escape}");
  expect(closeDialog).toHaveBeenCalledOnce();
  window.removeEventListener("keydown", keyOfPage);
});

// In the group "VARO" the mark does not follow the label: "GPT" gets the group's own. In "Custom"
// a known name goes before the provider, as "c1" shows, and the provider decides where the name
// says nothing, as for "x". "pro3" contains "o3" but must not pass for it.
test.each([
  [{ id: "auto", label: "Auto" }, "VARO", "vendor-auto"],
  [{ id: "anything", label: "GPT" }, "VARO", "vendor-ostrel"],
  [{ id: "c1", label: "Llama 3 70B", provider: "openai" }, "Custom", "vendor-meta"],
  [{ id: "o3", label: "o3" }, "Custom", "vendor-openai"],
  [{ id: "pro3", label: "pro3" }, "Custom", undefined],
  [{ id: "x", label: "x", provider: "xai" }, "Custom", "vendor-xai"],
] as const)("the mark beside model %o of %s is %s", (model, group, icon) => {
  // The provider given here only holds for rows that bring none of their own, since `model` is
  // spread after it.
  expect(vendorIconFor({ provider: "openrouter", ...model }, group)).toBe(icon);
});
