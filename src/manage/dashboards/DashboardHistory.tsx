/*
 * Lists the versions of a dashboard and lets those who may edit it go back to one. Restoring is
 * left to the caller, which gets the board and the version's number.
 */
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { VersionHistory } from "../../app/suite/VersionHistory.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { formatDateTime } from "../../lib/format/time.ts";
import type { Dashboard } from "../../lib/manage/dashboards.ts";
import { listDashboardHistory } from "./client.ts";

interface DashboardHistoryProps {
  board: Dashboard;
  onRestore(board: Dashboard, version: number): Promise<unknown>;
}

export function DashboardHistory({ board, onRestore }: DashboardHistoryProps) {
  const { id, title, widgets, can_edit } = board;
  // Title and widgets belong to the key so that a change to either asks for the history again;
  // with the id alone, the key would stay the same after an edit.
  const { data, error } = useCloudQuery(["dashboard-history", id, title, widgets], () =>
    listDashboardHistory(id),
  );
  // In the hint, the empty first string makes the joined text begin with a separator, and the
  // filter spares it by its index. Without an author or a note it reads " · someone · " and the
  // time.
  return (
    <section className="suite-panel" aria-label="Version history">
      <header>
        <h3>Version history</h3>
      </header>
      {error ? (
        <SuiteError text={error} />
      ) : (
        <VersionHistory
          versions={data}
          nameOf={({ version }) => `v${version}`}
          isFirstCurrent
          onRestore={can_edit ? ({ version }) => onRestore(board, version) : undefined}
        >
          {({ snapshot, author, created_at, note }) => (
            <>
              {snapshot.title} · {snapshot.widgets.length} widgets
              <span className="suite-hint">
                {["", author ?? "someone", formatDateTime(created_at), note]
                  .filter((text, index) => index === 0 || text)
                  .join(" · ")}
              </span>
            </>
          )}
        </VersionHistory>
      )}
    </section>
  );
}
