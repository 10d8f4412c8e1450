/*
 * Lets admins edit the team's budget and the figures behind the savings estimate; others see the
 * same form disabled. The settings are loaded first, and only then is the form mounted with them.
 * TYPING translates between the stored figures and the texts in the inputs, and the draft uses it
 * in both directions. After a save, the parent's figures and the settings are both loaded again.
 */
import { useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { TextArea, TextField } from "../../../app/controls/TextField.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useAction } from "../../../app/useAction.ts";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { type Typing, useRecordDraft } from "../../../app/useDraft.ts";
import type { RunSettings } from "../../../lib/agentTeam/records.ts";
import { getRunSettings, saveRunSettings } from "../client.ts";
import { NO_AMOUNT, readAmount } from "../figures.ts";
import { readTools, writeTools } from "./replacedTools.ts";

export function RunBudgetSettings({ onSaved }: { onSaved(): void }) {
  const { data, error, reload } = useCloudQuery(["run-settings"], getRunSettings);
  if (!data) return <SuiteError text={error} />;
  // The parent is only notified, but the reload of the settings is returned, so that the save
  // waits for it and the button stays disabled until then.
  const reloadAll = () => {
    onSaved();
    return reload();
  };
  return <BudgetForm settings={data} onSaved={reloadAll} />;
}

/**
 * Leaves out can_edit, which governs the form but is no figure to be typed or saved.
 */
type Figures = Omit<RunSettings, "can_edit">;
interface Fields {
  budget: string;
  rate: string;
  minutes: string;
  tools: string;
}
/**
 * What write produces, read must understand: a budget of null becomes an empty field, and an empty
 * field becomes null again, meaning no cap.
 */
const TYPING: Typing<Figures, Fields> = {
  write: (figures) => ({
    budget: figures.monthly_budget_usd?.toString() ?? "",
    rate: String(figures.hourly_rate_usd),
    minutes: String(figures.minutes_per_task),
    tools: writeTools(figures.replaced_tools),
  }),
  read(fields) {
    const monthly_budget_usd = readAmount(fields.budget);
    if (monthly_budget_usd === undefined) throw new Error(NO_AMOUNT);
    const [hourly_rate_usd, minutes] = [readAmount(fields.rate), readAmount(fields.minutes)];
    // Empty fields pass this check, because readAmount gives null for them and undefined only for
    // unusable text. Unlike the budget, these two have no state for "not set", so null becomes 0
    // below. Minutes are rounded to whole ones: 12.5 is saved as 13.
    if (hourly_rate_usd === undefined || minutes === undefined)
      throw new Error("Write the value of an hour and the minutes as numbers, such as 50.");
    return {
      monthly_budget_usd,
      hourly_rate_usd: hourly_rate_usd ?? 0,
      minutes_per_task: Math.round(minutes ?? 0),
      replaced_tools: readTools(fields.tools),
    };
  },
};

function BudgetForm({ settings, onSaved }: { settings: RunSettings; onSaved(): Promise<unknown> }) {
  const { can_edit, ...figures } = settings;
  const { fields, change, save: saveDraft } = useRecordDraft("budget of the AI team", figures, TYPING);
  const [isSaved, setSaved] = useState(false);
  const { busy, error, run, forget } = useAction();
  // Builds the props that an input needs for one of the fields. The key of the change is computed
  // from the name, so all four inputs share this handler.
  const field = (name: keyof Fields) => ({
    disabled: !can_edit,
    value: fields[name],
    // The note "Saved." and the outcome held by useAction belong to the text before this change,
    // so both are dropped as soon as someone types.
    onChange: ({ target }: { target: { value: string } }) => {
      change({ [name]: target.value });
      setSaved(false);
      forget();
    },
  });
  // The note is cleared first, so that an earlier success doesn't stand beside a new failure. If
  // saveDraft throws, for instance because read refused a text, the rest is skipped. The note is
  // set before the reload, as the figures are stored by then whatever the reload does.
  const save = async () => {
    setSaved(false);
    await saveDraft(saveRunSettings);
    setSaved(true);
    await onSaved();
  };
  return (
    <form
      className="suite-card run-form"
      onSubmit={(event) => {
        event.preventDefault();
        void run(save);
      }}
    >
      <h3>Budget and savings {!can_edit && "(admins can change these)"}</h3>
      <TextField
        label="Monthly budget for the whole AI team (USD, empty = no cap)"
        inputMode="decimal"
        {...field("budget")}
      />
      <TextField label="Value of an hour of work (USD)" inputMode="decimal" {...field("rate")} />
      <TextField
        label="Minutes a person would spend on a typical task"
        inputMode="numeric"
        {...field("minutes")}
      />
      <TextArea
        label="Tools the AI team replaced, one per line as “Name: monthly cost”"
        rows={3}
        placeholder={"Zendesk: 199\nOutreach: 120"}
        {...field("tools")}
      />
      {can_edit && (
        <div className="suite-bar">
          <Button type="submit" variant="primary" disabled={busy}>
            Save
          </Button>
          {isSaved && <p role="status">Saved.</p>}
          <SuiteError text={error} />
        </div>
      )}
    </form>
  );
}
