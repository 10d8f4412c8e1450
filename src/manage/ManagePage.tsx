/*
 * Lays out the Manage page: a side list of dashboards and suites, and beside it either the
 * dashboards or the chosen suite. The choice of a suite comes from usePlace, while the dashboards
 * and the one selected among them come from useDashboards. An open suite takes precedence, so the
 * handlers that lead to a dashboard first set the choice to null. The dashboards section stays
 * mounted behind a suite and is merely hidden.
 */
import { Suspense, useState } from "react";
import { Tag } from "../app/controls/Tag.tsx";
import { Icon } from "../app/icons/Icon.tsx";
import { SideEntry, SideFold, SideHead } from "../app/suite/SideList.tsx";
import { SuiteHeader } from "../app/suite/SuiteHeader.tsx";
import { useCloudQuery } from "../app/useCloudQuery.ts";
import { usePlace } from "../app/usePlace.ts";
import { DashboardsSection } from "./dashboards/DashboardsSection.tsx";
import { useDashboards } from "./dashboards/useDashboards.ts";
import { suitePlace } from "./places.ts";
import { listSuites, SUITE_VIEWS, type Suite } from "./suites.ts";
import "./managePage.css";

/** With more dashboards, one's own come first, and the suites stay in sight. */
const MOST_SHOWN = 10;

export function ManagePage() {
  // Without them the section is left out.
  const suites = useCloudQuery(["suites"], listSuites).data ?? [];
  const [chosen, setChosen] = usePlace(suitePlace);
  // Stays undefined while the suites are still being read, and for an id that isn't in the list;
  // the dashboards are shown then.
  const suite = suites.find(({ id }) => id === chosen);
  const dashboards = useDashboards();
  const { boards, selected } = dashboards;
  const [showsAll, setShowsAll] = useState(false);
  const isLong = boards.length > MOST_SHOWN;
  // Sorts a copy, because sort would reorder the array that the hook handed out. The sort is
  // stable, so within both groups the former order stays.
  const ownFirst = [...boards].sort((a, b) => Number(b.can_share) - Number(a.can_share));
  const nearest = isLong ? ownFirst.slice(0, MOST_SHOWN) : boards;
  // Filtering boards again brings back the original order and adds the selected one if the cut
  // dropped it. With 14 boards of which the last three have can_share, nearest holds those three
  // and the first seven; if the ninth is selected, near has 11 and the fold counts 3.
  const near = boards.filter((board) => nearest.includes(board) || board.id === selected?.id);
  const shown = showsAll ? boards : near;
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
          {shown.map(({ id, title, shared }) => (
            <SideEntry
              key={id}
              isOpen={!suite && id === dashboards.selected?.id}
              onClick={() => {
                // Without this an open suite would go on hiding the dashboard that is selected
                // next.
                setChosen(null);
                dashboards.select(id);
              }}
            >
              <Icon name="layout-dashboard" size={14} />
              <span className="side-name">{title}</span>
              {shared && <Tag>shared</Tag>}
            </SideEntry>
          ))}
          {isLong && (
            <SideFold
              label="Other dashboards"
              count={boards.length - near.length}
              isOpen={showsAll}
              onToggle={() => setShowsAll(!showsAll)}
            />
          )}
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
  // A suite without an entry in SUITE_VIEWS still gets its header, with nothing below. Suspense
  // stands around the page alone, so the header stays while the page loads.
  const Page = SUITE_VIEWS[id]?.Page;
  return (
    <div className="suite-frame manage-suite">
      <SuiteHeader title={name} summary={summary} />
      <Suspense>{Page && <Page />}</Suspense>
    </div>
  );
}
