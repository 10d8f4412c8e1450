/*
 * Shows one deal with its fields, its activities and a form to log more, and lets the user ask an
 * agent about it or delete it. Most changes pass through `change`, which runs the work within the
 * query's `act` and then tells the pipeline through `onChange`. Edits of fields also carry the
 * values they were based on. After an agent is asked, the deal is read repeatedly until its number
 * of answers differs from the number at the time of asking.
 */
import { useState } from "react";
import { changeFields } from "../../app/changeFields.ts";
import { askText } from "../../app/controls/askText.ts";
import { Button } from "../../app/controls/Button.tsx";
import { CheckField } from "../../app/controls/CheckField.tsx";
import { Dropdown } from "../../app/controls/Dropdown.tsx";
import { LinkedText } from "../../app/controls/LinkedText.tsx";
import { toOptions } from "../../app/controls/options.ts";
import { confirmAction, showError, showToast } from "../../app/notices/notices.ts";
import { LogEntry } from "../../app/suite/LogEntry.tsx";
import { NoteForm } from "../../app/suite/NoteForm.tsx";
import { SuiteDrawer } from "../../app/suite/SuiteDrawer.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { OutsideText } from "../../conversation/answer/OutsideText.tsx";
import { formatCurrency } from "../../lib/format/money.ts";
import {
  ACTIVITY_KINDS,
  type ActivityKind,
  type Deal,
  type DealChange,
  type DealRead,
} from "../../lib/manage/sales.ts";
import { useColleagues } from "../useColleagues.ts";
import { askWhyLost } from "./askWhyLost.ts";
import {
  askAgentAboutDeal,
  completeDealTask,
  deleteDeal,
  getDeal,
  logDealActivity,
  updateDeal,
} from "./client.ts";
import { contactText } from "./contactText.ts";
import { DealFields } from "./DealFields.tsx";

interface DealDrawerProps {
  id: string;
  onClose(): void;
  /** The deal isn't any more as the pipeline shows it. */
  onChange(): void;
}

const REFRESH_MS = 5000;
/**
 * Only entries of kind "agent" count, so a note logged in the meantime doesn't end the wait for an
 * answer.
 */
const answersIn = ({ activity }: Deal): number => activity.filter(({ kind }) => kind === "agent").length;

