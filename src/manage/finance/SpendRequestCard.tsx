/*
 * Draws one spend request as a row, with the buttons that its list and status allow. Approving,
 * paying and cancelling go through `run`, which keeps the row's buttons disabled meanwhile and
 * hands the change to the `act` of the list's query. Rejecting takes its own path, because the
 * dialog that asks for the reason does the sending.
 */
import { askText } from "../../app/controls/askText.ts";
import { Button } from "../../app/controls/Button.tsx";
import { confirmCancelling } from "../../app/notices/notices.ts";
import { useMark } from "../../app/suite/useMark.ts";
import { useAction } from "../../app/useAction.ts";
import type { CloudQuery } from "../../app/useCloudQuery.ts";
import { formatCurrency } from "../../lib/format/money.ts";
import { formatDay } from "../../lib/format/time.ts";
import type { SpendRequest, SpendScope } from "../../lib/manage/finance.ts";
import { cancelSpendRequest, decideSpendRequest, paySpendRequest } from "./client.ts";

interface SpendRequestCardProps {
  request: SpendRequest;
  /** The list that it stands in, which says what can be done with it. */
  scope: SpendScope;
  act: CloudQuery<unknown>["act"];
}

export function SpendRequestCard({ request, scope, act }: SpendRequestCardProps) {
  const { id, title, vendor, kind, amount, currency, status, category, due_on, decision_note } = request;
  const { requester, over_budget } = request;
  const action = useAction();
  const { busy } = action;
  // Two layers: `action.run` gives this row its `busy`, while `act` belongs to the query that the
  // whole list shares.
  const run = (change: () => Promise<unknown>) => action.run(() => act(change));
  const reject = () =>
    askText("Why are you rejecting it?", "", {
      of: `reason against ${id}`,
      send: async (note) => {
        // An empty reason sends nothing, so the request stays pending.
        if (!note) return;
        // Sent outside `act`, so that a failure rejects `send` and reaches the dialog that holds
        // the typed reason.
        await decideSpendRequest(id, "reject", note);
        // The change itself is empty, as the decision is already stored; `act` is called for what
        // it does for the list around a change. If the decision fails, this isn't reached.
        await act(async () => {});
      },
    });
  const cancel = async () => {
    if (await confirmCancelling(`Cancel “${title}”?`, "request")) await run(() => cancelSpendRequest(id));
  };
  // Deciding and cancelling are offered for pending requests only; paying needs an approved one.
  const isPending = status === "pending";
  // Details that are missing are filtered out before the join, so no separator stands without a
  // text beside it. The requester is left out under “mine”, where it would be the reader.
  return (
    <li {...useMark(id)} className="suite-row">
      <div className="selectable">
        {title}
        {vendor && <small> · {vendor}</small>}
        <br />
        <small className="spend-about">
          {[
            kind,
            formatCurrency(amount, currency, 2),
            status,
            category,
            due_on && `due ${formatDay(due_on)}`,
            decision_note && `“${decision_note}”`,
            scope !== "mine" && requester && `from ${requester}`,
          ]
            .filter(Boolean)
            .join(" · ")}
        </small>
        {over_budget && <small className="spend-over"> · over budget</small>}
      </div>
      {scope === "to_approve" && isPending && (
        <>
          <Button disabled={busy} onClick={() => void run(() => decideSpendRequest(id, "approve"))}>
            Approve
          </Button>
          <Button variant="quiet" disabled={busy} onClick={() => void reject()}>
            Reject
          </Button>
        </>
      )}
      {scope === "all" && status === "approved" && (
        <Button disabled={busy} onClick={() => void run(() => paySpendRequest(id))}>
          Mark paid
        </Button>
      )}
      {scope === "mine" && isPending && (
        <Button variant="quiet" disabled={busy} onClick={() => void cancel()}>
          Cancel
        </Button>
      )}
    </li>
  );
}
