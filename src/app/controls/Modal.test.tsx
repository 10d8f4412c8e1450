// @vitest-environment jsdom
import { cleanup, createEvent, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { Modal } from "./Modal.tsx";

afterEach(cleanup);

test("a question isn't answered by a text that is being typed as it comes up", () => {
  const shownAt = performance.now();
  render(
    <Modal title="Add the server?" role="alertdialog" onClose={() => {}}>
      <button type="button">Add</button>
    </Modal>,
  );
  const button = screen.getByRole("button", { name: "Add" });
  const counts = (key: string, ms: number) => {
    const event = createEvent.keyDown(button, { key });
    Object.defineProperty(event, "timeStamp", { value: shownAt + ms });
    return fireEvent(button, event);
  };
  for (const [index, key] of [..."look at the tests"].entries())
    expect(counts(key, 400 * (index + 1))).toBe(key !== " ");
  expect(counts("Enter", 7200)).toBe(false);
  expect(counts("Enter", 7800)).toBe(true);
});
