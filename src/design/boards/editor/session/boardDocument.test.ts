/*
 * Checks the editing state of one board with no server behind it: what drags, typing, undo and the
 * layer limit do to the layers and the history. Each test builds a fresh document through `open`
 * and plays the user's calls on it. Where others edit meanwhile, their change is worked out with
 * `boardFormat.apply` and handed in through `receive`, as a live connection would do.
 */
import { afterEach, expect, test, vi } from "vitest";
import { createLayer, type Layers, moveLayers } from "../../../../lib/design/layers/index.ts";
import { createBoardDocument } from "./boardDocument.ts";
import { boardFormat } from "./boardFormat.ts";

afterEach(() => void vi.useRealTimers());

const layer = (id: string, x = 0) => ({ ...createLayer("rect", x, 0), id });
const open = (nodes: Layers) => {
  const refused = vi.fn();
  const start = { nodes, title: "Board", background: "#FFFFFF" };
  return { refused, document: createBoardDocument({ start, onEdit: () => {}, onRefuse: refused }) };
};
const places = (layers: Layers) => Object.fromEntries(layers.map(({ id, x }) => [id, x]));

test("what others do during a drag stays, and isn't taken back with it", () => {
  const { document } = open([layer("mine")]);
  document.startDrag();
  document.drag((start) => moveLayers(start, ["mine"], 10, 0));
  const theirs = { ops: [{ op: "layer", layer: layer("theirs", 5) }] };
  // `receive` needs both: the resulting board becomes the present, while the change itself is
  // replayed on the past states and on the layers the drag began with.
  document.receive(boardFormat.apply(document.content(), theirs), theirs);
  // A move counts from the start of the drag, not from the last frame, so 10 and then 20 end at
  // 20, not 30.
  document.drag((start) => moveLayers(start, ["mine"], 20, 0));
  document.endDrag();
  expect(places(document.layers())).toEqual({ mine: 20, theirs: 5 });
  document.undo();
  expect(places(document.layers())).toEqual({ mine: 0, theirs: 5 });
  document.redo();
  expect(places(document.layers())).toEqual({ mine: 20, theirs: 5 });
});

test("a press that moves nothing is no step back, even when others edit meanwhile", () => {
  const { document } = open([layer("mine")]);
  document.startDrag();
  const theirs = { ops: [{ op: "layer", layer: layer("theirs") }] };
  document.receive(boardFormat.apply(document.content(), theirs), theirs);
  document.endDrag();
  expect(document.get().history.past).toEqual([]);
});

test("typing in one field is one step back until there is a pause", () => {
  vi.useFakeTimers();
  const { document } = open([layer("a")]);
  const type = (x: number) => document.commit([layer("a", x)], "a x");
  type(1);
  type(12);
  // Longer than the 1000 ms that join edits of one key, so 1 and 12 share a step and 123 gets its
  // own.
  vi.advanceTimersByTime(2000);
  type(123);
  document.undo();
  expect(places(document.layers())).toEqual({ a: 12 });
  document.undo();
  expect(places(document.layers())).toEqual({ a: 0 });
});

test("the 501st layer is refused with a reason", () => {
  const { document, refused } = open(Array.from({ length: 500 }, (_, index) => layer(`l${index}`)));
  // Refused only because it also grows the board: a board already over the limit can still be
  // edited or thinned out.
  expect(document.commit([...document.layers(), layer("new")])).toBe(false);
  expect(document.layers()).toHaveLength(500);
  expect(refused).toHaveBeenCalledWith("A board holds at most 500 layers. Delete some first.");
});
