// @vitest-environment jsdom
import { act, render, screen, waitFor, within } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { useState } from "react";
import { beforeEach, expect, test, vi } from "vitest";
import type { EarlierCards } from "../../../lib/newest.ts";
import { toasts } from "../../notices/notices.ts";
import { type BoardColumn, CardBoard } from "./CardBoard.tsx";
import { type BoardCard, spotAt, withCardAt } from "./places.ts";

const scrollIntoView = vi.fn();
beforeEach(() => {
  scrollIntoView.mockClear();
  Element.prototype.scrollIntoView = scrollIntoView;
});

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
  expect(spotAt(COLUMNS, id, { column, index }).rank).toBe(rank),
);

test.each([
  ["has made room for others", [card("a", 1000), card("x", 2600), card("b", 2800), card("c", 3000)], "axbdc"],
  ["was moved away", [card("a", 1000), card("c", 3000), card("b", 4000)], "adcb"],
])("a card lands between its neighbours when the one above %s", (_name, cards, expected) => {
  const spot = spotAt(COLUMNS, "d", { column: "todo", index: 2 });
  const now = COLUMNS.map((column) => (column.id === "todo" ? { ...column, cards } : column));
  const [todo] = withCardAt(now, "d", spot);
  expect(todo?.cards.map(({ id }) => id).join("")).toBe(expected);
});

function Board({ onMove }: { onMove(id: string, column: string, rank: number): void }) {
  const [columns, setColumns] = useState(COLUMNS);
  return (
    <CardBoard
      label="Deals"
      columns={columns}
      nameOf={({ id }) => `Deal ${id}`}
      onOpen={() => {}}
      onMove={async (moved, { column, rank }) => {
        onMove(moved.id, column, rank);
        if (column === "lost") return false;
        setColumns((now) =>
          now.map((one) => ({
            ...one,
            cards: [
              ...one.cards.filter(({ id }) => id !== moved.id),
              ...(one.id === column ? [{ ...moved, rank }] : []),
            ],
          })),
        );
        return true;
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
  expect(screen.getByRole("status").textContent).toBe("Deal b, put back in Done, 1 of 1");
});

test("a held card keeps the focus and stays in sight, down a long column and back", async () => {
  const cards = Array.from({ length: 60 }, (_, rank) => ({ id: `${rank}`, rank }));
  render(
    <CardBoard
      label="Issues"
      columns={[{ id: "todo", name: "To do", cards }]}
      nameOf={({ id }) => id}
      onOpen={() => {}}
      onMove={async () => true}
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
    expect(scrollIntoView.mock.contexts.at(-1)).toBe(document.activeElement);
  }
  expect(scrollIntoView).toHaveBeenCalledTimes(cards.length - 1);
  await user.keyboard("{Escape}");
  expect(news.textContent).toContain("put back in To do, 1 of 60");
  expect(document.activeElement?.textContent).toBe("Issue 0");
  expect(scrollIntoView).toHaveBeenCalledTimes(cards.length);
  expect(scrollIntoView.mock.contexts.at(-1)).toBe(document.activeElement);
});

test("whoever asks for earlier cards by key goes on at the first card, also when it stays the first", async () => {
  const boardOf = (ids: string[], earlier?: EarlierCards) => (
    <CardBoard
      label="Issues"
      columns={[{ id: "done", name: "Done", cards: ids.map(card), earlier }]}
      nameOf={({ id }) => id}
      onOpen={() => {}}
      onMove={async () => true}
    >
      {({ id }) => id}
    </CardBoard>
  );
  const { rerender } = render(boardOf(["new"], { count: 2, until: "Monday" }));
  await userEvent.setup().tab();
  await userEvent.setup().keyboard("{Enter}");
  rerender(boardOf(["new", "old", "older"]));
  expect(document.activeElement?.textContent).toBe("new");
});

/** As the window shows it each time it has asked again what everybody did. */
function showBoard(onMove: (id: string, column: string, rank: number) => Promise<void>) {
  const boardOf = (columns: BoardColumn<BoardCard>[]) => (
    <CardBoard
      label="Deals"
      columns={columns}
      nameOf={({ id }) => id}
      onOpen={() => {}}
      onMove={({ id }, { column, rank }) => onMove(id, column, rank).then(() => true)}
    >
      {({ id }) => id}
    </CardBoard>
  );
  const columnsOf = (todo: string, done: string) =>
    Object.entries({ todo, done }).map(([id, ids]) => ({
      id,
      name: id,
      cards: [...ids].map((one) => card(one, one.charCodeAt(0))),
    }));
  const { rerender } = render(boardOf(columnsOf("abcde", "z")));
  return {
    user: userEvent.setup(),
    focus: (id: string) => act(() => screen.getByRole("button", { name: id }).focus()),
    others: (todo: string, done: string) => rerender(boardOf(columnsOf(todo, done))),
    todo: () => within(screen.getByRole("region", { name: "todo" })).getByRole("list").textContent,
  };
}

test.each([
  ["as it was picked up", " ", "bcde"],
  ["moved by a step", " {ArrowDown}", "bdce"],
])(
  "a held card, %s, stays between its neighbours while others move theirs",
  async (_name, keys, expected) => {
    const board = showBoard(async () => {});
    board.focus("c");
    await board.user.keyboard(keys);
    board.others("bcde", "az");
    expect(board.todo()).toBe(expected);
  },
);

test("a card that is brought back at once arrives where it was, after its first move", async () => {
  const first = Promise.withResolvers<void>();
  const onMove = vi.fn(() => first.promise);
  const board = showBoard(onMove);
  board.focus("b");
  await board.user.keyboard(" {ArrowDown} ");
  await board.user.keyboard(" {ArrowUp} ");
  expect(board.todo()).toBe("abcde");
  expect(onMove).toHaveBeenCalledTimes(1);
  await act(async () => first.resolve());
  expect(onMove.mock.lastCall).toEqual(["b", "todo", 98]);
});

test("whoever holds a card hears what others do to it, and picks up the next one when it is taken away", async () => {
  const onMove = vi.fn(async () => {});
  const board = showBoard(onMove);
  board.focus("b");
  await board.user.keyboard(" {ArrowRight}");
  board.others("acde", "bz");
  board.others("acde", "z");
  expect(toasts.get().map(({ text }) => text)).toEqual([
    "b is in “done” now.",
    "b is no longer on this board.",
  ]);
  expect(document.activeElement?.textContent).toBe("z");
  await board.user.keyboard(" ");
  expect(screen.getByRole("status").textContent).toBe("z, picked up from done, 1 of 1");
  expect(onMove).not.toHaveBeenCalled();
});

test("a card that others move keeps the focus, scrolls nothing, and takes no focus that it hasn't", () => {
  const board = showBoard(async () => {});
  board.focus("b");
  const focus = vi.spyOn(HTMLElement.prototype, "focus");
  board.others("acde", "bz");
  expect(document.activeElement?.textContent).toBe("b");
  expect(focus.mock.calls).toEqual([[{ preventScroll: true }]]);
  focus.mockRestore();
  act(() => (document.activeElement as HTMLElement).blur());
  board.others("abcde", "z");
  expect(document.activeElement).toBe(document.body);
});
