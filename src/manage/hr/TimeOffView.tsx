/*
 * Shows a person's vacation and sick-day balance, their own leave requests and the pending ones
 * they may decide. One query loads all three lists of facts, and its act and busy are handed down
 * to both kinds of row, so a running change disables the buttons in each of them. The leave form
 * sends through the same act, while a change to the company holidays triggers a plain reload, as
 * it is made elsewhere.
 */
import { askText } from "../../app/controls/askText.ts";
import { Button } from "../../app/controls/Button.tsx";
import { confirmCancelling } from "../../app/notices/notices.ts";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useMark } from "../../app/suite/useMark.ts";
import { type CloudQuery, useCloudQuery } from "../../app/useCloudQuery.ts";
import { formatDay } from "../../lib/format/time.ts";
import type { LeaveRequest } from "../../lib/manage/hr.ts";
import { CompanyHolidays } from "./CompanyHolidays.tsx";
import { cancelLeave, decideLeave, getLeaveBalance, listLeave, requestLeave } from "./client.ts";
import { LeaveForm } from "./LeaveForm.tsx";

/**
 * Reads the three parts at once. A failed balance or own list rejects the whole load, whereas a
 * failed approval list becomes an empty one, which hides its section.
 */
async function loadTimeOff(isHr: boolean) {
  const [balance, own, toApprove] = await Promise.all([
    getLeaveBalance(),
    listLeave("mine"),
    // One's own time off doesn't depend on it.
    listLeave(isHr ? "all" : "team", "pending").catch(() => []),
  ]);
  return { balance, own, toApprove };
}

export function TimeOffView({ isHr }: { isHr: boolean }) {
  // isHr belongs in the key because it decides whether the approval list covers everybody or just
  // the team.
  const { data, error, busy, act, reload } = useCloudQuery(["hr-leave", isHr], () => loadTimeOff(isHr), {
    keepsAnswer: true,
  });
  const balance = data?.balance;
  return (
    <>
      {balance && (
        <p className="selectable">
          Vacation {balance.year}: {balance.vacation_left} of {balance.vacation_allowance} days left · Sick
          days used: {balance.sick_used}
        </p>
      )}
      <SuiteError text={error} />
      <LeaveForm onRequest={(leave) => act(() => requestLeave(leave))} />
      <CompanyHolidays isHr={isHr} onChange={() => void reload()} />
      {data && data.toApprove.length > 0 && (
        <section className="hr-section">
          <h3>To approve</h3>
          <ul className="suite-rows">
            {data.toApprove.map((leave) => (
              <WaitingLeave key={leave.id} leave={leave} busy={busy} act={act} />
            ))}
          </ul>
        </section>
      )}
      {data && (
        <section className="hr-section">
          <h3>My requests</h3>
          <ul className="suite-rows">
            {data.own.map((leave) => (
              <OwnLeave key={leave.id} leave={leave} busy={busy} act={act} />
            ))}
            {data.own.length === 0 && <li className="suite-hint">No leave requested yet.</li>}
          </ul>
        </section>
      )}
    </>
  );
}

/**
 * Shared by both kinds of row and by the cancel question, so that the question names the leave in
 * the same words as its row.
 */
const describe = ({ type, starts_on, ends_on, days }: LeaveRequest) =>
  `${type} · ${formatDay(starts_on)} → ${formatDay(ends_on)} (${days} days)`;

interface LeaveRowProps {
  leave: LeaveRequest;
  busy: boolean;
  act: CloudQuery<unknown>["act"];
}

function WaitingLeave({ leave, busy, act }: LeaveRowProps) {
  const { id, name, note } = leave;
  const decline = async () => {
    // The decision is sent outside act, so a rejection goes back to askText, which called send.
    // The empty act runs only once the decision has gone through.
    const send = async (reason: string) => {
      await decideLeave(id, false, reason);
      await act(async () => {});
    };
    const reason = await askText("Reason (shared with them)", "", { of: `reason against ${id}`, send });
    // Without a reason it is declined all the same.
    if (reason === null) await act(() => decideLeave(id, false, ""));
  };
  return (
    <li {...useMark(id)} className="suite-row">
      <span className="selectable">
        {name} · {describe(leave)}
        {note && ` · ${note}`}
      </span>
      <Button disabled={busy} onClick={() => void act(() => decideLeave(id, true))}>
        Approve
      </Button>
      <Button variant="quiet" disabled={busy} onClick={() => void decline()}>
        Decline
      </Button>
    </li>
  );
}

/**
 * Cancelling is offered for pending and approved leave; a request with another status shows its
 * status and the decision note without a button.
 */
function OwnLeave({ leave, busy, act }: LeaveRowProps) {
  const { id, status, decision_note } = leave;
  const cancel = async () => {
    // The request goes out only after a confirmed question, and through act, unlike the question
    // itself, so busy isn't held up by somebody still reading.
    if (await confirmCancelling("Cancel this time off?", "time off", describe(leave)))
      await act(() => cancelLeave(id));
  };
  return (
    <li {...useMark(id)} className="suite-row">
      <span className="selectable">
        {describe(leave)}{" "}
        <small>
          {status}
          {decision_note && ` · ${decision_note}`}
        </small>
      </span>
      {(status === "pending" || status === "approved") && (
        <Button variant="quiet" disabled={busy} onClick={() => void cancel()}>
          Cancel
        </Button>
      )}
    </li>
  );
}
