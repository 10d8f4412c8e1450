/**
 * A row that is deleted takes the focus of its buttons with it, and so does a button that is switched off. Who works
 * with keys then goes on where that was: at what has come in its place, or at the button once it can be pressed again.
 */

/** Whoever moves the focus on by themselves has done it by then. */
const PATIENCE_MS = 100;
/** Most buttons are switched off only while they are at work. */
const WORK_MS = 1000;
const PRESSABLE = "a, button, summary, [role='button'], [role='tab'], [role='menuitem']";

/** Where the focus is, or was when it got lost. */
let place: Place | undefined;
/** Parts of the page that can have the focus only because something in them has lost it. */
const standIns = new WeakSet<Element>();
let timer: ReturnType<typeof setTimeout> | undefined;
let isByKeys = false;
let isKeyDown = false;

/** Nothing has the focus, or only what keeps its place. */
export function isFocusLost(): boolean {
  const { activeElement, body } = document;
  return activeElement === null || activeElement === body || standIns.has(activeElement);
}

/**
 * For buttons beside a text that is written on after a click: they go or are switched off, and the focus with them. Only
 * this event comes also when one is off already.
 */
export const leaveFocus = (pointerDown: { preventDefault(): void }): void => pointerDown.preventDefault();

/** Answers what gives the focus back to whoever has it now. */
export function rememberFocus(): () => void {
  const { activeElement } = document;
  if (!(activeElement instanceof HTMLElement)) return () => {};
  const before = new Place(activeElement);
  return () => {
    before.update();
    goTo(before);
    if (before.canTakeFocus()) before.element?.focus({ preventScroll: true });
    else moveOnSoon();
  };
}

/** What has the focus may go: its successor is still to come, and takes the focus by itself. */
export function awaitSuccessor(): void {
  clearTimeout(timer);
  place?.end();
  place = undefined;
}

/** For as long as the window is there. */
export function keepFocus(): void {
  const hear = (event: string, note: () => void) => window.addEventListener(event, note, true);
  hear("keydown", () => {
    isByKeys = true;
    isKeyDown = true;
  });
  hear("keyup", () => {
    isKeyDown = false;
  });
  hear("pointerdown", () => {
    isByKeys = false;
  });
  document.addEventListener("focusin", ({ target }) => {
    if (target instanceof HTMLElement && !standIns.has(target)) goTo(new Place(target));
  });
}

function goTo(next: Place): void {
  clearTimeout(timer);
  place?.end();
  place = next;
}

function moveOnSoon(): void {
  clearTimeout(timer);
  timer = setTimeout(moveOn, place?.element?.matches(":disabled") ? WORK_MS : PATIENCE_MS);
}

function moveOn(): void {
  if (!isByKeys || !place?.element || !isFocusLost()) return;
  // A key that is held would press the button again.
  if (isKeyDown) moveOnSoon();
  else if (place.canTakeFocus()) place.element.focus({ preventScroll: true });
  else standInAt(place.hasGone ? place.element : place.element.parentElement);
}

/** Keys go on from there, but press nothing. */
export function standInAt(element: HTMLElement | null): void {
  if (!element) return;
  if (!element.hasAttribute("tabindex")) {
    element.tabIndex = -1;
    standIns.add(element);
  }
  // Around a whole page it would show nothing.
  element.style.outline = element.offsetHeight > innerHeight / 2 ? "none" : "";
  element.focus({ preventScroll: true });
}

/** An element, and what stands in its place once it has gone. */
class Place {
  element: HTMLElement | null;
  hasGone = false;
  readonly #watcher = new MutationObserver((records) => this.#follow(records));

  constructor(element: HTMLElement) {
    this.element = element;
    this.#watch();
  }

  canTakeFocus(): boolean {
    return !this.hasGone && this.element?.matches(":disabled") === false;
  }

  /** Takes notice of what has happened in this very moment. */
  update(): void {
    this.#follow(this.#watcher.takeRecords());
  }

  end(): void {
    this.#watcher.disconnect();
  }

  #watch(): void {
    this.#watcher.disconnect();
    if (!this.element) return;
    this.#watcher.observe(this.element, { attributeFilter: ["disabled"] });
    for (let above = this.element.parentElement; above; above = above.parentElement)
      this.#watcher.observe(above, { childList: true });
  }

  #follow(records: MutationRecord[]): void {
    const isGone = this.element?.isConnected === false;
    if (this.element && isGone) {
      this.element = successorOf(this.element, records);
      this.hasGone = true;
      this.#watch();
    }
    if (this === place && (isGone || records.some(({ type }) => type === "attributes"))) moveOnSoon();
  }
}

/** What has come in place of the part of the page that went away with the element. */
function successorOf(element: HTMLElement, records: readonly MutationRecord[]): HTMLElement | null {
  let around: Node = element;
  let before: Node | null = null;
  for (const { removedNodes, previousSibling, target } of records)
    if ([...removedNodes].some((node) => node.contains(around))) {
      around = target;
      before = previousSibling;
    }
  // Dialogs and menus are parts of the body, and say themselves where the focus goes.
  if (!(around instanceof HTMLElement) || !around.isConnected || around === document.body) return null;
  const isShown = (one: HTMLElement) => one.offsetHeight > 0;
  const children = [...around.children].filter((child) => child instanceof HTMLElement).filter(isShown);
  const isAfter = (child: Node) =>
    !before?.isConnected || (before.compareDocumentPosition(child) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;
  const next = children.find(isAfter) ?? children.at(-1);
  // Whoever presses a key twice means what has gone, not the next one of its kind.
  if (next && !next.matches(PRESSABLE)) return next;
  // A list may stay without its last row.
  return isShown(around) ? around : around.parentElement;
}
