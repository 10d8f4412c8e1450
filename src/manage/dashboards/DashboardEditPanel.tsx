/*
 * Offers what can be changed about a dashboard in edit mode: adding a widget, sharing and
 * deleting. The form builds a widget without an id; the panel gives it a random one and passes the
 * whole extended list to setWidgets. What the form shows is worked out on each render from the
 * stored choice and the metrics allowed now, so a choice that no longer fits is replaced without
 * being overwritten.
 */
import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { CheckField } from "../../app/controls/CheckField.tsx";
import { Dropdown } from "../../app/controls/Dropdown.tsx";
import { toOptions } from "../../app/controls/options.ts";
import type { CatalogMetric, Dashboard, NewWidget } from "../../lib/manage/dashboards.ts";
import type { Dashboards } from "./useDashboards.ts";

export const DashboardEditPanel = ({ board, dashboards }: { board: Dashboard; dashboards: Dashboards }) => (
  <div className="suite-panel">
    <AddWidgetForm
      metrics={dashboards.metrics}
      onAdd={(widget) =>
        dashboards.setWidgets(board, [...board.widgets, { ...widget, id: crypto.randomUUID() }])
      }
    />
    <div className="dash-settings">
      {board.can_share && (
        <CheckField checked={board.shared} onChange={(shared) => dashboards.share(board, shared)}>
          Share with the workspace
        </CheckField>
      )}
      <Button variant="danger" onClick={() => void dashboards.remove(board)}>
        Delete dashboard
      </Button>
    </div>
  </div>
);

interface AddWidgetFormProps {
  metrics: readonly CatalogMetric[];
  onAdd(widget: NewWidget): void;
}

export function AddWidgetForm({ metrics, onAdd }: AddWidgetFormProps) {
  // Holds what the user picked, not what is in force: metric, dimension and kind below are the
  // values to use, as a pick may be missing or not fit the metric.
  const [choice, setChoice] = useState<{ metric?: string; kind: string; dimension?: string }>({
    kind: "number",
  });
  const allowed = metrics.filter((metric) => metric.allowed);
  // The first allowed metric stands in until one is picked, and also when the picked one has left
  // the list or is no longer allowed.
  const metric = allowed.find(({ id }) => id === choice.metric) ?? allowed[0];
  // With no allowed metric there is nothing to add, so the form is left out. The hook has to stay
  // above this return, since React needs the same hooks on each render.
  if (!metric) return null;
  const dimensions = metric.dimensions?.filter((dimension) => dimension.allowed) ?? [];
  // Ids are looked up among the current metric's dimensions, so a pick made for another metric
  // survives if this one has the same id; otherwise the first allowed one counts.
  const dimension = dimensions.find(({ id }) => id === choice.dimension) ?? dimensions[0];
  // A breakdown needs a dimension. If "breakdown" was picked and the user turns to a metric
  // without dimensions, the form shows and adds a "number"; choice.kind keeps "breakdown", so it
  // returns with a metric that has some.
  const kind = choice.kind === "breakdown" && !dimension ? "number" : choice.kind;

  const widget = (): NewWidget => {
    const { id, label } = metric;
    if (kind === "breakdown" && dimension) {
      // A metric labelled "Cost" with the dimension "Team" gives "Cost by team".
      const title = `${label} by ${dimension.label.toLowerCase()}`;
      return { title, metric: id, kind, dimension: dimension.id };
    }
    return kind === "series"
      ? { title: `${label} per day`, metric: id, kind }
      : { title: label, metric: id, kind: "number" };
  };
  return (
    <form
      className="suite-bar"
      onSubmit={(event) => {
        event.preventDefault();
        onAdd(widget());
      }}
    >
      <Dropdown
        className="is-framed"
        label="Metric"
        value={metric.id}
        groups={toOptions(allowed.map(({ id, label }) => [id, label]))}
        onChange={(id) => setChoice({ ...choice, metric: id })}
      />
      <Dropdown
        className="is-framed"
        label="Show as"
        value={kind}
        groups={toOptions([
          ["number", "Total"],
          ["series", "Per day"],
          ...(dimension ? [["breakdown", "Breakdown"] as const] : []),
        ])}
        onChange={(id) => setChoice({ ...choice, kind: id })}
      />
      {kind === "breakdown" && dimension && (
        <Dropdown
          className="is-framed"
          label="Break down by"
          value={dimension.id}
          groups={toOptions(dimensions.map(({ id, label }) => [id, `by ${label.toLowerCase()}`]))}
          onChange={(id) => setChoice({ ...choice, dimension: id })}
        />
      )}
      <Button type="submit" icon="plus">
        Add
      </Button>
    </form>
  );
}
