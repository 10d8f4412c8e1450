/*
 * Lists the spend requests of one scope together with what that scope needs: the form and the
 * budgets for one's own, a line of figures for all spend. One query loads all of it, keyed by the
 * scope and by how many requests are wanted, so a change of either loads anew. The form and the
 * cards make their changes through the `act` of that query, and what became of a submitted request
 * goes up through `onNotice`.
 */
import { Button } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useNewest } from "../../app/suite/useNewest.ts";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { formatCurrency } from "../../lib/format/money.ts";
import type { FinanceSummary, NewSpendRequest, SpendScope } from "../../lib/manage/finance.ts";
import { earlierText, NEWEST } from "../../lib/newest.ts";
import { createSpendRequest, getFinanceSummary, listBudgets, listSpendRequests } from "./client.ts";
import { SpendRequestCard } from "./SpendRequestCard.tsx";
import { SpendRequestForm } from "./SpendRequestForm.tsx";

/** The list can be used without what stands around it. */
async function loadSpend(scope: SpendScope, newest: number) {
  // All three are loaded at once, and the last two only for the scope that shows them. If they
  // fail, they become an empty list or null, which hides the budget choice or the figures. A
  // failure of the list itself still fails the whole load.
  const [list, budgets, summary] = await Promise.all([
    listSpendRequests(scope, newest),
    scope === "mine" ? listBudgets().catch(() => []) : [],
    scope === "all" ? getFinanceSummary().catch(() => null) : null,
  ]);
  return { ...list, budgets, summary };
}

interface SpendViewProps {
  scope: SpendScope;
  onNotice(text: string): void;
}

export function SpendView({ scope, onNotice }: SpendViewProps) {
  const { newest, showEarlier } = useNewest(scope);
  // The answer is kept only once more than the first `NEWEST` requests are asked for, that is
  // after earlier ones were wanted.
  const { data, error, act } = useCloudQuery(
    ["finance-requests", scope, newest],
    () => loadSpend(scope, newest),
    { keepsAnswer: newest > NEWEST },
  );
  const submit = (request: NewSpendRequest) => {
    // Cleared first, so that the success of an earlier request doesn't stand there if this one
    // fails.
    onNotice("");
    // The notice is set inside the change and after the request was created, so a failure skips
    // it. What `act` answers goes back to the form, which then clears its texts or keeps them.
    return act(async () => {
      const { over_budget } = await createSpendRequest(request);
      onNotice(
        over_budget
          ? "Submitted. This takes the budget over its limit, so your approver will see that."
          : "Submitted for approval.",
      );
    });
  };
  // While `data` is undefined the form is already usable, only without budgets to choose from. The
  // empty state waits for a loaded list, so it doesn't flash up during the load.
  return (
    <>
      <SuiteError text={error} />
      {scope === "mine" && <SpendRequestForm budgets={data?.budgets ?? []} onSubmit={submit} />}
      {data?.summary && <p className="selectable">{summaryText(data.summary)}</p>}
      {data?.requests.length === 0 &&
        (scope === "to_approve" ? (
          <EmptyState icon="wallet" title="Nothing is waiting for you." />
        ) : (
          <EmptyState icon="wallet" title="No requests yet.">
            {scope === "mine" && <p>Say above what the money is for. Whoever approves it is told.</p>}
          </EmptyState>
        ))}
      <ul className="suite-rows">
        {data?.requests.map((request) => (
          <SpendRequestCard key={request.id} request={request} scope={scope} act={act} />
        ))}
      </ul>
      {data && data.earlier > 0 && (
        <Button variant="quiet" onClick={showEarlier}>
          {earlierText(data.earlier)}
        </Button>
      )}
    </>
  );
}

const SHOWN_CATEGORIES = 4;

/**
 * Puts the month's figures on one line, parted by dots.
 */
export function summaryText(summary: FinanceSummary): string {
  const { month, spent_this_month, pending_approvals, to_pay, by_category } = summary;
  // One overdue entry is enough: with two to pay, one of them late, it reads “2 to pay (some
  // overdue)”.
  const overdue = to_pay.some(({ overdue }) => overdue) ? " (some overdue)" : "";
  // This cuts the list but doesn't sort it. The first four are the largest only if `by_category`
  // comes in that order.
  const categories = by_category
    .slice(0, SHOWN_CATEGORIES)
    .map(({ category, amount }) => `${category} ${formatCurrency(amount)}`);
  // Without categories nothing is spread in, so the line doesn't end in a separator.
  return [
    `${month}: ${formatCurrency(spent_this_month)} spent`,
    `${pending_approvals} waiting for approval`,
    `${to_pay.length} to pay${overdue}`,
    ...(categories.length > 0 ? [categories.join(", ")] : []),
  ].join(" · ");
}
