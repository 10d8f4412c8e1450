/*
 * Draws the frame and the rows that lists of stored things share. The head holds a disclosure
 * button with the number of entries, followed by the caller's tools. That number is the length of
 * `children`, so the caller must pass exactly one child for each entry.
 */
import { type ReactNode, useState } from "react";
import { Icon, type IconName } from "../../app/icons/Icon.tsx";
import { Disclosure } from "../../conversation/steps/Disclosure.tsx";
import "./stored.css";

interface StoredSectionProps {
  icon: IconName;
  title: string;
  /** Shown while there is nothing. */
  hint: string;
  /** Buttons of the section's head. */
  tools: ReactNode;
  /** One for each entry. */
  children: ReactNode[];
}

/** A collapsed list of what the repository keeps. */
export function StoredSection({ icon, title, hint, tools, children }: StoredSectionProps) {
  // Starts closed and is forgotten on unmount. Rows and hint are rendered only while open, but the
  // count and the tools stay visible either way.
  const [open, setOpen] = useState(false);
  return (
    <section className="stored" aria-label={title}>
      <header>
        <Disclosure open={open} onClick={() => setOpen(!open)}>
          <Icon name={icon} size={14} />
          {title}
          <small>{children.length}</small>
        </Disclosure>
        {tools}
      </header>
      {open && (children.length > 0 ? <ul>{children}</ul> : <p>{hint}</p>)}
    </section>
  );
}

interface StoredRowProps {
  name: string;
  detail?: string;
  tip: string;
  children: ReactNode;
}

/**
 * Renders an `li`, so it belongs among the children of `StoredSection`, which supplies the `ul`.
 */
export const StoredRow = ({ name, detail, tip, children }: StoredRowProps) => (
  <li className="stored-row">
    <span data-tip={tip}>
      {name}
      {detail && <small>{detail}</small>}
    </span>
    {children}
  </li>
);
