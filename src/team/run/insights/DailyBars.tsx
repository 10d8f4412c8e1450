/*
 * Draws one stacked bar per day from the counts of finished and failed tasks, with the highest
 * daily total as the label of the scale.
 */
import type { RunMetrics } from "../../../lib/agentTeam/records.ts";
import { formatUsd } from "../../../lib/format/money.ts";
import { formatDay } from "../../../lib/format/time.ts";

/** Done below, failed above it, on one scale for all days. */
export function DailyBars({ days }: { days: RunMetrics["daily"] }) {
  // Both parts of a day are stacked, so the scale follows their sum. With days of 3 + 1 and 6 + 2
  // it is 8, and the first day's parts take 37.5% and 12.5%. The 1 prevents a division by zero
  // when no day has a task, and a maximum of -Infinity when there are no days.
  const most = Math.max(1, ...days.map(({ done, failed }) => done + failed));
  const height = (count: number) => ({ height: `${(count / most) * 100}%` });
  return (
    <figure className="run-days">
      <figcaption>Tasks finished per day</figcaption>
      <span className="run-most">{most}</span>
      <ol>
        {days.map(({ date, done, failed, spend_usd }) => {
          // Serves as both label and tip, because the bars themselves contain no text.
          const text = `${formatDay(date)}: ${done} done, ${failed} failed, ${formatUsd(spend_usd)}`;
          return (
            <li key={date} aria-label={text} data-tip={text}>
              <span className="is-failed" style={height(failed)} />
              <span style={height(done)} />
            </li>
          );
        })}
      </ol>
      <p className="run-span">
        <time>{formatDay(days[0]?.date ?? "")}</time>
        <time>{formatDay(days.at(-1)?.date ?? "")}</time>
      </p>
    </figure>
  );
}
