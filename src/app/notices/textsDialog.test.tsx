// @vitest-environment jsdom
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { askText } from "../controls/askText.ts";
import { confirmAction } from "./notices.ts";
import { WindowNotices } from "./WindowNotices.tsx";

/**
 * Waits for the button to appear, as dialogs are drawn only after a promise or state change.
 */
const press = async (name: string) => userEvent.click(await screen.findByRole("button", { name }));

test("an answer stays until it has arrived, and sending it may ask something itself", async () => {
  render(<WindowNotices />);
  const send = vi.fn(async (_: string) => {
    const isSure = await confirmAction({ title: "Replace theirs?", confirmLabel: "Replace" });
    // The rejection is what keeps the form open and supplies its error text.
    if (!isSure) throw new Error("Nothing was changed.");
  });
  const answer = askText("New name", "Plan", { of: "name of file_1", send });
  await userEvent.type(await screen.findByRole("textbox"), " for May");
  await press("OK");
  // Both dialogs have a Cancel button; the last in the document belongs to the confirmation on
  // top.
  await userEvent.click((await screen.findAllByRole("button", { name: "Cancel" })).at(-1) as HTMLElement);
  await screen.findByText("Nothing was changed.");
  await press("OK");
  await press("Replace");
  expect(await answer).toBe("Plan for May");
  // The same text twice shows that the refused attempt lost nothing that was typed.
  expect(send.mock.calls).toEqual([["Plan for May"], ["Plan for May"]]);
  expect(screen.queryByRole("dialog")).toBeNull();
});
