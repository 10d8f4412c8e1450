import { useCallback } from "react";
import { useLatest } from "../../app/popup/dismiss.ts";
import { buildFindItems, type FindMatch } from "../find/findItems.ts";
import { textRangesOf } from "../find/textRanges.ts";
import type { ThreadItem } from "./threadItems.ts";
import type { ThreadScroll } from "./useThreadScroll.ts";

/** The words themselves where they are drawn as they are written, else the element that holds them. */
function boxOf(element: Element, { start, end, nodeId }: FindMatch, items: readonly ThreadItem[]): DOMRect {
  const text = buildFindItems(items.map(({ turn }) => turn)).find(({ id }) => id === nodeId)?.text ?? "";
  const words = text.slice(start, end);
  const nth = text.slice(0, start).split(words).length - 1;
  const ranges = textRangesOf(element, words);
  return (ranges[nth] ?? ranges[0] ?? element).getBoundingClientRect();
}

/** Brings the entry of a match to the middle of the stream. */
export function useReveal(
  items: readonly ThreadItem[],
  { scroller, virtualizer, stopFollowing }: ThreadScroll,
): (match: FindMatch) => void {
  const latest = useLatest(items);
  return useCallback(
    (match) => {
      const entry = latest.current.findIndex(({ key }) => key === match.nodeId || key === match.groupId);
      if (entry === -1) return;
      stopFollowing();
      const centre = () => {
        const stream = scroller.current;
        const element = stream?.querySelector(`[data-tw-find="${CSS.escape(match.nodeId)}"]`);
        if (!stream || !element) return;
        const view = stream.getBoundingClientRect();
        const box = boxOf(element, match, latest.current);
        stream.scrollTop += box.top - view.top - view.height / 2 + box.height / 2;
      };
      virtualizer.scrollToIndex(entry, { align: "center", onSettled: centre });
    },
    [latest, scroller, virtualizer, stopFollowing],
  );
}
