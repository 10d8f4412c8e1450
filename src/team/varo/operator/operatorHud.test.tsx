// @vitest-environment jsdom
import { act, render, screen } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import type { OperatorState } from "../../../lib/bridgeTypes.ts";
import { OperatorHud } from "./OperatorHud.tsx";

/**
 * Icon buttons have no text, so their label stands in; that is how "Close" gets into the list.
 */
const buttons = () => screen.queryAllByRole("button").map((button) => button.textContent || button.ariaLabel);

test("offers what can be decided now, and shows the newest state only", async () => {
  const run = { task: "Pay the invoice", step: 2, maxSteps: 40, log: [] };
  // Both are replaced by the fake below once the component subscribes, which lets the test choose
  // when each state arrives.
  let tell: (state: OperatorState) => void = () => {};
  let answer: (state: OperatorState) => void = () => {};
  const operator = {
    onState: (listener: typeof tell) => {
      tell = listener;
      return () => {};
    },
    // Stays unresolved until the test calls `answer`, like a slow first reading.
    state: () => new Promise<OperatorState>((resolve) => (answer = resolve)),
    decide: vi.fn(),
    closeHud: vi.fn(),
  };
  // Has to be in place before rendering, because the component subscribes when it mounts.
  Object.assign(globalThis, { tarnwick: { operator } });
  render(<OperatorHud />);
  const current = { text: "Click “Pay”", why: "It is due today.", risky: true };
  act(() => tell({ ...run, status: "waiting", current }));
  // The first reading arrives after a pushed state and is older than it, so "waiting" must stay on
  // screen.
  await act(async () => answer({ ...run, status: "running" }));
  expect(screen.getByRole("status").textContent).toContain(
    "Waiting for you · Click “Pay”This may send, delete or submit something. It is due today.",
  );
  expect(buttons()).toEqual(["Allow", "Skip", "Stop"]);
  await userEvent.click(screen.getByRole("button", { name: "Allow" }));
  expect(operator.decide).toHaveBeenCalledWith("approve");
  // Once the step is decided, Allow and Skip must go while Stop remains.
  act(() => tell({ ...run, status: "running" }));
  expect(buttons()).toEqual(["Stop"]);
  act(() => tell({ ...run, status: "done", message: "Paid." }));
  expect(buttons()).toEqual(["Close"]);
});
