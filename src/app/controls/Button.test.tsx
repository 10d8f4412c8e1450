// @vitest-environment jsdom
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { Button } from "./Button.tsx";

/**
 * Checks that the second click of a double click does nothing, even when another button has moved
 * under the pointer. `detail` is the browser's click count, which the test sets by hand.
 */
const clickFirst = (detail: number) =>
  fireEvent.click(screen.getAllByRole("button")[0] as HTMLElement, { detail });

test("a double click approves one request, not the next one as well, which moves up", () => {
  const onSubmit = vi.fn((event) => event.preventDefault());
  const approve = vi.fn();
  const list = (waiting: string[]) => (
    <form onSubmit={onSubmit}>
      {waiting.map((one) => (
        <Button key={one} type="submit" onClick={() => approve(one)}>
          Approve
        </Button>
      ))}
    </form>
  );
  const { rerender } = render(list(["Laptop", "Server"]));
  clickFirst(1);
  // The first request goes, so "Server" is now the first button and meets the click with count 2.
  rerender(list(["Server"]));
  clickFirst(2);
  expect(approve.mock.calls).toEqual([["Laptop"]]);
  // The swallowed click must not submit the form either, although the button is of type "submit".
  expect(onSubmit).toHaveBeenCalledOnce();
  clickFirst(1);
  expect(approve).toHaveBeenLastCalledWith("Server");
});
