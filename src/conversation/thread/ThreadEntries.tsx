import type { ReactNode } from "react";
import type { ThreadScroll } from "./useThreadScroll.ts";

interface ThreadEntriesProps<Item> {
  items: readonly Item[];
  virtualizer: ThreadScroll["virtualizer"];
  /** Of each entry. With layout containment, Chromium leaves entries white that a jump to the end brings into view. */
  className: string;
  children(item: Item): ReactNode;
}

/** Draws the entries near the screen, each in its place. */
export const ThreadEntries = <Item extends { key: string }>({
  items,
  virtualizer,
  className,
  children,
}: ThreadEntriesProps<Item>) => (
  <div style={{ height: virtualizer.getTotalSize() }}>
    {virtualizer.getVirtualItems().map(({ index, start }) => {
      const item = items[index];
      return (
        item && (
          <div
            // The virtualizer may still hold the keys of the entries before the latest change.
            key={item.key}
            ref={virtualizer.measureElement}
            data-index={index}
            className={className}
            style={{ top: start }}
          >
            {children(item)}
          </div>
        )
      );
    })}
  </div>
);
