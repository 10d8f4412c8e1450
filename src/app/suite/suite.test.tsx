// @vitest-environment jsdom
import { render, screen, waitFor } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { AddForm } from "./AddForm.tsx";
import { type Comment, CommentThread, threadsOf } from "./CommentThread.tsx";

test("a reply that could not be sent stays in its field", async () => {
  const comment = { parent_id: null, body: "Too loud", resolved: false };
  const comments = [
    { ...comment, id: "1" },
    { ...comment, id: "2", parent_id: "1" },
  ];
  const [thread] = threadsOf(comments);
  if (!thread) throw new Error("No thread.");
  expect(thread.replies).toHaveLength(1);
  const onReply = vi.fn(async (text: string) => text !== "no");
  render(<CommentThread thread={thread} onReply={onReply} />);
  const user = userEvent.setup();
  const field = screen.getByRole("textbox", { name: "Reply" });
  await user.type(field, "   {Enter}");
  expect(onReply).not.toHaveBeenCalled();
  await user.clear(field);
  await user.type(field, "no{Enter}");
  expect(field).toHaveProperty("value", "no");
  await user.type(field, " longer{Enter}");
  expect(field).toHaveProperty("value", "");
});

test("a double click deletes one comment, and never the thread that it leaves", async () => {
  const comment = { parent_id: null, body: "Too loud", resolved: false };
  const onDelete = vi.fn(async () => true);
  const show = (first: Comment) => <CommentThread thread={{ first, replies: [] }} onDelete={onDelete} />;
  const { rerender } = render(show({ ...comment, id: "1" }));
  const user = userEvent.setup();
  await user.dblClick(screen.getByRole("button", { name: "Delete" }));
  expect(onDelete.mock.calls).toEqual([[{ ...comment, id: "1" }, false]]);
  rerender(show({ ...comment, id: "1", is_deleted: true }));
  await user.click(screen.getByRole("button", { name: "Delete thread" }));
  // It asks first.
  expect(onDelete).toHaveBeenCalledOnce();
});

test("whoever types on while titles come back doesn't write into them", async () => {
  const arrived: string[] = [];
  const outage = Promise.withResolvers<void>();
  let isOut = true;
  const onAdd = async (title: string) => {
    if (isOut) await outage.promise;
    if (isOut) return false;
    arrived.push(title);
    return true;
  };
  render(<AddForm label="New lead" action="Lead" onAdd={onAdd} />);
  const user = userEvent.setup({ delay: 5 });
  const field = screen.getByRole("textbox", { name: "New lead" });
  await user.type(field, "Alpha{Enter}Beta{Enter}");
  // The field is empty, but the next title is about to be written.
  outage.resolve();
  await user.type(field, "Gamma");
  isOut = false;
  await user.type(field, "{Enter}Delta{Enter}");
  for (const title of ["Alpha", "Beta"]) {
    await waitFor(() => expect(field).toHaveProperty("value", title));
    await user.type(field, "{Enter}");
  }
  await waitFor(() => expect(arrived).toEqual(["Gamma", "Delta", "Alpha", "Beta"]));
});

test("titles typed one after the other all arrive in their order, and come back when one fails", async () => {
  const arrived: string[] = [];
  const outage = Promise.withResolvers<void>();
  const onAdd = async (title: string) => {
    await new Promise((resolve) => setTimeout(resolve, 50));
    if (title === "Delta" && !arrived.includes("Back again")) {
      await outage.promise;
      return false;
    }
    arrived.push(title);
    return true;
  };
  render(<AddForm label="New deal" action="Deal" onAdd={onAdd} />);
  const user = userEvent.setup();
  const field = screen.getByRole("textbox", { name: "New deal" });
  await user.type(field, "Alpha{Enter}{Enter}Beta{Enter}Gamma{Enter}");
  await waitFor(() => expect(arrived).toEqual(["Alpha", "Beta", "Gamma"]));

  await user.type(field, "Delta{Enter}Epsilon{Enter}");
  outage.resolve();
  await waitFor(() => expect(field).toHaveProperty("value", "Delta"));
  arrived.push("Back again");
  await user.type(field, "{Enter}");
  expect(field).toHaveProperty("value", "Epsilon");
  await user.type(field, "{Enter}");
  await waitFor(() => expect(arrived.slice(4)).toEqual(["Delta", "Epsilon"]));
});

test("what has left its field is named until an answer comes", async () => {
  const answer = Promise.withResolvers<boolean>();
  render(<AddForm label="New issue" action="Issue" onAdd={() => answer.promise} />);
  await userEvent.type(screen.getByRole("textbox", { name: "New issue" }), "No sound{Enter}");
  await screen.findByText("Sending “No sound”…");
  answer.resolve(true);
  await waitFor(() => expect(screen.queryByText(/Sending/)).toBeNull());
});
