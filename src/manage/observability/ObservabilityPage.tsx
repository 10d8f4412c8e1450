/*
 * Frames observability: the tabs, the overview figures and the one view that the current place
 * names. Queries whose answers more than one part needs are made here and handed down, while views
 * such as alerts and services load their own lists. A view that has changed something calls
 * onChange, which is refresh here, and so the figures and the shared data follow.
 */
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { SuiteTabs } from "../../app/suite/SuiteTabs.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { usePlace } from "../../app/usePlace.ts";
import { obsViewPlace } from "../places.ts";
import { AlertsView } from "./alerts/AlertsView.tsx";
import { getObsOverview } from "./client.ts";
import { ExploreView } from "./explore/ExploreView.tsx";
import { IncidentsView } from "./incidents/IncidentsView.tsx";
import { ObsOverviewStats } from "./ObsOverviewStats.tsx";
import { ObsSetupView } from "./ObsSetupView.tsx";
import { OnCallView } from "./onCall/OnCallView.tsx";
import { ServicesView } from "./ServicesView.tsx";
import { getObsSettings, listObsMembers, listOnCallSchedules } from "./setupClient.ts";
import "../../app/suite/suiteList.css";
import "./observability.css";

/**
 * The ids are matched one by one in the page below, so a new tab also needs its branch there;
 * otherwise it opens to nothing under the figures.
 */
const OBS_VIEWS = [
  ["incidents", "Incidents"],
  ["explore", "Explore"],
  ["services", "Services"],
  ["alerts", "Alerts"],
  ["oncall", "On-call"],
  ["setup", "Setup"],
] as const;

/**
 * Shared by the three queries that also take part in refresh; the member list does without it.
 */
const REFRESH = { refreshEvery: 30_000 };

export function ObservabilityPage() {
  const [view, setView] = usePlace(obsViewPlace);
  const overview = useCloudQuery(["obs-overview"], getObsOverview, REFRESH);
  const settings = useCloudQuery(["obs-settings"], getObsSettings, REFRESH);
  const schedules = useCloudQuery(["obs-schedules"], listOnCallSchedules, REFRESH);
  const members = useCloudQuery(["obs-members"], listObsMembers);
  // Starts the three reloads side by side. The promise is dropped, so a view that calls this
  // doesn't wait for the new data.
  const refresh = () => void Promise.all([overview.reload(), settings.reload(), schedules.reload()]);
  // False until the settings have arrived, so editing controls don't appear first and vanish again
  // for somebody who may not use them.
  const canConfigure = settings.data?.can_configure ?? false;
  return (
    <div className="suite-page">
      <SuiteTabs label="Observability views" tabs={OBS_VIEWS} value={view} onChange={setView} />
      <SuiteError text={overview.error} />
      {overview.data && <ObsOverviewStats overview={overview.data} />}
      {view === "incidents" && <IncidentsView onChange={refresh} />}
      {view === "explore" && <ExploreView />}
      {view === "services" && <ServicesView />}
      {view === "alerts" && (
        <AlertsView canConfigure={canConfigure} schedules={schedules.data ?? []} onChange={refresh} />
      )}
      {view === "oncall" && (
        <OnCallView
          canConfigure={canConfigure}
          schedules={schedules}
          members={members.data ?? []}
          onChange={refresh}
        />
      )}
      {view === "setup" && <ObsSetupView settings={settings} onChange={refresh} />}
    </div>
  );
}
