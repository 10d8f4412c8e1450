// @vitest-environment jsdom
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, it } from "vitest";
import { MessageTools } from "./MessageTools.tsx";

/**
 * Each text doubles as the tool's id, so the texts in one bar must differ. With tabIndex -1 the
 * section takes focus from a script without being a stop of the Tab key itself.
 */
const bar = (...texts: string[]) => (
  <section tabIndex={-1} aria-label="Messages">
    <MessageTools tools={texts.map((text) => ({ id: text, text, run() {} }))} />
  </section>
);
const stops = () => screen.getAllByRole("button").filter(({ tabIndex }) => tabIndex === 0);

it("one tool is the stop of the Tab key, and takes the focus over from a tool that has done its work", () => {
  const { rerender } = render(bar("👍", "Reply", "delete"));
  const first = screen.getByText("👍");
  expect(stops()).toEqual([first]);
  first.focus();
  // Going left from the first of three tools wraps around to the last one, "delete", which then is
  // the single stop.
  fireEvent.keyDown(first, { key: "ArrowLeft" });
  expect(stops()).toEqual([document.activeElement]);
  expect(document.activeElement?.textContent).toBe("delete");

  fireEvent.click(document.activeElement as Element);
  // The focused tool vanishes with this render, so the focus must land on the one tool left, and
  // on the section once none is.
  rerender(bar("Reply"));
  expect(document.activeElement).toBe(screen.getByText("Reply"));
  fireEvent.click(screen.getByText("Reply"));
  rerender(bar());
  expect(document.activeElement).toBe(screen.getByLabelText("Messages"));
});
