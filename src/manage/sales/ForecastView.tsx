/*
 * Shows the sales forecast as a table with one row per month, and below it the open deals whose
 * close date has passed. It only reads: one query supplies both parts.
 */
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { formatCurrency } from "../../lib/format/money.ts";
import { getSalesForecast } from "./client.ts";

/**
 * Tells the server how far to look. The rows are drawn from the months it returns, so the table
 * needs no change when this does.
 */
const MONTHS = 6;

export function ForecastView() {
  const { data, error } = useCloudQuery(["sales-forecast"], () => getSalesForecast(MONTHS));
  // Everything below relies on `data`, so the error or the loading text has to return first.
  if (!data) return error ? <SuiteError text={error} /> : <p className="suite-hint">Loading…</p>;
  // With one overdue deal the sentence reads "1 open deal is past its close date", followed by its
  // title; with none it's left out.
  const { months, overdue } = data;
  return (
    <>
      <table className="suite-table selectable">
        <thead>
          <tr>
            <th>Close month</th>
            <th>Won</th>
            <th>Weighted pipeline</th>
            <th>Best case</th>
            <th>Deals</th>
          </tr>
        </thead>
        <tbody>
          {months.map(({ month, won, weighted, best_case, deals }) => (
            <tr key={month}>
              <th scope="row">{month}</th>
              <td>{formatCurrency(won)}</td>
              <td>{formatCurrency(weighted)}</td>
              <td>{formatCurrency(best_case)}</td>
              <td>{deals}</td>
            </tr>
          ))}
        </tbody>
      </table>
      {overdue.length > 0 && (
        <p>
          {overdue.length} open {overdue.length === 1 ? "deal is" : "deals are"} past its close date:{" "}
          {overdue.map(({ title }) => title).join(", ")}
        </p>
      )}
    </>
  );
}
