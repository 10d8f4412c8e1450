import type { ReactNode } from "react";
import { IconButton } from "../controls/Button.tsx";
import "./suite.css";

interface SuitePanelProps {
  title: string;
  /** Beside the title: a search field, a button for something new. */
  actions?: ReactNode;
  onClose(): void;
  children: ReactNode;
}

/** A list or form in place of what the page is about. */
export const SuitePanel = ({ title, actions, onClose, children }: SuitePanelProps) => (
  <section className="suite-panel" aria-label={title}>
    <header>
      <h3>{title}</h3>
      {actions}
      <IconButton icon="x" label="Close" onClick={onClose} />
    </header>
    {children}
  </section>
);
