/*
 * Shows the AI team's results for a chosen period as tiles, daily bars and a table of members. The
 * period is part of the query's key, so choosing another tab asks for new metrics, while a copy of
 * the last ones stays on screen. Whether the metrics contain savings decides how much is visible:
 * without them the savings tiles and the settings are missing, and the spend is labelled as the
 * user's own. Saving the settings loads the metrics again.
 */
import { useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { StatTile } from "../../../app/suite/StatTile.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { SuiteTabs } from "../../../app/suite/SuiteTabs.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import type { RunMetrics } from "../../../lib/agentTeam/records.ts";
import { formatUsd } from "../../../lib/format/money.ts";
import { getRunMetrics } from "../client.ts";
import { formatPercent, formatUsdAmount } from "../figures.ts";
import { DailyBars } from "./DailyBars.tsx";
import { RunBudgetSettings } from "./RunBudgetSettings.tsx";
import "./insights.css";

const INSIGHT_RANGES = [
  ["7", "7 days"],
  ["30", "30 days"],
  ["90", "90 days"],
] as const;
/**
 * Comes to "7" | "30" | "90", so a new row in the table extends the type as well. It relies on the
 * "as const" above; without that it would be a plain string.
 */
type Range = (typeof INSIGHT_RANGES)[number][0];

export function RunInsights() {
  const [range, setRange] = useState<Range>("30");
  const [showsSettings, setShowsSettings] = useState(false);
  // The tabs work with strings, the request with a number: "30" is sent as 30.
  const { data, error, reload } = useCloudQuery(["run-metrics", range], () => getRunMetrics(Number(range)));
  // The figures of the last period stay until the new ones are there.
  const [shown, setShown] = useState<RunMetrics>();
  // Sets state during rendering, which React permits for a component's own state: it renders again
  // at once, before the old figures are painted. The comparison is essential, as setting it
  // unconditionally would never stop. While data is empty during a change of period, shown keeps
  // its value.
  if (data && data !== shown) setShown(data);
  if (error) return <SuiteError text={error} />;
  // Seen only before the first metrics arrive, since shown is never emptied again.
  if (!shown) return <p className="suite-hint">Loading…</p>;
  return (
    <div className="run-column">
      <div className="run-period">
        <SuiteTabs tabs={INSIGHT_RANGES} value={range} onChange={setRange} label="Period" />
        {shown.savings && (
          <Button aria-expanded={showsSettings} onClick={() => setShowsSettings(!showsSettings)}>
            {showsSettings ? "Close" : "Budget and savings settings"}
          </Button>
        )}
      </div>
      {shown.savings && showsSettings && <RunBudgetSettings onSaved={() => void reload()} />}
      <dl className="stat-tiles run-figures">
        {shown.savings && <SavingsTiles savings={shown.savings} budget={shown.budget} />}
        <WorkTiles metrics={shown} />
      </dl>
      <DailyBars days={shown.daily} />
      {shown.agents.length > 0 && <MemberTable members={shown.agents} />}
    </div>
  );
}

/**
 * Savings can't be null here, so a caller has to check for them first. The budget may still be
 * missing, in which case its tile is left out.
 */
type SavingsTilesProps = Pick<RunMetrics, "budget"> & { savings: NonNullable<RunMetrics["savings"]> };

function SavingsTiles({ savings, budget }: SavingsTilesProps) {
  // The names on the left depend on the order of the array on the right. The three amounts explain
  // the net figure in the hint, as work + tools − AI.
  const [time, tools, ai] = [savings.time_value_usd, savings.replaced_tools_usd, savings.ai_spend_usd].map(
    formatUsdAmount,
  );
  const spent = formatUsdAmount(budget?.spent_this_month_usd ?? 0);
  // Null covers both a missing budget and one without a cap. With a cap of 120 and 30 spent, the
  // tile says 25% used. With a cap of 0 the division gives no finite number, which formatPercent
  // shows as a dash. Tests therefore compare with null, so that a cap of 0 isn't taken for no cap.
  const cap = budget?.monthly_usd ?? null;
  return (
    <>
      <StatTile
        label="Net savings (estimate)"
        value={formatUsdAmount(savings.net_usd)}
        hint={`work ${time} + tools ${tools} − AI ${ai}`}
      />
      <StatTile
        label="Return on AI spend"
        value={savings.roi === null ? "—" : `${savings.roi}×`}
        hint={`at ${formatUsdAmount(savings.hourly_rate_usd)} an hour`}
      />
      {budget && (
        <StatTile
          label="Budget this month"
          value={cap === null ? "No cap" : `${spent} of ${formatUsdAmount(cap)}`}
          hint={cap === null ? `${spent} spent` : `${formatPercent(budget.spent_this_month_usd / cap)} used`}
        />
      )}
    </>
  );
}

function WorkTiles({ metrics }: { metrics: RunMetrics }) {
  // The figures arrive ready and are only formatted here. Rates are shares between 0 and 1, so
  // 0.875 is shown as 88%, and a rate of null as a dash rather than 0%.
  const { tasks, time_saved, spend_usd, reviews, workflows } = metrics;
  return (
    <>
      <StatTile label="Tasks done" value={tasks.done} hint={`${tasks.total} handed off`} />
      <StatTile
        label="Success rate"
        value={formatPercent(tasks.success_rate)}
        hint={`${tasks.failed} failed or rejected`}
      />
      <StatTile
        label="Time saved (estimate)"
        value={`${time_saved.hours} h`}
        hint={`${time_saved.minutes_per_task} min per finished task`}
      />
      <StatTile
        label={metrics.savings ? "Spend" : "Your spend"}
        value={formatUsd(spend_usd.total)}
        hint={`tasks ${formatUsd(spend_usd.tasks)} · chat ${formatUsd(spend_usd.chat)}`}
      />
      <StatTile
        label="Reviews on time"
        value={formatPercent(reviews.on_time_rate)}
        hint={`${reviews.reviewed} reviewed · ${reviews.escalated} escalated · ${tasks.in_review} waiting`}
      />
      <StatTile
        label="Workflow runs"
        value={workflows.runs}
        hint={`${workflows.succeeded} finished · ${workflows.failed} failed`}
      />
    </>
  );
}

/**
 * Rows are keyed by id because two members may have the same name. The order is the one in which
 * the metrics list them; the titles in the head must follow the order of the cells below.
 */
const MemberTable = ({ members }: { members: RunMetrics["agents"] }) => (
  <table className="run-table">
    <thead>
      <tr>
        {["Team member", "Done", "Failed", "In progress", "Spend"].map((title) => (
          <th key={title} scope="col">
            {title}
          </th>
        ))}
      </tr>
    </thead>
    <tbody>
      {members.map(({ agent_id, name, done, failed, in_progress, spend_usd }) => (
        <tr key={agent_id}>
          <td>{name}</td>
          <td>{done}</td>
          <td>{failed}</td>
          <td>{in_progress}</td>
          <td>{formatUsd(spend_usd)}</td>
        </tr>
      ))}
    </tbody>
  </table>
);
