import { useCallback } from "react";
import { useLatest } from "../../app/popup/dismiss.ts";
import type { FindMatch } from "../find/findItems.ts";
import { textRangesOf } from "../find/textRanges.ts";
import type { ThreadItem } from "../state/threadItems.ts";
import type { ThreadScroll } from "./useThreadScroll.ts";

/** The words themselves where they are drawn as they are written, else the element that holds them. */
function placeOf(element: Element, { start, end, text }: FindMatch): Element | Range {
  const words = text.slice(start, end);
  const nth = text.slice(0, start).split(words).length - 1;
  const ranges = textRangesOf(element, words);
  return ranges[nth] ?? ranges[0] ?? element;
}

/** Scrolls a box so that the place stands in its middle. */
function centreIn(box: Element, place: Element | Range): void {
  const view = box.getBoundingClientRect();
  const { top, height } = place.getBoundingClientRect();
  box.scrollTop += top - view.top - view.height / 2 + height / 2;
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
        const place = placeOf(element, match);
        const holder = place instanceof Range ? place.startContainer.parentElement : null;
        // The output of a command scrolls in a box of its own.
        const output = holder?.closest(".terminal-output");
        if (output) centreIn(output, place);
        centreIn(stream, place);
      };
      virtualizer.scrollToIndex(entry, { align: "center", onSettled: centre });
    },
    [latest, scroller, virtualizer, stopFollowing],
  );
}
