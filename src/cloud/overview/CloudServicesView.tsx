/*
 * Shows cloud runs, environments and automations on one page, with tiles for the running count,
 * the spend and the totals. Four separate queries feed it, so a part that fails leaves the others
 * standing. The list of runs sets the pace: while it holds an active run, the page asks for all
 * four to be refreshed every 15 seconds. Stopping a run and starting an automation both pass
 * through attempt, which does the work and then reloads everything.
 */
import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Dropdown } from "../../app/controls/Dropdown.tsx";
import { toOptions } from "../../app/controls/options.ts";
import { Tag } from "../../app/controls/Tag.tsx";
import { BackButton } from "../../app/suite/BackButton.tsx";
import { StatTile } from "../../app/suite/StatTile.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { SuiteHeader } from "../../app/suite/SuiteHeader.tsx";
import { useAction } from "../../app/useAction.ts";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import type { CloudEnvironment } from "../../lib/cloudRuns/records.ts";
import { formatUsd } from "../../lib/format/money.ts";
import { formatDateTime } from "../../lib/format/time.ts";
import {
  getOrgCloudSettings,
  isListedActive,
  listCloudSessions,
  monthSpendUsd,
  type RunScope,
  stopCloudSandbox,
} from "../../services/cloudRuns/index.ts";
import { listEnvironments } from "../../services/controlPlane/environments.ts";
import {
  type CloudAutomation,
  listCloudAutomations,
  runCloudAutomation,
} from "../automations/hosted/client.ts";
import { CloudRunRow } from "./CloudRunRow.tsx";
import "./services.css";

/**
 * Pairs of value and label. The values have to be valid as RunScope, because the dropdown's answer
 * is cast to that type without a check.
 */
const SCOPES = [
  ["mine", "My runs"],
  ["team", "Team runs"],
] as const;
const REFRESH_MS = 15_000;
/**
 * Limits the rows drawn, nothing else: the running count and the spend are taken from the whole
 * list.
 */
const MOST_ROWS = 30;

