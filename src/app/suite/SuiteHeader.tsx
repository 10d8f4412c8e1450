import type { ReactNode } from "react";
import "./suite.css";

interface SuiteHeaderProps {
  title: ReactNode;
  summary?: ReactNode;
  /** Buttons for the page as a whole. */
  children?: ReactNode;
}

/** Head of a module's page or pane. */
export const SuiteHeader = ({ title, summary, children }: SuiteHeaderProps) => (
  <header className="suite-head">
    <div>
      <h2>{title}</h2>
      {summary && <p>{summary}</p>}
    </div>
    {children && <div className="suite-actions">{children}</div>}
  </header>
);
