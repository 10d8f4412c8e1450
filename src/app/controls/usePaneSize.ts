import { useState } from "react";
import { loadLayoutSize, saveLayoutSize } from "../../services/layoutSizes.ts";
import { useLatest } from "../popup/dismiss.ts";
import type { SplitterProps } from "./Splitter.tsx";

export interface PaneRange {
  def: number;
  min: number;
  max: number;
}

/**
 * Size of a pane beside a `Splitter`, remembered under a name, and what to give the splitter.
 * `grows` says whether the pane grows with a movement to the right or down (1) or the other way (-1).
 */
export function usePaneSize(
  name: string,
  { def, min, max }: PaneRange,
  grows: 1 | -1 = 1,
): [size: number, splitter: Pick<SplitterProps, "onResize" | "onResizeEnd" | "onReset">] {
  const [size, setSize] = useState(() => loadLayoutSize(name, def));
  const latest = useLatest(size);
  const change = (next: number) => {
    latest.current = next;
    setSize(next);
  };
  return [
    size,
    {
      onResize: (delta) => change(Math.max(min, Math.min(max, latest.current + grows * delta))),
      onResizeEnd: () => saveLayoutSize(name, latest.current),
      onReset: () => {
        change(def);
        saveLayoutSize(name, def);
      },
    },
  ];
}