/** All that the workspace has going on in the cloud, and what it costs. */
export function CloudServicesView({ onBack }: { onBack(): void }) {
  const [scope, setScope] = useState<RunScope>("mine");
  // The scope in the key gives each choice its own list. refreshWhile is handed the list as an
  // argument, since the result of this query doesn't exist yet when its options are built; it
  // returns false or 15000.
  const runs = useCloudQuery(["cloud-runs", scope], () => listCloudSessions(scope), {
    refreshWhile: (list) => list.some(isListedActive) && REFRESH_MS,
  });
  const listed = runs.data ?? [];
  const active = listed.filter(isListedActive).length;
  // Either false or 15000. It depends on the runs, so their query has to come before the three
  // that use this.
  const whileActive = { refreshEvery: active > 0 && REFRESH_MS };
  const environments = useCloudQuery(["environments"], listEnvironments, whileActive);
  const automations = useCloudQuery(["automations"], listCloudAutomations, whileActive);
  const settings = useCloudQuery(["cloud-settings"], getOrgCloudSettings, whileActive);
  // Undefined until the settings have been read, and null in a workspace without a limit; in both
  // cases the tile shows the spend alone. It tests for a number and not for truth, so a limit of 0
  // is still shown.
  const limit = settings.data?.cloud_spend_limit_usd;
  // Id of the single run whose log is open. Opening another closes the first, and pressing the
  // same button again sets it back to null.
  const [openLog, setOpenLog] = useState<string | null>(null);
  const [notice, setNotice] = useState("");
  const { error, run, forget } = useAction();
  // Archived environments are dropped here once, for the tile and the section alike.
  const inUse = (environments.data ?? []).filter(({ archived }) => !archived);
  // Covers the listed runs only, so it changes with the scope. For 45 runs at $1 each, one of them
  // from 2020, it comes to $44.00.
  const spent = formatUsd(monthSpendUsd(listed));
  // Also clears the error of the last action. The reloads are started together and not awaited, so
  // a slow one holds up none of the others.
  const refresh = () => {
    forget();
    for (const query of [runs, environments, automations, settings]) void query.reload();
  };
  // The refresh comes only after the work has succeeded. Since refresh calls forget, running it
  // after a failure too would wipe the error before anyone could read it.
  const attempt = (work: () => Promise<unknown>) =>
    run(async () => {
      await work();
      refresh();
    });
  // The notice is set after the server has accepted the start, so a refused one is never announced
  // as started.
  const start = ({ id, name }: CloudAutomation) =>
    attempt(async () => {
      await runCloudAutomation(id);
      setNotice(`${name} started.`);
    });
  return (
    <div className="services">
      <BackButton to="All repositories" onClick={onBack} />
      <SuiteHeader
        title="Cloud services"
        summary="Cloud agents, the environments they run in, and scheduled automations."
      >
        <Dropdown
          label="Whose runs"
          className="is-framed"
          value={scope}
          groups={toOptions(SCOPES)}
          onChange={(value) => setScope(value as RunScope)}
        />
        <Button icon="refresh" onClick={refresh}>
          Refresh
        </Button>
      </SuiteHeader>
      <SuiteError text={error ?? runs.error ?? environments.error ?? automations.error} />
      {notice && <p role="status">{notice}</p>}
      <dl className="stat-tiles is-brief">
        <StatTile label="Running now" value={active} />
        <StatTile
          label="Spend this month (listed runs)"
          value={typeof limit === "number" ? `${spent} of ${formatUsd(limit)}` : spent}
        />
        <StatTile label="Environments" value={inUse.length} />
        <StatTile
          label="Automations on"
          value={(automations.data ?? []).filter(({ enabled }) => enabled).length}
        />
      </dl>
      <section className="core-section" aria-label="Cloud agents">
        <h3>Cloud agents</h3>
        {runs.data?.length === 0 && (
          <p className="suite-hint">
            No cloud runs yet. Those of colleagues show here if you may read their repositories; for GitHub,
            connect it first.
          </p>
        )}
        <ul className="suite-rows">
          {listed.slice(0, MOST_ROWS).map((run) => (
            <CloudRunRow
              key={run.id}
              run={run}
              isLogOpen={run.id === openLog}
              onLog={() => setOpenLog(run.id === openLog ? null : run.id)}
              onStop={() => void attempt(() => stopCloudSandbox(run.id))}
            />
          ))}
        </ul>
      </section>
      <section className="core-section" aria-label="Environments">
        <h3>Environments</h3>
        {environments.data && inUse.length === 0 && (
          <p className="suite-hint">No environments. Cloud agents use the default image.</p>
        )}
        <ul className="suite-rows">
          {inUse.map((environment) => (
            <li key={environment.id}>
              <strong>{environment.name}</strong> {environment.is_default && <Tag>default</Tag>}
              {describeEnvironment(environment)}
            </li>
          ))}
        </ul>
      </section>
      <section className="core-section" aria-label="Automations">
        <h3>Automations</h3>
        {automations.data?.length === 0 && <p className="suite-hint">No automations scheduled.</p>}
        <ul className="suite-rows">
          {automations.data?.map((automation) => (
            <li key={automation.id} className="suite-row">
              <span>
                <strong>{automation.name}</strong>
                {` · ${automation.enabled ? (automation.cron ?? automation.trigger) : "off"} · last run `}
                {formatDateTime(automation.last_run_at) || "—"}
              </span>
              <Button aria-label={`Run now: ${automation.name}`} onClick={() => void start(automation)}>
                Run now
              </Button>
            </li>
          ))}
        </ul>
      </section>
    </div>
  );
}

/**
 * The empty first part makes the joined text begin with a separator, so it can follow the name
 * directly: version 3 with build state "ready" and no secrets gives " · v3 · build ready · no
 * secrets". Hence the filter looks for undefined alone; filter(Boolean) would drop that first part
 * too. Of the secrets, just the names are shown.
 */
const describeEnvironment = ({ version, build_state, secrets }: CloudEnvironment): string =>
  [
    "",
    `v${version}`,
    build_state && `build ${build_state}`,
    secrets.length > 0 ? `secrets: ${secrets.map(({ name }) => name).join(", ")}` : "no secrets",
  ]
    .filter((part) => part !== undefined)
    .join(" · ");
