/*
 * Draws a text with its empty lines folded and counts the lines that lie below the visible part of
 * its scrolling field. The count is taken anew when the text, the field's size or the scroll
 * position changes, and while it is above zero a button scrolls further down.
 */
import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { foldEmptyLines } from "../../lib/foldEmptyLines.ts";
import "./agreedText.css";

interface Props {
  text: string;
  className?: string;
  draw?(text: string): ReactNode;
}

/** A text that somebody is about to agree to: nothing of it can hide behind empty lines, or below the field's edge. */
export function AgreedText({ text, className = "", draw = (shown) => shown }: Props) {
  const field = useRef<HTMLDivElement>(null);
  const [below, setBelow] = useState(0);
  const measure = () => {
    const { scrollHeight = 0, scrollTop = 0, clientHeight = 0 } = field.current ?? {};
    const line = field.current ? Number.parseFloat(getComputedStyle(field.current).lineHeight) : 0;
    // With a content height of 400, scrolled by 100 in a field of 120 with lines of 20, 180 / 20
    // gives 9 lines. A line height such as "normal" parses to NaN, and 18 stands in for it.
    setBelow(Math.round((scrollHeight - scrollTop - clientHeight) / (line || 18)));
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: another text has another height
  useLayoutEffect(() => {
    measure();
    // Where there is no ResizeObserver, the count still follows the text and scrolling.
    if (!field.current || typeof ResizeObserver === "undefined") return;
    const observer = new ResizeObserver(measure);
    observer.observe(field.current);
    return () => observer.disconnect();
  }, [text]);
  // Four fifths of the field's height, so that the last lines read stay in view.
  const showMore = () => field.current?.scrollBy({ top: field.current.clientHeight * 0.8 });
  return (
    <div className="agreed-text">
      <div ref={field} className={`agreed-field selectable ${className}`} onScroll={measure}>
        {draw(foldEmptyLines(text))}
      </div>
      {below > 0 && (
        <button type="button" className="agreed-more" onClick={showMore}>
          {below === 1 ? "1 more line below" : `${below} more lines below`}
        </button>
      )}
    </div>
  );
}
