// @vitest-environment jsdom
import { createEvent, fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { Modal } from "./Modal.tsx";

// Modal counts 600 ms from its first render, then from the last key of a text, so the test sets a
// time for every key itself.
test("a question isn't answered by a text that is being typed as it comes up", () => {
  const shownAt = performance.now();
  render(
    <Modal title="Add the server?" role="alertdialog" onClose={() => {}}>
      <button type="button">Add</button>
    </Modal>,
  );
  const button = screen.getByRole("button", { name: "Add" });
  // Gives false when Modal has cancelled the key. An event's timeStamp is read-only, so an own
  // property has to cover it.
  const counts = (key: string, ms: number) => {
    const event = createEvent.keyDown(button, { key });
    Object.defineProperty(event, "timeStamp", { value: shownAt + ms });
    return fireEvent(button, event);
  };
  for (const [index, key] of [..."look at the tests"].entries())
    expect(counts(key, 400 * (index + 1))).toBe(key !== " ");
  // The last letter came at 17 × 400 = 6800 ms, so this Enter is 400 ms behind it and the next one
  // 1000. Enter itself doesn't move that time.
  expect(counts("Enter", 7200)).toBe(false);
  expect(counts("Enter", 7800)).toBe(true);
  // Somebody looks at the agent for a moment, and types on.
  for (const [index, key] of [..."npm test"].entries())
    expect(counts(key, 9000 + 100 * index)).toBe(key !== " ");
  // The last letter came at 9700, only 200 ms earlier.
  expect(counts("Enter", 9900)).toBe(false);
});

test("the second click of the double one that has opened a dialog doesn't close it", () => {
  const onClose = vi.fn();
  render(
    <Modal title="Delete the deal?" onClose={onClose}>
      It is gone for good.
    </Modal>,
  );
  // The dialog's parent is the backdrop. It closes only when the press began on it too, hence the
  // pointerDown.
  const beside = screen.getByRole("dialog").parentElement as HTMLElement;
  const click = (detail: number) => {
    fireEvent.pointerDown(beside);
    fireEvent.click(beside, { detail });
  };
  click(2);
  expect(onClose).not.toHaveBeenCalled();
  click(1);
  expect(onClose).toHaveBeenCalledOnce();
});
