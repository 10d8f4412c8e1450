// @vitest-environment jsdom
import { render, screen } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { AddWidgetForm } from "./DashboardEditPanel.tsx";
import { WidgetCard } from "./WidgetCard.tsx";

/**
 * Shared by the two card tests. Its dimension matters: without one the card passes no open handler
 * down, and no item could be a button.
 */
const widget = { id: "1", title: "Spend", metric: "spend", kind: "breakdown", dimension: "model" } as const;

test("a number that is withheld isn't drawn, even when it came along", () => {
  // Carries a lock and a value together, so the test fails if the body looks for `value` before
  // `locked`.
  const data = { locked: true, reason: "Only for managers.", value: 42, unit: "usd" } as const;
  render(<WidgetCard w={widget} data={data} days={7} />);
  expect(screen.getByText("Only for managers.")).toBeTruthy();
  // `queryByText` answers null where `getByText` would throw, which is what a check for absence
  // needs.
  expect(screen.queryByText(/42/)).toBeNull();
});

test("only an item with a key leads to its days", () => {
  const items = [
    { key: "a", label: "Large", value: 3 },
    { label: "5 others", value: 1 },
  ];
  render(<WidgetCard w={widget} data={{ items, unit: "count" }} days={7} />);
  // No `onRemove` is passed, so there is no remove button to count, and the exact list shows that
  // “5 others” stayed plain text.
  expect(screen.getAllByRole("button").map((button) => button.textContent)).toEqual(["Large"]);
});

test("only what the user may see is offered, and a breakdown only by what there is", async () => {
  const onAdd = vi.fn();
  // Stands first in the dimensions but isn't allowed, so a form that simply took the first one
  // would fail the test.
  const person = { id: "person", label: "Person", allowed: false };
  const model = { id: "model", label: "Model", allowed: true };
  render(
    <AddWidgetForm
      metrics={[
        { id: "spend", label: "Spend", allowed: false, dimensions: [] },
        { id: "answers", label: "Answers", allowed: true, dimensions: [person, model] },
        { id: "files", label: "Files", allowed: true, dimensions: [person] },
      ]}
      onAdd={onAdd}
    />,
  );
  const user = userEvent.setup();
  const choose = async (list: RegExp, option: string) => {
    await user.click(screen.getByRole("button", { name: list }));
    await user.click(screen.getByRole("option", { name: option }));
  };
  await choose(/^Show as/, "Breakdown");
  await user.click(screen.getByRole("button", { name: "Add" }));
  // “Spend” comes first but isn't allowed, so the form is expected to start with “Answers” without
  // a choice by the user, and to skip “Person” for “Model”.
  expect(onAdd).toHaveBeenLastCalledWith({
    title: "Answers by model",
    metric: "answers",
    kind: "breakdown",
    dimension: "model",
  });
  await choose(/^Metric/, "Files");
  await user.click(screen.getByRole("button", { name: "Add" }));
  // The one dimension of “Files” isn't allowed, so the breakdown chosen earlier has to fall back
  // to a number.
  expect(onAdd).toHaveBeenLastCalledWith({ title: "Files", metric: "files", kind: "number" });
});
