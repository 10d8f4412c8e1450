/*
 * Finds a text in the thread and paints its occurrences with CSS highlights, without changing the
 * DOM. Drawn entries yield real ranges, and the others only a count taken from the text they would
 * show; together these make up the total and the position in it. A step to an entry that isn't
 * drawn asks for it to be drawn, and the resulting DOM change triggers the update that finally
 * scrolls to the hit.
 */
import { type RefObject, useEffect, useRef, useState } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { useLatest } from "../../app/popup/dismiss.ts";
import type { ThreadItem } from "../state/threadItems.ts";
import { drawnTextOf } from "./drawnText.ts";
import { findCounterText, wrapIndex } from "./findItems.ts";
import { findKeys } from "./findKeys.ts";
import { occurrencesOf, textRangesOf } from "./textRanges.ts";
import { useFindFocus } from "./useFindFocus.ts";
import "./findBar.css";

const ALL = "tw-find";
const CURRENT = "tw-find-current";

function paint(ranges: Range[], current: Range | undefined): void {
  // Browsers without named highlights still count and move.
  if (!("highlights" in CSS)) return;
  // Both names are set anew on each call, so ranges from an earlier update don't linger.
  CSS.highlights.set(ALL, new Highlight(...ranges));
  if (current) CSS.highlights.set(CURRENT, new Highlight(current));
  else CSS.highlights.delete(CURRENT);
}

interface Props {
  scroller: RefObject<HTMLElement | null>;
  items: readonly ThreadItem[];
  /** Draws an entry that is far from the screen. */
  showEntry(index: number): void;
  onScrolled(): void;
  /** Lies under the other find bar. */
  covered: boolean;
  onClose(): void;
}

interface Place {
  /** Place of the entry in the thread. */
  entry: number;
  /** Which of the entry's occurrences. */
  nth: number;
}

/**
 * Marks a text wherever the thread shows it. Only entries near the screen are drawn; the others are counted
 * by the text that they would show.
 */
export function HighlightFindBar(props: Props) {
  const { covered, onClose } = props;
  const [query, setQuery] = useState("");
  const field = useRef<HTMLInputElement>(null);
  const bar = useFindFocus();
  const { index, total, step } = useHighlights(query, props);
  useEffect(() => {
    if (covered) return;
    field.current?.focus();
    field.current?.select();
  }, [covered]);
  return (
    <search ref={bar} className="find-bar" inert={covered}>
      <div className="find-box">
        <input
          ref={field}
          value={query}
          placeholder="Highlight in conversation"
          aria-label="Highlight in conversation"
          spellCheck={false}
          autoComplete="off"
          onChange={(event) => setQuery(event.target.value)}
          onKeyDown={findKeys({ onStep: step, onClose })}
        />
      </div>
      <span className="find-counter" role="status">
        {query && findCounterText(index, total)}
      </span>
      <IconButton
        icon="arrow-up"
        size={14}
        label="Previous (⇧⏎)"
        disabled={!total}
        onClick={() => step(-1)}
      />
      <IconButton icon="arrow-down" size={14} label="Next (⏎)" disabled={!total} onClick={() => step(1)} />
      <IconButton icon="x" size={14} label="Close (Esc)" onClick={onClose} />
    </search>
  );
}

