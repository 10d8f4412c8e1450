/*
 * Shows the selected dashboard with its numbers, and around it the ways to get a first or a
 * further one. The Dashboards object from the page holds the boards, the selection and the edit
 * mode, and changes go back through its functions; this code itself keeps just the date range and
 * whether the history is open. DashboardView reads the numbers for its board and range and hands
 * each card its own part by the widget's id.
 */
import { useRef, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Dropdown } from "../../app/controls/Dropdown.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { toOptions } from "../../app/controls/options.ts";
import { SavedField } from "../../app/controls/SavedField.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useArrival } from "../../app/useArrival.ts";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { type Cadence, DASHBOARD_RANGES, type Dashboard } from "../../lib/manage/dashboards.ts";
import { getDashboardData } from "./client.ts";
import { DashboardDesigner } from "./DashboardDesigner.tsx";
import { DashboardEditPanel } from "./DashboardEditPanel.tsx";
import { DashboardHistory } from "./DashboardHistory.tsx";
import type { Dashboards } from "./useDashboards.ts";
import { WidgetCard } from "./WidgetCard.tsx";
import "./dashboards.css";

interface DashboardsSectionProps {
  dashboards: Dashboards;
  /** While a suite is looked at: the range and what is half written stay. */
  isHidden: boolean;
}

export function DashboardsSection({ dashboards, isHidden }: DashboardsSectionProps) {
  // Until isLoaded is set, neither the designer nor the empty state appears. An error holds back
  // the empty state too, so that a failed request doesn't look like a workspace without
  // dashboards.
  const { selected, isLoaded, editing, error, create } = dashboards;
  // Kept here because the key on the board's id mounts DashboardView anew for another board: the
  // range carries over from board to board, while an open history closes.
  const [days, setDays] = useState<number>(30);
  return (
    <div className="suite-frame manage-suite manage-dashboards" hidden={isHidden}>
      <SuiteError text={error} />
      {isLoaded && !editing && <DashboardDesigner onCreate={create} />}
      {isLoaded && !selected && !error && (
        <EmptyState icon="layout-dashboard" title="MANAGE">
          <p>
            Dashboards for your workspace: AI usage and spend, RUN tasks, VARO, Spaces and files. Everyone
            sees the numbers their role allows.
          </p>
          <div className="dash-first">
            <Button
              variant="primary"
              onClick={() => void create({ title: "Workspace overview", template: "overview" })}
            >
              Create the workspace overview
            </Button>
            <Button onClick={() => void create({ title: "New dashboard", widgets: [] }, true)}>
              Start from scratch
            </Button>
          </div>
        </EmptyState>
      )}
      {selected && (
        <DashboardView
          key={selected.id}
          board={selected}
          dashboards={dashboards}
          days={days}
          onDays={setDays}
        />
      )}
    </div>
  );
}

interface DashboardViewProps {
  board: Dashboard;
  dashboards: Dashboards;
  days: number;
  onDays(days: number): void;
}

function DashboardView({ board, dashboards, days, onDays }: DashboardViewProps) {
  // The edit mode comes from the shared object and not from local state, because the section above
  // needs it as well: it puts the designer away during editing.
  const { editing, setEditing, setWidgets, rename, setReport, titleError } = dashboards;
  // The dropdown works with strings, so a report of null is shown as "" and "" is turned back into
  // null before setReport. Removing a card compares widget objects from this very list, so exactly
  // the clicked one is left out, whatever titles the others have.
  const { id, title, widgets, report } = board;
  const [showsHistory, setShowsHistory] = useState(false);
  // Empty during editing, when a field takes the heading's place. The tabIndex of -1 lets code
  // focus the heading without making it a stop for the Tab key.
  const heading = useRef<HTMLHeadingElement>(null);
  useArrival(heading);
  // Widgets that stay keep their numbers while those of a new one are read, but not over another period.
  const answer = useCloudQuery(
    ["dashboard-data", id, days, widgets.map((widget) => widget.id)],
    async () => ({ days, ...(await getDashboardData(id, days)) }),
    { keepsAnswer: true },
  );
  // The answer carries the days it was asked for, because keepsAnswer can still hand out the
  // former one. After a switch from 30 to 7 days, 30 doesn't equal 7, so the cards get undefined
  // until the new numbers are there. When just a widget is added, the days agree: the old cards
  // keep their numbers and the new one has none yet.
  const data = answer.data?.days === days ? answer.data.widgets : {};
  return (
    <>
      <SuiteError text={titleError} onSaveAgain={() => rename(board, title)} />
      <header className="dash-head">
        {editing ? (
          <SavedField
            of={`title of ${id}`}
            aria-label="Dashboard title"
            maxLength={120}
            value={title}
            onSave={(text, read) => {
              const next = text.trim();
              // A title of nothing but spaces ends here with a message and never reaches rename.
              if (!next) return "Enter a title.";
              // The board is passed with the title that the field reports as read, which needn't
              // be the one in this render; the trimmed text goes along as the new title.
              rename({ ...board, title: read }, next);
            }}
          />
        ) : (
          <h1 ref={heading} tabIndex={-1}>
            {title}
          </h1>
        )}
        <Dropdown
          className="is-framed"
          label="Date range"
          value={String(days)}
          groups={toOptions(DASHBOARD_RANGES.map((range) => [range, `Last ${range} days`]))}
          onChange={(range) => onDays(Number(range))}
        />
        <Dropdown
          className="is-framed"
          label="Email me this dashboard"
          value={report ?? ""}
          groups={toOptions([
            ["", "No email"],
            ["daily", "Email me daily"],
            ["weekly", "Email me weekly"],
          ])}
          onChange={(cadence) => setReport(board, (cadence || null) as Cadence | null)}
        />
        {board.can_edit && <Button onClick={() => setEditing(!editing)}>{editing ? "Done" : "Edit"}</Button>}
        <Button aria-expanded={showsHistory} onClick={() => setShowsHistory(!showsHistory)}>
          History
        </Button>
      </header>
      {showsHistory && <DashboardHistory board={board} onRestore={dashboards.restore} />}
      {editing && <DashboardEditPanel board={board} dashboards={dashboards} />}
      <SuiteError text={answer.error} />
      {widgets.length === 0 && <p className="suite-hint">No widgets yet. Choose Edit to add one.</p>}
      <ul className="dash-grid">
        {widgets.map((widget) => (
          <WidgetCard
            key={widget.id}
            w={widget}
            data={data[widget.id]}
            days={days}
            onRemove={
              editing
                ? () =>
                    setWidgets(
                      board,
                      widgets.filter((other) => other !== widget),
                    )
                : undefined
            }
          />
        ))}
      </ul>
    </>
  );
}
