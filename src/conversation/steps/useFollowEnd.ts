import { type RefObject, useLayoutEffect, useRef } from "react";

const NEAR_END = 24;

/** Keeps a small scrolling box at its end while it grows, unless the user has scrolled up in it. */
export function useFollowEnd(following: boolean, content: unknown): RefObject<HTMLDivElement | null> {
  const box = useRef<HTMLDivElement>(null);
  const lastEnd = useRef(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: it moves when the content changes
  useLayoutEffect(() => {
    const element = box.current;
    if (!element || !following) return;
    if (element.scrollTop + element.clientHeight >= lastEnd.current - NEAR_END)
      element.scrollTop = element.scrollHeight;
    lastEnd.current = element.scrollHeight;
  }, [following, content]);
  return box;
}
