import type { ReactNode } from "react";
import { formatDateTime } from "../../lib/format/time.ts";
import "./suite.css";

interface LogEntryProps {
  by: ReactNode;
  at?: string | null | undefined;
  /** What else there is to say about it: "by email". */
  notes?: readonly (string | false | null | undefined)[];
  children: ReactNode;
}

/** What somebody wrote, said or did about a record. */
export const LogEntry = ({ by, at, notes = [], children }: LogEntryProps) => (
  <article className="suite-entry">
    <p>
      <strong>{by}</strong>
      {[formatDateTime(at), ...notes].map((note) => note && ` · ${note}`)}
    </p>
    <div className="selectable">{children}</div>
  </article>
);
