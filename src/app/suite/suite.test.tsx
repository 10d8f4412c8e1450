// @vitest-environment jsdom
import { act, render, screen, waitFor, within } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { useState } from "react";
import { expect, test, vi } from "vitest";
import { AddForm } from "./AddForm.tsx";
import { type Comment, CommentThread, threadsOf } from "./CommentThread.tsx";
import { CardBoard } from "./cardBoard/CardBoard.tsx";
import { rankAt } from "./cardBoard/places.ts";

const card = (id: string, rank: number) => ({ id, rank });
const COLUMNS = [
  { id: "todo", name: "To do", cards: [card("a", 1000), card("b", 2000), card("c", 3000)] },
  { id: "done", name: "Done", cards: [] },
  { id: "lost", name: "Lost", cards: [card("d", 500)] },
];

test.each([
  ["a on the last card of its column lands after it", "a", "todo", 2, 4000],
  ["c on the first card lands before it", "c", "todo", 0, 0],
  ["into an empty column", "a", "done", 0, 1000],
  ["between two", "d", "todo", 1, 1500],
])("a card %s", (_name, id, column, index, rank) =>
  expect(rankAt(COLUMNS, id, { column, index })).toBe(rank),
);

function Board({ onMove }: { onMove(id: string, column: string, rank: number): void }) {
  const [columns, setColumns] = useState(COLUMNS);
  return (
    <CardBoard
      label="Deals"
      columns={columns}
      nameOf={({ id }) => `Deal ${id}`}
      onOpen={() => {}}
      onMove={async (moved, column, rank) => {
        onMove(moved.id, column, rank);
        if (column === "lost") return;
        setColumns((now) =>
          now.map((one) => ({
            ...one,
            cards: [
              ...one.cards.filter(({ id }) => id !== moved.id),
              ...(one.id === column ? [{ ...moved, rank }] : []),
            ],
          })),
        );
      }}
    >
      {({ id }) => `Deal ${id}`}
    </CardBoard>
  );
}

test("cards are moved by keys, keep the focus, and come back when they may not move", async () => {
  const onMove = vi.fn();
  render(<Board onMove={onMove} />);
  const user = userEvent.setup();
  const names = (column: string) =>
    within(screen.getByRole("region", { name: column }))
      .queryAllByRole("button")
      .map((button) => button.textContent);
  await user.tab();
  await user.keyboard("{ArrowDown} {ArrowRight}");
  expect([names("To do"), names("Done")]).toEqual([["Deal a", "Deal c"], ["Deal b"]]);
  expect(onMove).not.toHaveBeenCalled();
  await user.keyboard(" ");
  expect(onMove).toHaveBeenCalledWith("b", "done", 1000);
  expect(names("Done")).toEqual(["Deal b"]);
  expect(document.activeElement?.textContent).toBe("Deal b");
  await user.keyboard(" {ArrowRight} ");
  expect(onMove).toHaveBeenLastCalledWith("b", "lost", -500);
  await waitFor(() => expect(names("Done")).toEqual(["Deal b"]));
});

test("a held card keeps the focus all the way down a long column", async () => {
  const cards = Array.from({ length: 60 }, (_, rank) => ({ id: `${rank}`, rank }));
  render(
    <CardBoard
      label="Issues"
      columns={[{ id: "todo", name: "To do", cards }]}
      nameOf={({ id }) => id}
      onOpen={() => {}}
      onMove={async () => {}}
    >
      {({ id }) => `Issue ${id}`}
    </CardBoard>,
  );
  const user = userEvent.setup();
  const news = within(screen.getByRole("region", { name: "Issues" })).getByRole("status");
  act(() => screen.getByRole("button", { name: "Issue 0" }).focus());
  await user.keyboard(" ");
  for (let place = 2; place <= cards.length; place++) {
    await user.keyboard("{ArrowDown}");
    expect(news.textContent).toContain(`${place} of ${cards.length}`);
    expect(document.activeElement?.textContent).toBe("Issue 0");
  }
});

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
