// @vitest-environment jsdom
import { render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, it } from "vitest";
import { IssueCommentForm } from "./IssueCommentForm.tsx";

// Sends a mail that stays unanswered, starts an internal note meanwhile, and then lets the mail
// fail. The failed text and its tick must wait until the note has been sent.
it("a reply that comes back doesn't make a mail of the note that is being written", async () => {
  const sent: unknown[] = [];
  const outage = Promise.withResolvers<boolean>();
  // push returns the new length, so just the first call gets 1 and waits for the outage; later
  // ones succeed at once.
  const onSend = async (...comment: unknown[]) => (sent.push(comment) === 1 ? outage.promise : true);
  render(<IssueCommentForm issueId="it_1" requester="eve@example.org" onSend={onSend} />);
  const user = userEvent.setup();
  const field = screen.getByRole<HTMLTextAreaElement>("textbox");
  const mail = screen.getByRole<HTMLInputElement>("checkbox");
  await user.click(mail);
  await user.type(field, "We are on it.{Control>}{Enter}{/Control}");
  // The form empties before the answer is there, and the tick goes with the text.
  expect([field.value, mail.checked]).toEqual(["", false]);
  await user.type(field, "A difficult customer");
  outage.resolve(false);
  // Nothing is expected to change, so there is no change to wait for; the pause gives the failed
  // answer time to arrive.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect([field.value, mail.checked]).toEqual(["A difficult customer", false]);
  await user.type(field, "{Control>}{Enter}{/Control}");
  // With the note gone the field is free, and the mail returns with its tick.
  await waitFor(() => expect([field.value, mail.checked]).toEqual(["We are on it.", true]));
  await user.type(field, "{Control>}{Enter}{/Control}");
  // The first entry is the failed attempt, so it is skipped; the note went out as false and the
  // mail again as true.
  await waitFor(() =>
    expect(sent.slice(1)).toEqual([
      ["A difficult customer", false],
      ["We are on it.", true],
    ]),
  );
});
