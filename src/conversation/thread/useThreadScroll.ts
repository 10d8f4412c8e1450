/** The scrolling of a thread: which entries are drawn, and where the view stands while they come and change. */
import { useVirtualizer, type Virtualizer } from "@tanstack/react-virtual";
import { type RefObject, useCallback, useLayoutEffect, useRef, useState } from "react";
import { useKeptEntries } from "./keptEntries.ts";

/** Pixels from the end within which the view follows new content. */
const FOLLOW_DISTANCE = 80;
/** Room above the first entry. */
const STREAM_PADDING = 16;
export const PROMPT_GAP = 8;

type ThreadVirtualizer = Virtualizer<HTMLElement, Element>;

export interface ThreadScroll {
  scroller: RefObject<HTMLElement | null>;
  /** Everything that scrolls. */
  content: RefObject<HTMLDivElement | null>;
  virtualizer: ThreadVirtualizer;
  isAtEnd: boolean;
  onScroll(): void;
  scrollToEnd(): void;
  /** Leaves the end alone from now on, until the user scrolls there. */
  stopFollowing(): void;
}

/**
 * `estimateHeight` tells the pixels of an entry that has not been drawn yet. With the anchor "end" the view keeps
 * its place while entries come in before the first one.
 */
export function useThreadScroll<Item extends { key: string }>(
  items: readonly Item[],
  estimateHeight: (item: Item) => number,
  anchorTo: "start" | "end" = "start",
): ThreadScroll {
  const scroller = useRef<HTMLElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const isFollowing = useRef(true);
  const [isAtEnd, setAtEnd] = useState(true);
  // Read while this render is measured: the keys of the render before would get the heights of the new entries.
  const latest = useRef(items);
  latest.current = items;
  const withKept = useKeptEntries(scroller);
  const scrollToEnd = useCallback(() => {
    const element = scroller.current;
    isFollowing.current = true;
    if (element) element.scrollTop = element.scrollHeight;
  }, []);
  const follow = useCallback(() => {
    if (isFollowing.current) scrollToEnd();
  }, [scrollToEnd]);
  const virtualizer = useVirtualizer<HTMLElement, Element>({
    count: items.length,
    getScrollElement: () => scroller.current,
    getItemKey: useCallback((index: number) => latest.current[index]?.key ?? index, []),
    estimateSize: (index) => estimateHeight(items[index] as Item),
    rangeExtractor: withKept,
    overscan: 4,
    gap: 12,
    paddingStart: STREAM_PADDING,
    // A thread opens at its end.
    initialOffset: Number.MAX_SAFE_INTEGER,
    anchorTo,
  });

  const lastTop = useRef(0);
  const onScroll = useCallback(() => {
    const element = scroller.current;
    if (!element) return;
    const { scrollTop } = element;
    const distance = element.scrollHeight - scrollTop - element.clientHeight;
    // Far from the end without having gone up: more has come since the last frame, and following goes on.
    if (distance < FOLLOW_DISTANCE) isFollowing.current = true;
    else if (scrollTop < lastTop.current) isFollowing.current = false;
    lastTop.current = scrollTop;
    setAtEnd(isFollowing.current || distance < FOLLOW_DISTANCE);
  }, []);

  useLayoutEffect(() => {
    follow();
    const watcher = new ResizeObserver(follow);
    if (content.current) watcher.observe(content.current);
    if (scroller.current) watcher.observe(scroller.current);
    return () => watcher.disconnect();
  }, [follow]);

  return {
    scroller,
    content,
    virtualizer,
    isAtEnd,
    onScroll,
    scrollToEnd,
    stopFollowing: useCallback(() => {
      isFollowing.current = false;
    }, []),
  };
}
