import { Suspense } from "react";
import { Tag } from "../app/controls/Tag.tsx";
import { Icon } from "../app/icons/Icon.tsx";
import { SideEntry, SideHead } from "../app/suite/SideList.tsx";
import { SuiteHeader } from "../app/suite/SuiteHeader.tsx";
import { useCloudQuery } from "../app/useCloudQuery.ts";
import { usePlace } from "../app/usePlace.ts";
import { DashboardsSection } from "./dashboards/DashboardsSection.tsx";
import { useDashboards } from "./dashboards/useDashboards.ts";
import { suitePlace } from "./places.ts";
import { listSuites, SUITE_VIEWS, type Suite } from "./suites.ts";
import "./managePage.css";

export function ManagePage() {
  // Without them the section is left out.
  const suites = useCloudQuery(["suites"], listSuites).data ?? [];
  const [chosen, setChosen] = usePlace(suitePlace);
  const suite = suites.find(({ id }) => id === chosen);
  const dashboards = useDashboards();
  return (
    <div className="manage">
      <nav className="side-list" aria-label="Manage">
        <div className="side-entries">
          <SideHead
            title="Dashboards"
            action="New dashboard"
            onAction={() => {
              setChosen(null);
              void dashboards.create({ title: "New dashboard", widgets: [] }, true);
            }}
          />
          {dashboards.boards.map(({ id, title, shared }) => (
            <SideEntry
              key={id}
              isOpen={!suite && id === dashboards.selected?.id}
              onClick={() => {
                setChosen(null);
                dashboards.select(id);
              }}
            >
              <Icon name="layout-dashboard" size={14} />
              <span className="side-name">{title}</span>
              {shared && <Tag>shared</Tag>}
            </SideEntry>
          ))}
          {suites.length > 0 && <SideHead title="Suites" />}
          {suites.map(({ id, name, summary, available }) => (
            <SideEntry
              key={id}
              isOpen={id === suite?.id}
              disabled={!available}
              data-tip={summary}
              data-tip-side="right"
              onClick={() => setChosen(id)}
            >
              <Icon name={SUITE_VIEWS[id]?.icon ?? "layers"} size={14} />
              <span className="side-name">{name}</span>
              {!available && <Tag>soon</Tag>}
            </SideEntry>
          ))}
        </div>
      </nav>
      <DashboardsSection dashboards={dashboards} isHidden={suite !== undefined} />
      {suite && <SuitePane key={suite.id} suite={suite} />}
    </div>
  );
}

function SuitePane({ suite: { id, name, summary } }: { suite: Suite }) {
  const Page = SUITE_VIEWS[id]?.Page;
  return (
    <div className="suite-frame manage-suite">
      <SuiteHeader title={name} summary={summary} />
      <Suspense>{Page && <Page />}</Suspense>
    </div>
  );
}
