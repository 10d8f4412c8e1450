// @vitest-environment jsdom
import { act, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { toasts } from "../notices/notices.ts";
import { SavedField } from "./SavedField.tsx";

// The first typed key fixes what the field said then as the text to compare with and to hand to
// onSave as `read`. Until the field is left, a new value changes neither.
test("what others save shows at once, but not in place of what is being typed", async () => {
  const onSave = vi.fn();
  const { rerender } = render(<SavedField of="limit" value="10" onSave={onSave} />);
  const show = (value: string) => rerender(<SavedField of="limit" value={value} onSave={onSave} />);
  const field = screen.getByRole<HTMLInputElement>("textbox");
  show("11");
  expect(field.value).toBe("11");
  await userEvent.type(field, "0");
  show("12");
  expect(field.value).toBe("110");
  // Backspace brings back "11", which is what the field said when typing began. So nothing is
  // saved, and the field catches up with the "12" that came in meanwhile.
  await userEvent.type(field, "{Backspace}{Enter}");
  expect([field.value, onSave.mock.calls]).toEqual(["12", []]);
  await userEvent.type(field, "0");
  show("13");
  await userEvent.tab();
  // The second argument is "12", not the "13" that arrived during typing, so that onSave can tell
  // what the user had before them.
  expect(onSave.mock.calls).toEqual([["120", "12"]]);
});

// The promises stay open until the test resolves them, so the second save starts while the first
// is still under way.
test("what is changed once more while it is being saved builds on that", async () => {
  const answers: ((done: boolean) => void)[] = [];
  const onSave = vi.fn(() => new Promise<boolean>((resolve) => answers.push(resolve)));
  const { rerender } = render(<SavedField of="limit" value="1" onSave={onSave} />);
  const field = screen.getByRole<HTMLInputElement>("textbox");
  await userEvent.type(field, "2{Enter}");
  await userEvent.type(field, "{Backspace}{Enter}");
  // The second save reads "12", the text being saved, though the value is still "1". Compared with
  // the value, going back to "1" would look like no change and never be sent.
  expect(onSave.mock.calls).toEqual([
    ["12", "1"],
    ["1", "12"],
  ]);
  // The first save has arrived, but "1" is still on its way. Neither the new value nor the late
  // answer may put "12" back.
  rerender(<SavedField of="limit" value="12" onSave={onSave} />);
  await act(async () => answers[0]?.(true));
  expect(field.value).toBe("1");
});

test("what was typed counts too when the page goes away under the cursor", async () => {
  const onSave = vi.fn();
  const { unmount } = render(<SavedField of="limit" value="1" onSave={onSave} />);
  await userEvent.type(screen.getByRole("textbox"), "2");
  unmount();
  expect(onSave.mock.calls).toEqual([["12", "1"]]);
});

// The first field stays mounted, so it is never left and its draft remains. The second has the
// same `of`, finds that draft and saves it as soon as it is shown.
test("what a reload takes from under the cursor counts when the field is shown again", async () => {
  render(<SavedField of="limit" value="1" onSave={vi.fn()} />);
  await userEvent.type(screen.getByRole("textbox"), "2");
  const onSave = vi.fn();
  const reloaded = render(<SavedField of="limit" value="1" onSave={onSave} />);
  expect(reloaded.container.querySelector("input")?.value).toBe("12");
  expect(onSave.mock.calls).toEqual([["12", "1"]]);
  // Leaving has cleared the draft, so neither this unmount nor the next field saves again.
  reloaded.unmount();
  render(<SavedField of="limit" value="12" onSave={onSave} />);
  expect(onSave).toHaveBeenCalledTimes(1);
});

test("a text that wasn't saved says so until it is", async () => {
  const onSave = vi.fn().mockResolvedValueOnce(false).mockResolvedValueOnce(true);
  const { rerender } = render(<SavedField of="limit" value="1" onSave={onSave} />);
  const field = screen.getByRole<HTMLInputElement>("textbox");
  await userEvent.type(field, "2{Enter}");
  // As when another field of the same record is saved.
  rerender(<SavedField of="limit" value="1" onSave={onSave} />);
  // The value is the same as before, so the rerender neither resets the text nor takes the message
  // away.
  expect([field.value, screen.getByRole("alert").textContent]).toEqual([
    "12",
    "Not saved. Press Enter to try again.",
  ]);
  // Goes to whatever has the focus, without a click on the field first: a failed save by Enter
  // must have given the focus back.
  await userEvent.keyboard("{Enter}");
  expect(onSave.mock.calls).toEqual([
    ["12", "1"],
    ["12", "1"],
  ]);
  expect(screen.queryByRole("alert")).toBeNull();
});

// The columns are what is typed, what the field shows after Enter, what is saved and what the
// alert says. For "1,200" and "many" the digits are "", the same as the stored value, so the
// refusal has to be checked before the comparison.
test.each([
  ["70,50", "70.5", "70.5", undefined],
  ["1,200", "1,200", undefined, "Not saved. “1,200” can be read in two ways. Write 1200 or 1.2000."],
  ["-5", "-5", undefined, "Not saved. Enter at least 0."],
  ["many", "many", undefined, "Not saved. Enter a number."],
])("a number is saved as it was meant, or not at all: %s", async (typed, shown, saved, problem) => {
  const onSave = vi.fn();
  render(<SavedField of="amount" type="number" min={0} step="any" value="" onSave={onSave} />);
  const field = screen.getByRole<HTMLInputElement>("spinbutton");
  await userEvent.type(field, `${typed}{Enter}`);
  expect([field.value, screen.queryByRole("alert")?.textContent]).toEqual([shown, problem]);
  expect(onSave.mock.calls).toEqual(saved ? [[saved, ""]] : []);
});

// An alert in the field would vanish with it, so the refusal goes to a toast, with the label to
// say which field it was.
test("what was refused is said too when its page is gone", async () => {
  const field = <SavedField of="amount" label="Amount" type="number" min={0} value="1" onSave={vi.fn()} />;
  const { unmount } = render(field);
  await userEvent.type(screen.getByRole("spinbutton"), "{Backspace}-5");
  unmount();
  expect(toasts.get().at(-1)?.text).toBe("Amount: not saved. Enter at least 0.");
});
