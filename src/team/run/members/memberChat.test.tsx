// @vitest-environment jsdom
import { render, screen, waitFor } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import type { TeamMember } from "../../../lib/agentTeam/records.ts";
import { MemberChat } from "./MemberChat.tsx";

test("a message that got no answer is in its field again", async () => {
  // Each request fails, the one for earlier messages as well as the message itself, so no piece of
  // an answer ever arrives.
  vi.stubGlobal("fetch", () => Promise.reject(new Error("offline")));
  // jsdom has no scrollIntoView, so a component that calls it would throw without this.
  Element.prototype.scrollIntoView = () => {};
  const member = { id: "m1", name: "Nora", spent_this_month_usd: 0, monthly_budget_usd: 5 } as TeamMember;
  const nothing = () => {};
  render(<MemberChat member={member} onBack={nothing} onTasks={nothing} onAnswered={nothing} />);
  const field = screen.getByRole("textbox");
  await userEvent.setup().type(field, "Write the plan{Enter}");
  await waitFor(() => expect(field).toHaveProperty("value", "Write the plan"));
  expect(await screen.findByRole("alert")).toBeTruthy();
});

test("a message that was on its way when the window was loaded anew is in its field again", async () => {
  // A promise that never settles keeps the message on its way for the whole test.
  vi.stubGlobal("fetch", () => new Promise(() => {}));
  Element.prototype.scrollIntoView = () => {};
  const member = { id: "m2", name: "Nora", spent_this_month_usd: 0, monthly_budget_usd: 5 } as TeamMember;
  const nothing = () => {};
  const show = () =>
    render(<MemberChat member={member} onBack={nothing} onTasks={nothing} onAnswered={nothing} />);
  const { unmount } = show();
  const field = screen.getByRole("textbox");
  await userEvent.setup().type(field, "Write the plan{Enter}");
  // While the answer is awaited the field is empty and locked, so the text found at the end can't
  // simply have been left there.
  expect(field).toMatchObject({ value: "", disabled: true });
  // Unmounting takes the place of loading the window anew. The component's own state is gone after
  // it, so the text must have been kept outside it.
  unmount();
  show();
  expect(screen.getByRole("textbox")).toHaveProperty("value", "Write the plan");
});
