import { useEffect, useState } from "react";
import { EmptyState } from "../../../app/controls/EmptyState.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { SuiteTabs } from "../../../app/suite/SuiteTabs.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { usePlace } from "../../../app/usePlace.ts";
import type { Incident } from "../../../lib/manage/observability.ts";
import { incidentPlace } from "../../places.ts";
import { declareIncident, listIncidents } from "../client.ts";
import { SeverityTag } from "../SeverityTag.tsx";
import { formatObsDateTime } from "../texts.ts";
import { DeclareForm } from "./DeclareForm.tsx";
import { IncidentDrawer } from "./IncidentDrawer.tsx";

const FILTERS = [
  ["open", "Open"],
  ["resolved", "Resolved"],
  ["all", "All"],
] as const;

const REFRESH_MS = 30_000;

export function IncidentsView({ onChange }: { onChange(): void }) {
  const [filter, setFilter] = useState<(typeof FILTERS)[number][0]>("open");
  const [shown, setShown] = useState<Incident | null>(null);
  const { data, error, busy, act } = useCloudQuery(["obs-incidents", filter], () => listIncidents(filter), {
    refreshWhile: () => REFRESH_MS,
  });
  const [asked, setAsked] = usePlace(incidentPlace);
  useEffect(() => {
    if (!asked) return;
    setAsked(null);
    // It may be resolved already, and so not in the list that is shown.
    void act(async () => setShown((await listIncidents("all")).find(({ id }) => id === asked) ?? null));
  }, [asked, act, setAsked]);
  const run = async (action: () => Promise<Incident>) => {
    const isDone = await act(async () => {
      const changed = await action();
      // Meanwhile the user may have turned to another one.
      setShown((now) => (now?.id === changed.id ? changed : now));
    });
    onChange();
    return isDone;
  };
  return (
    <>
      <DeclareForm
        onDeclare={(incident) =>
          run(async () => {
            const declared = await declareIncident(incident);
            setShown(declared);
            return declared;
          })
        }
      />
      <SuiteTabs label="Which incidents" tabs={FILTERS} value={filter} onChange={setFilter} />
      {!shown && <SuiteError text={error} />}
      <div className="suite-split">
        {data?.length === 0 ? (
          <EmptyState icon="circle-check" title="No incidents." />
        ) : (
          <ul className="suite-list obs-list">
            {data?.map((incident) => (
              <li key={incident.id}>
                <button
                  type="button"
                  aria-current={incident.id === shown?.id || undefined}
                  onClick={() => setShown(incident)}
                >
                  <SeverityTag severity={incident.severity} />
                  <span className="obs-name">{incident.title}</span>
                  <span className={incident.status === "triggered" ? "is-firing" : ""}>
                    {incident.status}
                  </span>
                  <span>{formatObsDateTime(incident.opened_at)}</span>
                </button>
              </li>
            ))}
          </ul>
        )}
        {shown && (
          <IncidentDrawer
            key={shown.id}
            incident={shown}
            busy={busy}
            error={error}
            run={run}
            onClose={() => setShown(null)}
          />
        )}
      </div>
    </>
  );
}
