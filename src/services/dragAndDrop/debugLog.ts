/*
 * Writes timed lines, newest first, into a box on the page while the stored switch is "1".
 */
import { readStorage } from "../localStore.ts";

const SWITCH_KEY = "tarnwick.dragdbg";
const BOX_ID = "tw-drag-dbg";
const MAX_LINES = 8;

/** Shows how drags go, on screen: a console can't be watched while dragging. */
export function logDragDebug(message: string): void {
  if (readStorage(SWITCH_KEY) !== "1") return;
  const box = document.getElementById(BOX_ID) ?? createBox();
  const time = new Date().toISOString().slice(11, 23);
  // Seven older lines and the new one make eight.
  const older = (box.textContent ?? "").split("\n").slice(0, MAX_LINES - 1);
  box.textContent = [`${time} ${message}`, ...older].join("\n");
}

function createBox(): HTMLElement {
  const box = document.createElement("div");
  box.id = BOX_ID;
  // Without `pointer-events:none` the box would itself become the target of drags that pass over
  // it.
  box.style.cssText =
    "position:fixed;left:0;bottom:0;z-index:2147483647;pointer-events:none;white-space:pre;font:11px monospace;padding:4px;background:var(--panel);color:var(--text)";
  document.body.append(box);
  return box;
}
