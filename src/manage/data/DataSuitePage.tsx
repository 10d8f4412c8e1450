/*
 * Frames the data views with tabs, totals and an error line. One overview query feeds the tabs,
 * the totals and the object types that two of the views need, so no view is drawn before it has
 * loaded. The open tab comes from `usePlace`, and views report changes back so that the overview
 * is loaded again.
 */
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { SuiteTabs } from "../../app/suite/SuiteTabs.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { usePlace } from "../../app/usePlace.ts";
import type { DataOverview } from "../../lib/manage/data.ts";
import { dataViewPlace } from "../places.ts";
import { ApprovalsQueue } from "./ApprovalsQueue.tsx";
import { getDataOverview } from "./client.ts";
import { ObjectExplorer } from "./explore/ObjectExplorer.tsx";
import { DataSetupView } from "./setup/DataSetupView.tsx";
import "./data.css";

type View = "explore" | "approvals" | "setup";

export function DataSuitePage() {
  const [view, setView] = usePlace(dataViewPlace);
  const { data, error, reload } = useCloudQuery(["data-overview"], getDataOverview);
  // Zero while the overview loads, which leaves the count out of the tab's name.
  const pending = data?.pending_approvals ?? 0;
  const tabs: [View, string][] = [["explore", "Explore"]];
  // “Approvals” and “Setup” are added just for users who may configure; “Explore” is there for
  // everybody, also during loading.
  if (data?.can_configure) {
    tabs.push(["approvals", `Approvals${pending > 0 ? ` (${pending})` : ""}`], ["setup", "Setup"]);
  }
  // Shared by the three views, so a decided approval or a changed type also updates the totals and
  // the pending count.
  const onChange = () => void reload();
  return (
    <div className="suite-page">
      <div className="suite-bar data-head">
        <SuiteTabs label="Data views" tabs={tabs} value={view} onChange={setView} />
        {data && <p>{totalsOf(data)}</p>}
      </div>
      <SuiteError text={error} />
      {data && view === "explore" && <ObjectExplorer types={data.types} onChange={onChange} />}
      {data && view === "approvals" && <ApprovalsQueue onChange={onChange} />}
      {data && view === "setup" && <DataSetupView types={data.types} onChange={onChange} />}
    </div>
  );
}

/**
 * 1 object, 3 sources and 2 failing give “1 object · 3 sources · 2 failing”; with no failures the
 * last part is left out.
 */
function totalsOf({ objects, sources, failing_sources: failing }: DataOverview): string {
  const count = (number: number, one: string) =>
    `${number.toLocaleString()} ${one}${number === 1 ? "" : "s"}`;
  const totals = `${count(objects, "object")} · ${count(sources, "source")}`;
  return failing > 0 ? `${totals} · ${failing} failing` : totals;
}
