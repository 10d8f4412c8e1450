// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import {
  hasDraggedPaths,
  readDraggedPaths,
  registerDropZone,
  setDraggedPaths,
  startPathDrag,
} from "./index.ts";

/**
 * Emptied by `splice(0)` as it is run, so a test may unregister its zones early without
 * `afterEach` doing it again.
 */
const cleanups: (() => void)[] = [];
beforeEach(() => {
  // Takes the place of the shell's bridge; a file named "unknown" has no path.
  Object.assign(globalThis, {
    tarnwick: { pathForFile: (file: File) => (file.name === "unknown" ? "" : `/x/${file.name}`) },
  });
});
afterEach(() => {
  for (const cleanup of cleanups.splice(0)) cleanup();
  document.body.replaceChildren();
  localStorage.clear();
});

function addZone(left: number, width: number) {
  const element = document.createElement("section");
  // jsdom does no layout and would report empty rectangles. Zones span 0 to 100 vertically, so
  // events at y 10 fall inside.
  element.getBoundingClientRect = () => new DOMRect(left, 0, width, 100);
  document.body.append(element);
  const handler = vi.fn();
  cleanups.push(registerDropZone(element, handler));
  return { element, handler };
}

/**
 * Fields such as `dataTransfer` are defined on the finished event, because the MouseEvent
 * constructor ignores them.
 */
const fire = (type: string, x: number, more: object = {}) => {
  const event = new MouseEvent(type, { clientX: x, clientY: 10, bubbles: true, cancelable: true });
  Object.defineProperties(
    event,
    Object.fromEntries(Object.entries(more).map(([key, value]) => [key, { value }])),
  );
  document.body.dispatchEvent(event);
  return event;
};
/**
 * Hands the event straight to `startPathDrag`; the moves and releases that follow go through
 * `fire`.
 */
const press = (x: number) =>
  startPathDrag(
    new MouseEvent("pointerdown", { clientX: x, clientY: 10 }) as PointerEvent,
    ["/r/a.ts"],
    "a.ts",
  );
const drop = (x: number, ...names: string[]) =>
  fire("drop", x, { dataTransfer: { types: ["Files"], files: names.map((name) => new File([], name)) } });

it("gives dropped files to the smallest zone under the pointer", () => {
  const outer = addZone(0, 200);
  const inner = addZone(50, 50);
  // Has no width, so it must not win as the smallest zone although it starts right at the pointer.
  addZone(60, 0);
  const { defaultPrevented } = fire("dragover", 60, { dataTransfer: { types: ["Files"] } });
  // At x 60 the pointer is within both outer (0 to 200) and inner (50 to 100); only the smaller
  // one is marked.
  expect([defaultPrevented, inner.element.className, outer.element.className]).toEqual([
    true,
    "is-drop-hover",
    "",
  ]);
  drop(60, "a b.txt", "unknown");
  // The file without a path is missing from the paths but still among the files.
  expect(inner.handler).toHaveBeenCalledWith(["/x/a b.txt"], [expect.any(File), expect.any(File)]);
  expect([outer.handler.mock.calls.length, inner.element.className]).toEqual([0, ""]);
  // Outside all zones the event is left to others; the same holds below once the zones are
  // unregistered.
  expect(drop(500, "a.txt").defaultPrevented).toBe(false);
  for (const cleanup of cleanups.splice(0)) cleanup();
  expect(drop(60, "a.txt").defaultPrevented).toBe(false);
});

it("drags paths within the window, and leaves a plain click alone", () => {
  const zone = addZone(100, 100);
  const clicked = vi.fn();
  document.body.addEventListener("click", clicked, { once: true });
  press(0);
  // Three pixels are too few to begin a drag, so the click gets through.
  fire("pointermove", 3);
  fire("pointerup", 3);
  fire("click", 3);
  expect([clicked.mock.calls.length, zone.handler.mock.calls.length]).toEqual([1, 0]);

  press(0);
  fire("pointermove", 150);
  expect(document.querySelector(".drag-ghost")?.textContent).toBe("a.ts");
  // Three endings arrive for one drag, and the zone must still get the paths exactly once.
  fire("pointercancel", 150);
  fire("mouseup", 150);
  fire("pointerup", 150);
  expect(zone.handler.mock.calls).toEqual([[["/r/a.ts"]]]);
  // The click that follows a drag is suppressed, so that letting go doesn't also activate
  // something.
  expect(fire("click", 150).defaultPrevented).toBe(true);
  expect([document.querySelector(".drag-ghost"), document.body.className]).toEqual([null, ""]);
});

it("reads paths from the data of a drag", () => {
  const data = new Map<string, string>();
  const transfer = {
    setData: (type: string, value: string) => data.set(type, value),
    getData: (type: string) => data.get(type) ?? "",
    // A getter, so that `types` follows what has been set meanwhile.
    get types() {
      return [...data.keys()];
    },
  } as unknown as DataTransfer;
  expect([hasDraggedPaths(transfer), readDraggedPaths(transfer)]).toEqual([false, []]);
  // "100%" is no valid escape and comes back as it stands; the blank lines are dropped.
  data.set("text/uri-list", "file:///tmp/my%20file\r\nfile:///tmp/100%\r\n\r\n");
  expect(readDraggedPaths(transfer)).toEqual(["/tmp/my file", "/tmp/100%"]);
  // Paths set by the window itself return unchanged: "%20" in a name isn't decoded to a space.
  setDraggedPaths(transfer, ["/a b", "/c%20d"]);
  expect([hasDraggedPaths(transfer), readDraggedPaths(transfer)]).toEqual([true, ["/a b", "/c%20d"]]);
});

it("shows the newest eight drag messages when asked to", () => {
  press(1);
  expect(document.getElementById("tw-drag-dbg")).toBeNull();
  localStorage.setItem("tarnwick.dragdbg", "1");
  // Ten presses, of which the last, at x 9, stands on top. No zones are left, since `afterEach`
  // has unregistered those of earlier tests.
  for (let x = 0; x < 10; x++) press(x);
  const lines = document.getElementById("tw-drag-dbg")?.textContent?.split("\n") ?? [];
  expect([lines.length, lines[0]]).toEqual([
    8,
    expect.stringMatching(/^\d\d:\d\d:\d\d\.\d{3} down @9,10 zones=0 "a.ts"$/),
  ]);
});
