/*
 * Shows the budgets with what is spent, pending and left of each, and lets one be set through a
 * dialog. One query feeds both the table and the dialog: the dialog looks up the typed name among
 * the rows already loaded, so that the save can say which amount had been read. Once the save is
 * through, the query is reloaded, which also moves the page from its empty state to the table.
 */
import { changeFields } from "../../app/changeFields.ts";
import { Button } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { askTexts } from "../../app/notices/notices.ts";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { formatCurrency } from "../../lib/format/money.ts";
import { readNumber } from "../../lib/format/readNumber.ts";
import type { BudgetUse } from "../../lib/manage/finance.ts";
import { createBudget, listBudgets } from "./client.ts";
import "./finance.css";

export function BudgetsView() {
  const { data, error, reload } = useCloudQuery(["finance-budgets"], () => listBudgets<BudgetUse>());
  const create = () =>
    askTexts("New budget", [{ label: "Budget name (e.g. Travel)" }, { label: "Monthly amount" }], {
      of: "new budget",
      async send([name = "", monthly = ""]) {
        // A missing result becomes 0, so that the next check turns down unreadable text, zero and
        // negative amounts alike.
        const amount = readNumber(monthly, false) ?? 0;
        // The negated comparison also catches NaN, which `amount <= 0` would let through.
        if (!(amount > 0)) throw new Error("Write the monthly amount as a number, such as 500.");
        // Case doesn't matter: “travel” finds “Travel”, whose amount is then sent as the one read.
        // Without a match the read amount is null.
        const known = data?.find((budget) => budget.name.toLowerCase() === name.toLowerCase());
        const read = { amount: known?.amount ?? null };
        await changeFields(`budget ${name}`, { amount }, read, (read) =>
          createBudget({ name, amount, read }),
        );
        await reload();
      },
    });
  const newBudget = (
    <Button variant="primary" icon="plus" onClick={() => void create()}>
      Budget
    </Button>
  );
  // Needs a loaded list: while `data` is undefined the comparison fails, and the page below is
  // drawn without a table.
  if (data?.length === 0)
    return (
      <>
        <SuiteError text={error} />
        <EmptyState icon="wallet" title="No budgets yet">
          <p>Once there is one, requests can be made against it, and you see what is left of it.</p>
          {newBudget}
        </EmptyState>
      </>
    );
  return (
    <>
      <div className="suite-bar">{newBudget}</div>
      <SuiteError text={error} />
      {data && <BudgetTable budgets={data} />}
    </>
  );
}

const BudgetTable = ({ budgets }: { budgets: readonly BudgetUse[] }) => (
  <table className="suite-table selectable">
    <thead>
      <tr>
        <th>Budget</th>
        <th>Period</th>
        <th>Spent</th>
        <th>Pending</th>
        <th>Remaining</th>
      </tr>
    </thead>
    <tbody>
      {budgets.map((budget) => {
        // Missing sums count as 0, and a missing `remaining` falls back to the whole amount: an
        // unused budget of 500 shows 0, 0 and 500.
        const { id, name, amount, period, currency, spent = 0, pending = 0, used_pct } = budget;
        return (
          <tr key={id} className={`budget is-${budgetTone(budget)}`}>
            <th scope="row">{name}</th>
            <td>{period}</td>
            <td>
              {formatCurrency(spent, currency, 2)}
              {typeof used_pct === "number" && ` (${used_pct}%)`}
            </td>
            <td>{formatCurrency(pending, currency, 2)}</td>
            <td>{formatCurrency(budget.remaining ?? amount, currency, 2)}</td>
          </tr>
        );
      })}
    </tbody>
  </table>
);

export function budgetTone({ used_pct }: Pick<BudgetUse, "used_pct">): "over" | "warn" | "ok" {
  // A share of null counts as 0 and so as “ok”. Exactly 100 is still a warning, as the budget is
  // used up but not exceeded; 101 is over.
  const used = used_pct ?? 0;
  if (used > 100) return "over";
  return used >= 80 ? "warn" : "ok";
}
