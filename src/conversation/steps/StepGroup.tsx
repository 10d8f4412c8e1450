/*
 * Folds a run of steps under one summary line. Entries point by index into the rows, and the
 * caller's drawRow turns them into nodes once the group is open.
 */
import type { ReactNode } from "react";
import { type StepEntry, stepGroupSummary } from "../rows/stepGroups.ts";
import type { ThreadRow } from "../rows/types.ts";
import { useOpen } from "../state/keptState.tsx";
import { Disclosure } from "./Disclosure.tsx";
import { useToolDetail } from "./toolDetail.ts";
import "./stepGroup.css";

interface Props {
  /** Its place in the thread. */
  name: string;
  rows: readonly ThreadRow[];
  entries: readonly StepEntry[];
  /** Open whatever the user chose. */
  forceOpen: boolean;
  /**
   * Called through map, so the node it returns needs a key of its own.
   */
  drawRow(entry: StepEntry): ReactNode;
}

/** The routine steps of a finished turn, in one line until somebody wants to see them. */
export function StepGroup({ name, rows, entries, forceOpen, drawRow }: Props) {
  const [opened, toggle] = useOpen(name, useToolDetail() !== "folded");
  // Forcing leaves the kept choice as it is, so the group falls back to that choice afterwards.
  const open = opened || forceOpen;
  const summary = stepGroupSummary(
    entries.map(({ index }) => rows[index] as ThreadRow),
    entries.map(({ repeat }) => repeat),
  );
  // Repeats count in full: two entries with repeats 1 and 3 show 4.
  const steps = entries.reduce((sum, { repeat }) => sum + repeat, 0);
  return (
    <div className="step-group">
      <Disclosure
        open={open}
        onClick={toggle}
        className="step-group-head"
        data-tip={open ? "Collapse steps" : "Show steps"}
      >
        <span className="step-group-summary">{summary}</span>
        <span className="step-group-count">{steps}</span>
      </Disclosure>
      {open && <div className="step-group-body">{entries.map(drawRow)}</div>}
    </div>
  );
}