function useHighlights(query: string, props: Props) {
  const latest = useLatest({ ...props, query });
  const [state, setState] = useState({ index: 0, total: 0 });
  // Kept as an entry and a number within it, not as a running index: occurrences that appear in
  // earlier entries then shift the counter, but not the hit that is marked.
  const current = useRef<Place>({ entry: 0, nth: 0 });
  // Occurrences for each entry, by its place in the thread; empty without a query. A step reads
  // what the last update left here.
  const counts = useRef<number[]>([]);
  /** Set while an entry that a step leads to is being drawn. */
  const isMoving = useRef(false);
  const refresh = useRef(() => {});

  useEffect(() => {
    const drawnRanges = () => {
      const { scroller, query: text } = latest.current;
      const drawn = new Map<number, Range[]>();
      if (!text) return drawn;
      for (const element of scroller.current?.querySelectorAll<HTMLElement>("[data-index]") ?? [])
        drawn.set(Number(element.dataset.index), textRangesOf(element, text));
      return drawn;
    };
    const update = () => {
      const { items, query: text } = latest.current;
      const drawn = drawnRanges();
      // What is really drawn takes precedence, even if it holds no occurrence; the estimate from
      // the item's text serves only for entries without an element.
      counts.current = text ? items.map((item, i) => drawn.get(i)?.length ?? countIn(item, text)) : [];
      const total = counts.current.reduce((sum, count) => sum + count, 0);
      // Occurrences can disappear: if the old place works out at 7 and 5 are left, the index
      // becomes 4. With none left the inner result is -1, which the outer max turns into 0.
      const index = Math.max(0, Math.min(indexOf(counts.current, current.current), total - 1));
      const place = placeOf(counts.current, index);
      current.current = place;
      // Undefined while the entry isn't drawn, and then neither the current mark nor the scrolling
      // below takes place.
      const range = drawn.get(place.entry)?.[place.nth];
      paint([...drawn.values()].flat(), range);
      // Scrolls only to finish a step, since updates caused by a growing thread must not move the
      // view.
      if (isMoving.current && range) {
        isMoving.current = false;
        bringIntoView(latest.current.scroller.current, range);
      }
      // Returning the same object lets React skip the render when nothing has changed.
      setState((last) => (last.index === index && last.total === total ? last : { index, total }));
    };
    refresh.current = update;

    let frame = 0;
    const schedule = () => {
      // Many mutations before the next frame thus lead to a single update.
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(update);
    };
    // Painting highlights doesn't mutate the DOM, so an update doesn't set off this observer by
    // its painting.
    const watcher = new MutationObserver(schedule);
    const { scroller } = latest.current;
    if (scroller.current)
      watcher.observe(scroller.current, { childList: true, subtree: true, characterData: true });
    return () => {
      watcher.disconnect();
      cancelAnimationFrame(frame);
      if (!("highlights" in CSS)) return;
      CSS.highlights.delete(ALL);
      CSS.highlights.delete(CURRENT);
    };
  }, [latest]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new text starts from the first occurrence
  useEffect(() => {
    current.current = { entry: 0, nth: 0 };
    refresh.current();
  }, [query]);

  const step = (by: 1 | -1) => {
    // Without this, the step would leave isMoving set with no hit to reach, and a later update
    // would scroll unasked.
    if (state.total === 0) return;
    current.current = placeOf(counts.current, wrapIndex(state.index + by, state.total));
    isMoving.current = true;
    latest.current.onScrolled();
    refresh.current();
    // The refresh clears the flag if the hit was drawn already. Otherwise the entry is requested
    // here, and the observer's next update completes the move.
    if (isMoving.current) latest.current.showEntry(current.current.entry);
  };
  return { ...state, step };
}

/**
 * Remembers only the last text for each item. The key is the object itself, so an item whose text
 * changes has to come as a new object to be counted again.
 */
const known = new WeakMap<ThreadItem, { text: string; count: number }>();
function countIn(item: ThreadItem, text: string): number {
  const last = known.get(item);
  if (last?.text === text) return last.count;
  const count = occurrencesOf(drawnTextOf(item), text).length;
  known.set(item, { text, count });
  return count;
}

const indexOf = (counts: readonly number[], { entry, nth }: Place) =>
  counts.slice(0, entry).reduce((sum, count) => sum + count, 0) + nth;

/**
 * The inverse of indexOf. With counts [2, 0, 3] and index 3, entry 0 takes off 2, entry 1 nothing,
 * and the remaining 1 is below 3, giving entry 2, nth 1; indexOf adds 2 + 0 + 1 back to 3.
 */
function placeOf(counts: readonly number[], index: number): Place {
  let nth = index;
  for (const [entry, count] of counts.entries()) {
    if (nth < count) return { entry, nth };
    nth -= count;
  }
  return { entry: 0, nth: 0 };
}

const EDGE = 40;

/** Puts a hit that is out of sight, or nearly, a third of the way down. */
function bringIntoView(scroller: HTMLElement | null, range: Range): void {
  if (!scroller) return;
  const view = scroller.getBoundingClientRect();
  const hit = range.getBoundingClientRect();
  if (hit.top >= view.top + EDGE && hit.bottom <= view.bottom - EDGE) return;
  // With a view from 100 to 700 and a hit at 900, this scrolls by 900 - 100 - 200 = 600, which
  // puts the hit at 300.
  scroller.scrollTop += hit.top - view.top - view.height / 3;
}
