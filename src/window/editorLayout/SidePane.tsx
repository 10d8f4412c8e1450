import { type ReactNode, useRef } from "react";
import { Splitter } from "../../app/controls/Splitter.tsx";
import { type PaneRange, usePaneSize } from "../../app/controls/usePaneSize.ts";
import { useFocusBack } from "../../app/useFocusBack.ts";

interface SidePaneProps {
  side: "left" | "right";
  /** Under which its width is remembered. */
  name: string;
  range: PaneRange;
  label: string;
  splitterTitle: string;
  hidden: boolean;
  className: string;
  children: ReactNode;
}

/** A column beside the code with the bar that changes its width. Hidden, what is in it stays. */
export function SidePane(props: SidePaneProps) {
  const { side, name, range, label, splitterTitle, hidden, className, children } = props;
  const grows = side === "left" ? 1 : -1;
  const [width, splitter] = usePaneSize(name, range, grows);
  const pane = useRef<HTMLElement>(null);
  useFocusBack(pane, !hidden);
  const bar = !hidden && (
    <Splitter
      orientation="vertical"
      title={splitterTitle}
      {...splitter}
      // A small window may show less of it than the user has chosen.
      onResizeStart={() => splitter.onResize(grows * ((pane.current?.offsetWidth ?? width) - width))}
    />
  );
  return (
    <>
      {side === "right" && bar}
      <aside ref={pane} className={className} style={{ width }} hidden={hidden} aria-label={label}>
        {children}
      </aside>
      {side === "left" && bar}
    </>
  );
}
