// @vitest-environment jsdom
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { SavedField } from "./SavedField.tsx";

test("what others save shows at once, but not in place of what is being typed", async () => {
  const onSave = vi.fn();
  const { rerender } = render(<SavedField value="10" onSave={onSave} />);
  const show = (value: string) => rerender(<SavedField value={value} onSave={onSave} />);
  const field = screen.getByRole<HTMLInputElement>("textbox");
  show("11");
  expect(field.value).toBe("11");
  await userEvent.type(field, "0");
  show("12");
  expect(field.value).toBe("110");
  await userEvent.type(field, "{Backspace}{Enter}");
  expect([field.value, onSave.mock.calls]).toEqual(["12", []]);
  await userEvent.type(field, "0");
  show("13");
  await userEvent.tab();
  expect(onSave.mock.calls).toEqual([["120", "12"]]);
});
