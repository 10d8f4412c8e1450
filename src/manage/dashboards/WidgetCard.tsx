/*
 * Draws one dashboard widget as a list item and, when the widget has a dimension, lets the user
 * open a breakdown item to see its values per day. The loaded data goes to a body component that
 * picks the drawing from the fields it finds there, not from the widget's kind. Clicking a keyed
 * item stores it in the card's state, which mounts a second query whose result runs through the
 * same body component. Both bar drawings share one scaling helper.
 */
import { useState } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { formatMetricValue } from "../../lib/format/metric.ts";
import { formatDay } from "../../lib/format/time.ts";
import type { BreakdownItem, DashboardWidget, Point, WidgetData } from "../../lib/manage/dashboards.ts";
import { queryMetricSeries } from "./client.ts";

interface WidgetCardProps {
  w: DashboardWidget;
  /** Undefined until it is loaded. */
  data: WidgetData | undefined;
  /**
   * Used for the per-day query of an opened item; `data` is drawn as it comes and isn't cut to
   * this range here.
   */
  days: number;
  /** While the dashboard is edited. */
  onRemove?: (() => void) | undefined;
}

export function WidgetCard({ w, data, days, onRemove }: WidgetCardProps) {
  const { title, kind, metric, dimension } = w;
  // Holds the whole item, since the details need its label for the heading and its key for the
  // query. Null means that no details are shown.
  const [open, setOpen] = useState<BreakdownItem | null>(null);
  return (
    <li className={`dash-card ${kind === "number" ? "" : "is-wide"}`}>
      <header>
        <h3>{title}</h3>
        {onRemove && (
          <button type="button" className="dash-link" aria-label={`Remove ${title}`} onClick={onRemove}>
            remove
          </button>
        )}
      </header>
      <WidgetBody data={data} onOpen={dimension ? setOpen : undefined} />
      {dimension && open?.key !== undefined && (
        <section className="dash-details" aria-label={`${open.label} per day`}>
          <header>
            {open.label} per day
            <IconButton icon="x" size={13} label="Close details" onClick={() => setOpen(null)} />
          </header>
          <ItemSeries metric={metric} dimension={dimension} itemKey={open.key} days={days} />
        </section>
      )}
    </li>
  );
}

interface ItemSeriesProps {
  metric: string;
  dimension: string;
  itemKey: string;
  days: number;
}

/**
 * The query key repeats each argument of the request, so that another item or range counts as
 * another query and doesn't show the previous one's points.
 */
function ItemSeries({ metric, dimension, itemKey, days }: ItemSeriesProps) {
  const { data, error } = useCloudQuery(["metric-series", metric, dimension, itemKey, days], () =>
    queryMetricSeries(metric, dimension, itemKey, days),
  );
  // An error takes precedence over data that may still be there, and is wrapped so that the body
  // draws it like an error the server put into a widget.
  return <WidgetBody data={error ? { error } : data} />;
}

interface WidgetBodyProps {
  data: WidgetData | undefined;
  onOpen?: ((item: BreakdownItem) => void) | undefined;
}

/**
 * The order of the checks matters: `locked` comes before `value`, so data that holds both shows
 * the reason and not the number. Whatever matches none of the checks is taken for a breakdown.
 */
function WidgetBody({ data, onOpen }: WidgetBodyProps) {
  if (!data) return <p className="suite-hint">Loading…</p>;
  if ("locked" in data) {
    return (
      <p className="dash-locked">
        <Icon name="lock" size={14} />
        {data.reason}
      </p>
    );
  }
  if ("error" in data) return <p className="suite-hint">{data.error}</p>;
  // Tests that the field is there, not that it is truthy, so a value of 0 is still drawn as a
  // number.
  if ("value" in data)
    return <p className="dash-number selectable">{formatMetricValue(data.value, data.unit)}</p>;
  if ("points" in data) return <SeriesBars points={data.points} unit={data.unit} />;
  return <BreakdownBars items={data.items} unit={data.unit} onOpen={onOpen} />;
}

/**
 * Starting at 1 keeps the divisor above zero for empty or all-zero rows. Rows of 3 and 1 give 3,
 * so their bars fill 100% and about 33%; a lone 0.5 gives 1 and fills 50%.
 */
const scaleOf = (rows: readonly { value: number }[]) =>
  rows.reduce((most, { value }) => Math.max(most, value), 1);

/**
 * A bar is at least 2% high, so that a day with zero can still be seen and hovered: with a scale
 * of 40, a value of 10 gives 25% and 0 gives 2%. The date is the React key, so a date may occur
 * just once in `points`.
 */
export function SeriesBars({ points, unit }: { points: readonly Point[]; unit: string }) {
  const scale = scaleOf(points);
  return (
    <div className="dash-series" role="img" aria-label="Daily values">
      {points.map(({ date, value }) => (
        <span key={date} data-tip={`${formatDay(date)}: ${formatMetricValue(value, unit)}`}>
          <i style={{ height: `${Math.max(2, (value / scale) * 100)}%` }} />
        </span>
      ))}
    </div>
  );
}

interface BreakdownBarsProps {
  items: readonly BreakdownItem[];
  unit: string;
  onOpen?: ((item: BreakdownItem) => void) | undefined;
}

/**
 * An item becomes a button only if it has a key and the caller passed `onOpen`; otherwise its
 * label is plain text. Items without a key use their label as React key, so those labels must
 * differ. Unlike the daily bars there is no minimum width, and zero leaves the bar empty.
 */
function BreakdownBars({ items, unit, onOpen }: BreakdownBarsProps) {
  if (items.length === 0) return <p className="suite-hint">Nothing in this range.</p>;
  const scale = scaleOf(items);
  return (
    <ul className="dash-breakdown">
      {items.map((item) => (
        <li key={item.key ?? item.label}>
          {item.key !== undefined && onOpen ? (
            <button
              type="button"
              className="dash-link"
              data-tip={`${item.label} per day`}
              onClick={() => onOpen(item)}
            >
              {item.label}
            </button>
          ) : (
            <span>{item.label}</span>
          )}
          <i>
            <b style={{ width: `${(item.value / scale) * 100}%` }} />
          </i>
          <span>{formatMetricValue(item.value, unit)}</span>
        </li>
      ))}
    </ul>
  );
}
