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
    if (selection?.type !== "Range") selection?.removeAllRanges();
    follow();
  };
  // The event that tells of a caret elsewhere comes first.
  const watcher = new ResizeObserver(() => setTimeout(dropWhenLost));
  document.addEventListener("selectionchange", follow);
}

/** The field or the block of text, whose size ends with it. */
function placeOfCaret(): Element | null {
  const field = document.activeElement?.closest("input, textarea, [contenteditable]");
  const node = field ?? getSelection()?.anchorNode;
  let element = node instanceof Element ? node : (node?.parentElement ?? null);
  while (element?.clientWidth === 0) element = element.parentElement;
  return element;
}
