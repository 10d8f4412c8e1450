/*
 * The page of incidents: a form to declare one, tabs that filter the list, and a drawer beside it
 * for the chosen one. The id of the open incident is set from three sides: a press in the list, an
 * incident just declared, and a place asked for through usePlace. Changes made in the drawer
 * reload the list and are passed on to the parent.
 */
import { useEffect, useState } from "react";
import { EmptyState } from "../../../app/controls/EmptyState.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { SuiteTabs } from "../../../app/suite/SuiteTabs.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { usePlace } from "../../../app/usePlace.ts";
import { incidentPlace } from "../../places.ts";
import { declareIncident, listIncidents } from "../client.ts";
import { SeverityTag } from "../SeverityTag.tsx";
import { formatObsDateTime } from "../texts.ts";
import { DeclareForm } from "./DeclareForm.tsx";
import { IncidentDrawer } from "./IncidentDrawer.tsx";

/**
 * The first of each pair is both the value of the tab and what listIncidents is given. The type of
 * the filter state is derived from it, which needs the `as const`.
 */
const FILTERS = [
  ["open", "Open"],
  ["resolved", "Resolved"],
  ["all", "All"],
] as const;

export function IncidentsView({ onChange }: { onChange(): void }) {
  const [filter, setFilter] = useState<(typeof FILTERS)[number][0]>("open");
  // Kept apart from the filter, so the drawer stays open when its incident isn't in the list of
  // another tab. It is also the drawer's key: another id mounts a new drawer, and no state of the
  // last one carries over.
  const [shown, setShown] = useState<string | null>(null);
  const { data, error, act, reload } = useCloudQuery(["obs-incidents", filter], () => listIncidents(filter));
  const [asked, setAsked] = usePlace(incidentPlace);
  // Takes the asked id over and clears it, so that asking for the same incident later is a change
  // again. Clearing runs the effect once more, and the first line ends that run.
  useEffect(() => {
    if (!asked) return;
    setAsked(null);
    setShown(asked);
  }, [asked, setAsked]);
  const declare = async (incident: Parameters<typeof declareIncident>[0]) => {
    // The id is known only from the answer. Opening the drawer inside the action means that a
    // failed request, which throws first, opens nothing.
    const isDone = await act(async () => setShown((await declareIncident(incident)).id));
    onChange();
    return isDone;
  };
  return (
    <>
      <DeclareForm onDeclare={declare} />
      <SuiteTabs label="Which incidents" tabs={FILTERS} value={filter} onChange={setFilter} />
      <SuiteError text={error} />
      <div className="suite-split">
        {data?.length === 0 ? (
          <EmptyState icon="circle-check" title="No incidents." />
        ) : (
          <ul className="suite-list obs-list">
            {data?.map((incident) => (
              <li key={incident.id}>
                <button
                  type="button"
                  aria-current={incident.id === shown || undefined}
                  onClick={() => setShown(incident.id)}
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
            key={shown}
            id={shown}
            onChange={() => {
              // An action can change the status in the row, or whether the incident still belongs
              // under this tab.
              void reload();
              onChange();
            }}
            onClose={() => setShown(null)}
          />
        )}
      </div>
    </>
  );
}
