/*
 * Draws a listbox of which just the rows near the visible part are in the DOM. The focus stays on
 * the scrolling box, and the chosen row is an index that arrow keys, clicks and the first focus
 * set; aria-activedescendant names that row by its id. Rows without an open function are headings,
 * which can be neither stepped on nor clicked.
 */
import { useVirtualizer } from "@tanstack/react-virtual";
import { type KeyboardEvent, type ReactNode, useId, useRef, useState } from "react";

export interface ResultRow {
  key: string;
  content: ReactNode;
  tip?: string | undefined;
  /** Absent for a heading. */
  open?(): void;
}

/**
 * In pixels. Rows are placed by this number and never measured, so row 10 starts at 240; the
 * height in the stylesheet has to agree.
 */
const ROW_HEIGHT = 24;

/** A list of any length that is gone through with the arrow keys. */
export function ResultList({ label, rows }: { label: string; rows: readonly ResultRow[] }) {
  const scroller = useRef<HTMLDivElement>(null);
  const [current, setCurrent] = useState(-1);
  const ids = useId();
  const virtual = useVirtualizer({
    count: rows.length,
    estimateSize: () => ROW_HEIGHT,
    getScrollElement: () => scroller.current,
    overscan: 12,
  });
  const step = (by: 1 | -1) => {
    let next = current + by;
    // Headings are stepped over: from a hit at 2 with a heading at 3, ArrowDown lands on 4. Past
    // either end there is no row, so the loop stops and the choice stays.
    while (rows[next] && !rows[next]?.open) next += by;
    if (!rows[next]) return;
    setCurrent(next);
    virtual.scrollToIndex(next);
  };
  const onKey = (event: KeyboardEvent) => {
    if (event.key === "ArrowDown") step(1);
    else if (event.key === "ArrowUp") step(-1);
    else if (event.key === "Enter") rows[current]?.open?.();
    else return;
    // Reached just for the three keys handled above; others, such as Tab, keep their normal
    // effect.
    event.preventDefault();
  };
  return (
    <div
      ref={scroller}
      className="results"
      role="listbox"
      tabIndex={0}
      aria-label={label}
      aria-activedescendant={current >= 0 ? `${ids}-${current}` : undefined}
      onKeyDown={onKey}
      onFocus={() => current < 0 && step(1)}
    >
      <div style={{ height: virtual.getTotalSize(), position: "relative" }}>
        {virtual.getVirtualItems().map(({ index, start }) => {
          const row = rows[index];
          if (!row) return null;
          return (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the list has the focus and takes the keys
            <div
              key={row.key}
              id={`${ids}-${index}`}
              role="option"
              tabIndex={-1}
              aria-selected={index === current}
              aria-disabled={row.open ? undefined : true}
              className={`result ${row.open ? "" : "is-heading"} ${index === current ? "is-current" : ""}`}
              style={{ transform: `translateY(${start}px)` }}
              data-tip={row.tip}
              onClick={() => {
                if (!row.open) return;
                setCurrent(index);
                row.open();
              }}
            >
              {row.content}
            </div>
          );
        })}
      </div>
    </div>
  );
}
