import { useEffect, useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { TextArea, TextField } from "../../../app/controls/TextField.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useAction } from "../../../app/useAction.ts";
import type { RunSettings } from "../../../lib/agentTeam/records.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import { conflictIn } from "../../../services/controlPlane/client.ts";
import { getRunSettings, saveRunSettings } from "../client.ts";
import { NO_AMOUNT, readAmount } from "../figures.ts";
import { readTools, writeTools } from "./replacedTools.ts";

export function RunBudgetSettings({ onSaved }: { onSaved(): void }) {
  // Always loaded anew: the form keeps what it began with.
  const [settings, setSettings] = useState<RunSettings | null>(null);
  const [error, setError] = useState<string | null>(null);
  useEffect(() => {
    getRunSettings().then(setSettings, (reason) => setError(messageOf(reason)));
  }, []);
  if (!settings) return <SuiteError text={error} />;
  return <BudgetForm settings={settings} onSaved={onSaved} />;
}

const fieldsOf = (settings: Omit<RunSettings, "can_edit">) => ({
  budget: settings.monthly_budget_usd?.toString() ?? "",
  rate: String(settings.hourly_rate_usd),
  minutes: String(settings.minutes_per_task),
  tools: writeTools(settings.replaced_tools),
});

function BudgetForm({ settings, onSaved }: { settings: RunSettings; onSaved(): void }) {
  const { can_edit } = settings;
  const [fields, setFields] = useState(() => fieldsOf(settings));
  /** As they were when the changes began: somebody else may save meanwhile. */
  const [read, setRead] = useState<Omit<RunSettings, "can_edit">>(settings);
  const [isSaved, setSaved] = useState(false);
  const { busy, error, run, forget } = useAction();
  const field = (name: keyof typeof fields) => ({
    disabled: !can_edit,
    value: fields[name],
    onChange: ({ target }: { target: { value: string } }) => {
      setFields((now) => ({ ...now, [name]: target.value }));
      setSaved(false);
      forget();
    },
  });
  const save = async () => {
    setSaved(false);
    const monthly_budget_usd = readAmount(fields.budget);
    if (monthly_budget_usd === undefined) throw new Error(NO_AMOUNT);
    const [hourly_rate_usd, minutes] = [readAmount(fields.rate), readAmount(fields.minutes)];
    if (hourly_rate_usd === undefined || minutes === undefined)
      throw new Error("Write the value of an hour and the minutes as numbers, such as 50.");
    const typed = {
      monthly_budget_usd,
      hourly_rate_usd: hourly_rate_usd ?? 0,
      minutes_per_task: Math.round(minutes ?? 0),
      replaced_tools: readTools(fields.tools),
    };
    const saved = await saveRunSettings(typed, read).catch((reason) => {
      const conflict = conflictIn<typeof typed>(reason);
      if (conflict) {
        setFields(fieldsOf(conflict.yours));
        setRead(conflict.now);
      }
      throw reason;
    });
    setFields(fieldsOf(saved));
    setRead(saved);
    setSaved(true);
    onSaved();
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
