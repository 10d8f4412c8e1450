import { Suspense, useState } from "react";
import { Tag } from "../app/controls/Tag.tsx";
import { Icon } from "../app/icons/Icon.tsx";
import { SideEntry, SideHead } from "../app/suite/SideList.tsx";
import { SuiteHeader } from "../app/suite/SuiteHeader.tsx";
import { useCloudQuery } from "../app/useCloudQuery.ts";
import { listSuites, SUITE_VIEWS, type Suite } from "./suites.ts";
import "./managePage.css";

export function ManagePage() {
  // Without them the section is left out.
  const suites = useCloudQuery(["suites"], listSuites).data ?? [];
  const [chosen, setChosen] = useState<string | null>(null);
  const suite = suites.find(({ id }) => id === chosen) ?? suites.find(({ available }) => available);
  return (
    <div className="manage">
      <nav className="side-list" aria-label="Manage">
        <div className="side-entries">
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
      {suite && <SuitePane key={suite.id} suite={suite} />}
    </div>
  );
}

function SuitePane({ suite: { id, name, summary } }: { suite: Suite }) {
  const Page = SUITE_VIEWS[id]?.Page;
  return (
    <main className="manage-suite">
      <SuiteHeader title={name} summary={summary} />
      <Suspense>{Page && <Page />}</Suspense>
    </main>
  );
}