export function DealDrawer({ id, onClose, onChange }: DealDrawerProps) {
  /** How many answers of agents there were when one was asked. */
  const [answersBefore, setAnswersBefore] = useState<number | null>(null);
  // `act` answers whether its work succeeded, which `change` passes on to the fields and the form.
  const {
    data: deal,
    error,
    act,
  } = useCloudQuery(["sales-deal", id], () => getDeal(id), {
    // Gives the interval while the count is unchanged and false otherwise. With 2 answers at the
    // time of asking, it goes on every 5 seconds until there are 3. Before the first question
    // `answersBefore` is null, which equals no count, so nothing is repeated.
    refreshWhile: (deal) => answersIn(deal) === answersBefore && REFRESH_MS,
  });
  const { agents, nameOf } = useColleagues();
  // Failures end up in `act`, so callers get a boolean rather than a rejection.
  const change = (work: () => Promise<unknown>) =>
    act(async () => {
      // Must finish first: a failure here skips `onChange`, and the pipeline isn't read again for
      // nothing.
      await work();
      onChange();
    });
  // The inner `read` is the one changeFields hands over and hides the outer one, so the request
  // uses what changeFields decided on.
  const save = (fields: DealChange, read: DealRead) =>
    changeFields(id, fields, read, (read) => updateDeal(id, fields, read));
  const ask = async (agentId: string) => {
    const question = ["What should the agent do?", "Suggest and draft the next step"] as const;
    const send = async (task: string) => {
      await askAgentAboutDeal(id, agentId, task);
      // The request is already made; the empty work serves only to pass through `act` and call
      // `onChange`. A failed request rejects before this and is left to the dialog that called
      // `send`.
      await change(async () => {});
    };
    const task = await askText(...question, { of: `task about deal ${id}`, send });
    const isAsked = task !== null || (await change(() => askAgentAboutDeal(id, agentId, "")));
    if (!isAsked || !deal) return;
    // `deal` is the one from the render in which the agent was chosen, so this is the count before
    // asking. If an answer has already arrived, the counts differ and the repeated reading doesn't
    // even begin.
    setAnswersBefore(answersIn(deal));
    showToast("The answer will appear among the activities.");
  };
  // Handles its own failure instead of using `change`: the error is shown as a notice and the
  // drawer stays open. The pipeline is told and the drawer closed only after the deal is gone.
  const remove = async ({ title }: Deal) => {
    if (!(await confirmAction({ title: `Delete "${title}"?`, confirmLabel: "Delete", danger: true }))) return;
    try {
      await deleteDeal(id);
      onChange();
      onClose();
    } catch (reason) {
      showError(reason);
    }
  };
  // `||` also covers a company name that is empty, not just a deal that hasn't loaded yet.
  const company = deal?.account_name || "Deal";
  return (
    <SuiteDrawer title={company} label={company} onClose={onClose}>
      {deal && <DealText deal={deal} />}
      {!deal && !error && <p className="suite-hint">Loading…</p>}
      <SuiteError text={error} />
      {deal && (
        <>
          <DealFields
            deal={deal}
            agents={agents}
            onChange={(fields, read) => change(() => save(fields, read))}
            onLose={(read) =>
              void askWhyLost(id, async (lost_reason) => {
                // Stage and reason travel in one change, so the deal isn't stored as lost without
                // its reason in between. `save` is called without `change` here so that a failure
                // rejects into this callback instead of becoming false.
                await save({ stage: "lost", lost_reason }, read);
                // Makes up for what calling `save` directly left out: the pipeline hears of the
                // change.
                await change(async () => {});
              })
            }
            onAsk={(agentId) => void ask(agentId)}
          />
          <ActivityForm
            dealId={id}
            onLog={(kind, body) => change(() => logDealActivity({ kind, body, deal_id: id }))}
          />
          {deal.activity.map((activity) => (
            <LogEntry
              key={activity.id}
              by={activity.kind === "agent" ? nameOf(null, activity.agent_id ?? "") : activity.kind}
              at={activity.created_at}
            >
              {activity.kind === "task" && (
                <TaskCheck {...activity} onDone={() => void change(() => completeDealTask(activity.id))} />
              )}
              {activity.kind === "agent" && <OutsideText text={activity.body} />}
              {activity.kind !== "task" && activity.kind !== "agent" && (
                <LinkedText own text={activity.body} />
              )}
            </LogEntry>
          ))}
          <Button variant="danger" onClick={() => void remove(deal)}>
            Delete deal
          </Button>
        </>
      )}
    </SuiteDrawer>
  );
}

/**
 * The weighted amount is the amount times its probability in percent: 2000 at 30% gives 600. The
 * reason for a loss is shown only while the stage is "lost", even if the deal still carries one.
 */
function DealText({ deal }: { deal: Deal }) {
  const { title, amount, currency, probability, contact, stage, lost_reason } = deal;
  return (
    <>
      <h3 className="selectable">{title}</h3>
      <p className="suite-hint">
        {formatCurrency(amount, currency)} · {probability}% ·{" "}
        {formatCurrency((amount * probability) / 100, currency)} weighted
      </p>
      {contact && <p className="selectable">{contactText(contact)}</p>}
      {stage === "lost" && lost_reason && <p>Lost: {lost_reason}</p>}
    </>
  );
}

interface ActivityFormProps {
  dealId: string;
  onLog(kind: ActivityKind, text: string): Promise<boolean>;
}

/**
 * The order of arguments turns here: NoteForm sends the text first, `onLog` takes the kind first.
 */
function ActivityForm({ dealId, onLog }: ActivityFormProps) {
  // Kept here, above the form, so the kind last chosen is the one NoteForm gets as its usual one.
  const [usual, setUsual] = useState<ActivityKind>("note");
  return (
    <NoteForm
      label="Log a note, call or task"
      about={`deal ${dealId}`}
      action="Add"
      usual={usual}
      onSend={(text, kind) => onLog(kind, text)}
    >
      {(kind, choose) => (
        <Dropdown
          className="is-framed"
          label="Activity type"
          value={kind}
          groups={toOptions(ACTIVITY_KINDS.map((id) => [id, id]))}
          onChange={(id) => {
            // Sets the kind in the form itself; the next line remembers it as the usual one.
            choose(id as ActivityKind);
            setUsual(id as ActivityKind);
          }}
        />
      )}
    </NoteForm>
  );
}

/**
 * DealDrawer spreads a whole activity into these, so `body` and `done` must keep the names they
 * have there.
 */
interface TaskCheckProps {
  body: string;
  done: boolean;
  onDone(): void;
}

const TaskCheck = ({ body, done, onDone }: TaskCheckProps) => (
  <CheckField checked={done} onChange={onDone}>
    {body}
  </CheckField>
);
