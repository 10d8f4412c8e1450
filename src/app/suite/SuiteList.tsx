import type { ReactNode } from "react";
import "./suiteList.css";

interface SuiteListProps {
  entries: readonly { id: string; name: string; note?: ReactNode }[];
  /** The one that is looked at beside the list. */
  selected: string | null;
  onOpen(id: string): void;
  /** Said in place of an empty list. */
  emptyText: string;
}

/** Records to choose one from. */
export const SuiteList = ({ entries, selected, onOpen, emptyText }: SuiteListProps) => (
  <ul className="suite-list">
    {entries.map(({ id, name, note }) => (
      <li key={id}>
        <button type="button" aria-current={id === selected || undefined} onClick={() => onOpen(id)}>
          <span>{name}</span>
          <small>{note}</small>
        </button>
      </li>
    ))}
    {entries.length === 0 && <li className="suite-hint">{emptyText}</li>}
  </ul>
);
