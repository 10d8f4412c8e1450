/**
 * When the text or the field with the caret goes away, the browser leaves the caret where that was. In a page without
 * text to select it then seeks a place for it through everything that is there, before each picture.
 */
export function dropLostCarets(): void {
  let place: Element | null = null;
  const follow = () => {
    const next = placeOfCaret();
    if (next === place) return;
    watcher.disconnect();
    place = next;
    if (place) watcher.observe(place);
  };
  const dropWhenLost = () => {
    if (!place || place.checkVisibility()) return;
    const selection = getSelection();
    // The event that tells of a caret elsewhere may be late. Without one, a field loses what is typed.
    const isElsewhere = selection?.type === "Range" || fieldInUse()?.checkVisibility();
    if (!isElsewhere) selection?.removeAllRanges();
    follow();
  };
  const watcher = new ResizeObserver(() => setTimeout(dropWhenLost));
  document.addEventListener("selectionchange", follow);
}

const fieldInUse = () => document.activeElement?.closest("input, textarea, [contenteditable]");

/** The field or the block of text, whose size ends with it. */
function placeOfCaret(): Element | null {
  const node = fieldInUse() ?? getSelection()?.anchorNode;
  let element = node instanceof Element ? node : (node?.parentElement ?? null);
  while (element?.clientWidth === 0) element = element.parentElement;
  return element;
}
