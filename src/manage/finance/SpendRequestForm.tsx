/*
 * Collects a new spend request and hands it to `onSubmit`. What is entered sits in four drafts,
 * which `submit` turns into one request with trimmed texts, a numeric amount and null for what was
 * left open. A submit passes through `run`, which gives `busy`, then through `sendOnce` of the
 * text draft, and then reaches `submit`. After a success only the texts are cleared: kind, day and
 * budget stay for the next request.
 */
import { Button } from "../../app/controls/Button.tsx";
import { Dropdown } from "../../app/controls/Dropdown.tsx";
import { NumberField } from "../../app/controls/NumberField.tsx";
import { toOptions } from "../../app/controls/options.ts";
import { TextField } from "../../app/controls/TextField.tsx";
import { useAction } from "../../app/useAction.ts";
import { useDraft } from "../../app/useDraft.ts";
import { type Budget, type NewSpendRequest, SPEND_KINDS, type SpendKind } from "../../lib/manage/finance.ts";
import "./finance.css";

interface SpendRequestFormProps {
  budgets: readonly Budget[];
  /** Answers whether it worked; else the texts stay. */
  onSubmit(request: NewSpendRequest): Promise<boolean>;
}

/**
 * Typed as a full record, so that a kind added to `SpendKind` doesn't compile until it has a name
 * here.
 */
const KIND_NAMES: Record<SpendKind, string> = { expense: "Expense", purchase: "Purchase", bill: "Bill" };
/**
 * Both the start of the draft and what it is reset to. The amount is text while it is typed and
 * becomes a number only for the check and the request.
 */
const EMPTY = { title: "", vendor: "", amount: "" };

export function SpendRequestForm({ budgets, onSubmit }: SpendRequestFormProps) {
  const [kind, setKind] = useDraft<SpendKind>("kind of spend request", "expense");
  const [texts, setTexts, sendOnce] = useDraft("spend request", EMPTY);
  const [date, setDate] = useDraft("day of a spend request", "");
  // An empty string is the choice “No budget”, and is sent as null.
  const [budget, setBudget] = useDraft("budget of a spend request", "");
  const { busy, run } = useAction();
  // `Number("")` is 0 and `Number("abc")` is NaN; neither is above 0, so an empty or unreadable
  // amount keeps the form from being sent.
  const isReady = texts.title.trim() !== "" && Number(texts.amount) > 0;

  const submit = async () => {
    const request = {
      title: texts.title.trim(),
      amount: Number(texts.amount),
      vendor: texts.vendor.trim(),
      budget_id: budget || null,
    };
    // A date field without a day holds an empty string, which is sent as null.
    const day = date || null;
    // The one date field serves two meanings: 2026-05-04 goes out as `due_on` for a bill, but as
    // `spent_on` for an expense or a purchase. Its label changes along with the kind.
    const isStored = await onSubmit(
      kind === "bill" ? { ...request, kind, due_on: day } : { ...request, kind, spent_on: day },
    );
    if (isStored) setTexts(EMPTY);
  };
  const textField = (name: keyof typeof EMPTY, label: string) => ({
    "aria-label": label,
    placeholder: label,
    value: texts[name],
    // The three texts share one draft, so the others have to be copied along or they would be
    // lost.
    onChange: ({ target }: { target: HTMLInputElement }) => setTexts({ ...texts, [name]: target.value }),
  });
  return (
    <form
      className="suite-bar spend-form"
      onSubmit={(event) => {
        // Otherwise the browser would submit the form by itself and load the page anew.
        event.preventDefault();
        // Checked here too, so that sending doesn't rest on the button's disabled state alone.
        if (isReady) void run(() => sendOnce(submit));
      }}
    >
      <Dropdown
        className="is-framed"
        label="Type"
        value={kind}
        groups={toOptions(SPEND_KINDS.map((id) => [id, KIND_NAMES[id]]))}
        onChange={(id) => setKind(id as SpendKind)}
      />
      <TextField {...textField("title", "What for")} className="is-wide" maxLength={200} spellCheck />
      <TextField {...textField("vendor", "Vendor")} maxLength={200} />
      <NumberField
        aria-label="Amount"
        placeholder="Amount"
        min={0}
        step={0.01}
        value={texts.amount}
        onChange={(amount) => setTexts({ ...texts, amount })}
      />
      <TextField
        type="date"
        label={kind === "bill" ? "Due date" : "Date"}
        value={date}
        onChange={({ target }) => setDate(target.value)}
      />
      {budgets.length > 0 && (
        <Dropdown
          className="is-framed"
          label="Budget"
          value={budget}
          groups={toOptions([["", "No budget"], ...budgets.map(({ id, name }) => [id, name] as const)])}
          onChange={setBudget}
        />
      )}
      <Button type="submit" variant="primary" icon="plus" busy={busy} disabled={!isReady}>
        Submit
      </Button>
    </form>
  );
}
