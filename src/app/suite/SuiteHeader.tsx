import { type ReactNode, useRef } from "react";
import { useArrival } from "../useArrival.ts";
import "./suite.css";

interface SuiteHeaderProps {
  title: ReactNode;
  summary?: ReactNode;
  /** Buttons for the page as a whole. */
  children?: ReactNode;
}

/** Head of a module's page or pane. */
export function SuiteHeader({ title, summary, children }: SuiteHeaderProps) {
  const heading = useRef<HTMLHeadingElement>(null);
  useArrival(heading);
  return (
    <header className="suite-head">
      <div>
        <h1 ref={heading} tabIndex={-1}>
          {title}
        </h1>
        {summary && <p>{summary}</p>}
      </div>
      {children && <div className="suite-actions">{children}</div>}
    </header>
  );
}
