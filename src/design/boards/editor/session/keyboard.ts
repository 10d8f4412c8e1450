/*
 * Turns key presses and the browser's undo and redo input events into changes of the board's
 * document, its selection and the chosen tool. Both listeners sit on the window and first step
 * back when the event comes from an element that needs its keys itself. A key then goes through
 * the command keys, the arrows, removing, escape and Enter, and last the letters of the tools. The
 * listeners stay until the returned function is called.
 */
import {
  duplicateLayers,
  groupLayers,
  moveLayers,
  ungroupLayers,
} from "../../../../lib/design/layers/index.ts";
import type { BoardDocument } from "./boardDocument.ts";
import type { BoardPointer } from "./pointer.ts";
import type { BoardTool, Selection } from "./selection.ts";

export const BOARD_TOOLS = [
  ["select", "Select", "v"],
  ["frame", "Frame", "f"],
  ["rect", "Rectangle", "r"],
  ["ellipse", "Ellipse", "o"],
  ["line", "Line", "l"],
  ["text", "Text", "t"],
] as const satisfies readonly (readonly [BoardTool, label: string, key: string])[];

const ARROWS: Record<string, readonly [x: number, y: number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};
const FAR = 10;

/** Keys in these are typed there, or move through a list. Those of a colour or a check box are the board's. */
const OWN_KEYS =
  "input:not([type=color], [type=checkbox]), textarea, select, [contenteditable], [role=menu], [role=listbox], [role=dialog], [role=alertdialog]";
const PRESSED_BY_ENTER = "button, a, input";

const isWithin = ({ target }: Event, selector: string): boolean =>
  target instanceof Element && target.closest(selector) !== null;

/** The editor's keys, wherever in the window the focus is. */
export function listenToKeys(
  document: BoardDocument,
  selection: Selection,
  { drawInMiddle }: Pick<BoardPointer, "drawInMiddle">,
): () => void {
  const withCommand: Record<string, (shift: boolean) => void> = {
    z: (shift) => (shift ? document.redo() : document.undo()),
    y: () => document.redo(),
    a: () =>
      selection.set(
        document
          .layers()
          .filter(({ hidden }) => !hidden)
          .map(({ id }) => id),
      ),
  };
  const withSelection: Record<string, (shift: boolean) => void> = {
    d: () => {
      const { nodes, ids } = duplicateLayers(document.layers(), selection.ids());
      // The copies are selected only if the document took them; otherwise the selection would name
      // layers that don't exist.
      if (document.commit(nodes)) selection.set(ids);
    },
    g: (shift) => document.commit((shift ? ungroupLayers : groupLayers)(document.layers(), selection.ids())),
  };
  const remove = () => {
    const ids = new Set(selection.ids());
    // Locked layers stay even when they are selected, though the selection is let go as a whole.
    document.commit(document.layers().filter(({ id, locked }) => locked || !ids.has(id)));
    selection.clear();
  };

  /** Answers whether the key was one of the editor's that the browser must not use as well. */
  const handle = (event: KeyboardEvent): boolean => {
    const { shiftKey } = event;
    const key = event.key.toLowerCase();
    const hasSelection = selection.ids().length > 0;
    if (event.metaKey || event.ctrlKey) {
      // Without a selection, the keys for copying and grouping are left to the browser.
      const run = withCommand[key] ?? (hasSelection ? withSelection[key] : undefined);
      run?.(shiftKey);
      return run !== undefined;
    }
    const arrow = ARROWS[event.key];
    if (arrow && hasSelection) {
      const step = shiftKey ? FAR : 1;
      document.commit(moveLayers(document.layers(), selection.ids(), arrow[0] * step, arrow[1] * step));
      return true;
    }
    if ((key === "backspace" || key === "delete") && hasSelection) remove();
    else if (key === "escape") selection.clear();
    else if (key === "enter" && selection.get().tool !== "select") {
      // A focused button or link keeps its Enter, and a key held down draws no further layers.
      if (event.repeat || isWithin(event, PRESSED_BY_ENTER)) return false;
      drawInMiddle();
      return true;
    }
    const tool = BOARD_TOOLS.find(([, , letter]) => letter === key);
    // Answers false all the same, as the browser may have the letter too. Shift makes no
    // difference, since the key was put in lower case.
    if (tool) selection.use(tool[0]);
    return false;
  };
  const onBoardKeyDown = (event: KeyboardEvent) => {
    // Something nearer to the focus may have used the key already, and it must not act twice.
    const isTaken = event.defaultPrevented || event.altKey;
    if (isTaken || isWithin(event, OWN_KEYS)) return;
    if (handle(event)) event.preventDefault();
  };
  /** From the window's Edit menu. */
  const onMenuCommand = (event: InputEvent) => {
    // A text field undoes its own typing.
    if (isWithin(event, OWN_KEYS)) return;
    if (event.inputType === "historyUndo") document.undo();
    else if (event.inputType === "historyRedo") document.redo();
    else return;
    event.preventDefault();
  };
  window.addEventListener("keydown", onBoardKeyDown);
  window.addEventListener("beforeinput", onMenuCommand);
  return () => {
    window.removeEventListener("keydown", onBoardKeyDown);
    window.removeEventListener("beforeinput", onMenuCommand);
  };
}
