import { type RefObject, useEffect, useRef } from "react";

/** Pixels from the end within which the view follows new text. */
const FOLLOW_DISTANCE = 60;

interface FollowEnd {
  scroller: RefObject<HTMLDivElement | null>;
  content: RefObject<HTMLDivElement | null>;
  onScroll(): void;
}

/** Keeps the newest text in view, unless the user went up to read. An answer that begins brings the end back. */
export function useFollowEnd(isAnswering: boolean): FollowEnd {
  const scroller = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const isFollowing = useRef(true);
  const lastTop = useRef(0);
  useEffect(() => {
    const follow = () => {
      const element = scroller.current;
      if (element && isFollowing.current) element.scrollTop = element.scrollHeight;
    };
    if (isAnswering) isFollowing.current = true;
    follow();
    const watcher = new ResizeObserver(follow);
    if (content.current) watcher.observe(content.current);
    if (scroller.current) watcher.observe(scroller.current);
    return () => watcher.disconnect();
  }, [isAnswering]);
  return {
    scroller,
    content,
    onScroll() {
      const element = scroller.current;
      if (!element) return;
      const { scrollTop, scrollHeight, clientHeight } = element;
      if (scrollHeight - scrollTop - clientHeight < FOLLOW_DISTANCE) isFollowing.current = true;
      else if (scrollTop < lastTop.current) isFollowing.current = false;
      lastTop.current = scrollTop;
    },
  };
}
