import { defaultRangeExtractor, type Range } from "@tanstack/react-virtual";
import { type RefObject, useCallback, useEffect, useRef } from "react";

/** Place in the list of the entry that holds the node. */
function entryOf(scroller: HTMLElement | null, node: Node | null | undefined): number | null {
  if (!node || !scroller?.contains(node)) return null;
  const element = node instanceof Element ? node : node.parentElement;
  const index = element?.closest<HTMLElement>("[data-index]")?.dataset.index;
  return index === undefined ? null : Number(index);
}

/**
 * Entries far from the screen are taken out of the page, but not those that the user holds: selected text
 * would be lost from under the pointer, and a field with the focus would forget the key that is pressed.
 */
export function useKeptEntries(scroller: RefObject<HTMLElement | null>): (range: Range) => number[] {
  const selected = useRef<[first: number, last: number] | null>(null);
  useEffect(() => {
    const onSelect = () => {
      const selection = document.getSelection();
      const ends = selection?.isCollapsed
        ? []
        : [selection?.anchorNode, selection?.focusNode].map((node) => entryOf(scroller.current, node));
      const [a, b] = ends;
      selected.current =
        typeof a === "number" && typeof b === "number" ? [Math.min(a, b), Math.max(a, b)] : null;
    };
    document.addEventListener("selectionchange", onSelect);
    return () => document.removeEventListener("selectionchange", onSelect);
  }, [scroller]);

  return useCallback(
    (range: Range) => {
      const shown = defaultRangeExtractor(range);
      const focused = entryOf(scroller.current, document.activeElement);
      const kept = new Set(shown);
      if (focused !== null && focused < range.count) kept.add(focused);
      const [first, last] = selected.current ?? [0, -1];
      for (let index = first; index <= Math.min(last, range.count - 1); index++) kept.add(index);
      return kept.size === shown.length ? shown : [...kept].sort((a, b) => a - b);
    },
    [scroller],
  );
}
