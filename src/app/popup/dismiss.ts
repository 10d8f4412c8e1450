/**
 * What is open above the page, in the order in which it opened, and what closes it.
 *
 * One press or key can concern several layers (a dropdown in a dialog): a press closes everything above
 * the layer that it landed in, and Escape closes the topmost layer only.
 */
import { type RefObject, useEffect, useLayoutEffect, useRef } from "react";

interface Layer {
  contains(target: Node): boolean;
  close(reason: "press" | "escape" | "blur"): void;
}

const layers: Layer[] = [];

export function openLayer(layer: Layer): () => void {
  if (layers.length === 0) listen("add");
  layers.push(layer);
  return () => {
    const place = layers.indexOf(layer);
    if (place < 0) return;
    layers.splice(place, 1);
    if (layers.length === 0) listen("remove");
  };
}

function listen(change: "add" | "remove"): void {
  const apply = change === "add" ? "addEventListener" : "removeEventListener";
  document[apply]("pointerdown", onPress, true);
  document[apply]("keydown", onKey as EventListener, true);
  window[apply]("blur", onBlur);
}

function onPress(event: Event): void {
  const target = event.target;
  const pressed = target instanceof Node ? layers.findLastIndex((layer) => layer.contains(target)) : -1;
  for (const layer of layers.slice(pressed + 1).reverse()) layer.close("press");
}

/** What the code editor opens within itself, and closes first. */
const EDITOR_POPUPS = ":is(.find-widget, .suggest-widget, .parameter-hints-widget).visible";

function onKey(event: KeyboardEvent): void {
  if (event.key !== "Escape") return;
  const editor = event.target instanceof Element ? event.target.closest(".monaco-editor") : null;
  if (editor?.querySelector(EDITOR_POPUPS)) return;
  event.stopPropagation();
  layers.at(-1)?.close("escape");
}

function onBlur(): void {
  for (const layer of [...layers].reverse()) layer.close("blur");
}

/** While a menu is open no strip of the window moves it, so that a press there closes the menu. */
let openMenus = 0;
function markMenuOpen(): void {
  openMenus += 1;
  document.body.classList.add("tw-menu-open");
}
function markMenuClosed(): void {
  openMenus = Math.max(0, openMenus - 1);
  if (openMenus === 0) document.body.classList.remove("tw-menu-open");
}

type ElementRef = RefObject<Element | null>;

/** Closes a popup on a press outside the elements, on Escape, and when the window loses the focus. */
export function useDismiss(open: boolean, onClose: () => void, ...elements: ElementRef[]): void {
  const latest = useLatest({ onClose, elements });
  useEffect(() => {
    if (!open) return;
    markMenuOpen();
    const closeLayer = openLayer({
      contains: (target) => latest.current.elements.some((element) => element.current?.contains(target)),
      close: () => latest.current.onClose(),
    });
    return () => {
      closeLayer();
      markMenuClosed();
    };
  }, [open, latest]);
}

export function useLatest<T>(value: T): RefObject<T> {
  const latest = useRef(value);
  useLayoutEffect(() => {
    latest.current = value;
  });
  return latest;
}

/** Nothing happens behind a dialog, where nobody would see it. `yielding`: so many make way for what is to happen. */
export const isCoveredByDialog = (yielding = 0): boolean =>
  document.querySelectorAll('[aria-modal="true"]').length > yielding;

/** Called after a dialog has come or gone. */
export function onDialogsChange(listener: () => void): () => void {
  // Dialogs lie in the body itself.
  const observer = new MutationObserver(listener);
  observer.observe(document.body, { childList: true });
  return () => observer.disconnect();
}

/** Hears F1 and the keys with Control or Command, wherever the focus is. `early`: before the focused part does. */
export function onCommandKey(
  act: (event: KeyboardEvent) => void,
  { early = false, yielding = (): number => 0 } = {},
): () => void {
  const onKey = (event: KeyboardEvent) => {
    const isCommand = event.metaKey || event.ctrlKey || event.key === "F1";
    if (isCommand && !isCoveredByDialog(yielding())) act(event);
  };
  window.addEventListener("keydown", onKey, early);
  return () => window.removeEventListener("keydown", onKey, early);
}

/**
 * Moves the focus with the next frame, when what was just asked for is on the screen. Whoever has opened a dialog
 * meanwhile, such as the palette, goes on writing there.
 */
export function focusNextFrame(focus: () => void): void {
  const covered = isCoveredByDialog();
  requestAnimationFrame(() => {
    if (covered || !isCoveredByDialog()) focus();
  });
}
