/*
 * Creates a new alert rule or edits an existing one. The fields work on a draft in which threshold
 * and window are text, and TYPING converts between that draft and a rule. Submitting runs save,
 * which sends the draft through the parent's act and calls onDone only if that worked. Whether
 * there is an edited rule decides the request, the wording and whether Cancel is offered.
 */
import { Button } from "../../../app/controls/Button.tsx";
import { CheckField } from "../../../app/controls/CheckField.tsx";
import { Dropdown } from "../../../app/controls/Dropdown.tsx";
import { NumberField } from "../../../app/controls/NumberField.tsx";
import { type Choice, toOptions } from "../../../app/controls/options.ts";
import { TextField } from "../../../app/controls/TextField.tsx";
import { useAction } from "../../../app/useAction.ts";
import { type Typing, useRecordDraft } from "../../../app/useDraft.ts";
import { capitalize } from "../../../lib/format/capitalize.ts";
import type { AlertQuery, AlertRule, AlertSource, OnCallSchedule } from "../../../lib/manage/alerts.ts";
import { SEVERITIES, type Severity } from "../../../lib/manage/observability.ts";
import { createAlertRule, updateAlertRule } from "../setupClient.ts";
import { AlertQueryFields } from "./AlertQueryFields.tsx";

/**
 * The new form's starting point: more than 0 error logs within 5 minutes, so a single one is
 * enough. Its query should match the one for "log" in SOURCES, or choosing that source again would
 * give a different start.
 */
const DEFAULT_ALERT_RULE: AlertRule = {
  name: "",
  source: "log",
  query: { level: "error" },
  comparator: "gt",
  threshold: 0,
  window_minutes: 5,
  severity: "high",
  schedule_id: null,
  notify_user_ids: [],
  enabled: true,
};

/**
 * The query each source begins with. Choosing a source replaces the whole query, because members
 * such as level or agg belong to one source only; a service typed before goes with it.
 */
const SOURCES: Record<AlertSource, { name: string; query: AlertQuery }> = {
  log: { name: "Log count", query: { level: "error" } },
  metric: { name: "Metric", query: { agg: "avg" } },
  apm: { name: "Service (APM)", query: { measure: "error_rate" } },
};
const COMPARATORS = [
  ["gt", ">"],
  ["gte", "≥"],
  ["lt", "<"],
  ["lte", "≤"],
] as const;
/**
 * One day in minutes, 24 × 60.
 */
const MAX_WINDOW = 1440;

/** Numbers as they are typed. */
type Fields = Omit<AlertRule, "threshold" | "window_minutes"> &
  Record<"threshold" | "window_minutes", string>;
/**
 * write fills the fields from a rule and read makes a rule of them, so a threshold of 0.5 is
 * edited as "0.5" and becomes 0.5 again. Text can hold a half-typed or emptied number, which a
 * number can't.
 */
const TYPING: Typing<AlertRule, Fields> = {
  write: (rule) => ({
    ...rule,
    threshold: String(rule.threshold),
    window_minutes: String(rule.window_minutes),
  }),
  // Trimming waits until here, so that a space can be typed between two words. Number turns an
  // empty text into 0; the fields are required so that an emptied one isn't submitted as that.
  read: (fields) => ({
    ...fields,
    name: fields.name.trim(),
    threshold: Number(fields.threshold),
    window_minutes: Number(fields.window_minutes),
  }),
};

interface AlertRuleFormProps {
  /** Without one, a new one. */
  edited: (AlertRule & { id: string }) | undefined;
  /**
   * Offered as whom to page; without a choice, schedule_id is null and the alert's creator is
   * paged.
   */
  schedules: readonly OnCallSchedule[];
  /** Answers whether it worked; else the form stays as it is. */
  act(change: () => Promise<unknown>): Promise<boolean>;
  /** Saved or given up. */
  onDone(): void;
}

/** Needs the rule as its key. */
export function AlertRuleForm({ edited, schedules, act, onDone }: AlertRuleFormProps) {
  // The id in the draft's name keeps the typing for one rule apart from that for another. New
  // rules share one name, as edited is undefined for them.
  const draft = useRecordDraft<AlertRule, Fields>(
    `alert rule ${edited?.id}`,
    edited ?? DEFAULT_ALERT_RULE,
    TYPING,
  );
  const { fields: rule, change } = draft;
  const { busy, run } = useAction();
  // An update passes on both rules that the draft hands over, a creation only the typed one.
  const send = (typed: AlertRule, read: AlertRule) =>
    edited ? updateAlertRule(edited.id, typed, read) : createAlertRule(typed);
  // When act answers false, onDone isn't called, so the parent neither closes nor replaces the
  // form and the typing stays in view.
  const save = async () => {
    if (await act(() => draft.save(send))) onDone();
  };
  // Builds the form's dropdowns, which work with plain strings. That is why the callers cast the
  // id back to its union type; the casts hold as long as the choices are made from the same ids.
  const choice = (label: string, value: string, choices: readonly Choice[], choose: (id: string) => void) => (
    <Dropdown
      className="is-framed"
      label={label}
      value={value}
      groups={toOptions(choices)}
      onChange={choose}
    />
  );
  return (
    <form
      className="suite-panel obs-form"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        // Going through run gives the busy state that the submit button shows while the save is
        // under way.
        void run(save);
      }}
    >
      <h3>{edited ? "Edit alert" : "New alert"}</h3>
      <div className="suite-bar">
        <TextField
          className="obs-wide"
          aria-label="Name"
          placeholder="Name, e.g. Checkout errors"
          maxLength={200}
          value={rule.name}
          onChange={({ target }) => change({ name: target.value })}
        />
        {choice(
          "Source",
          rule.source,
          Object.entries(SOURCES).map(([id, { name }]) => [id, name]),
          (id) => change({ source: id as AlertSource, query: SOURCES[id as AlertSource].query }),
        )}
      </div>
      <AlertQueryFields source={rule.source} query={rule.query} onChange={(query) => change({ query })} />
      <div className="suite-bar">
        {choice("Comparison", rule.comparator, COMPARATORS, (id) =>
          change({ comparator: id as AlertRule["comparator"] }),
        )}
        <NumberField
          className="obs-number"
          step="any"
          required
          aria-label="Threshold"
          value={rule.threshold}
          onChange={(threshold) => change({ threshold })}
        />
        over
        <NumberField
          className="obs-number"
          min={1}
          max={MAX_WINDOW}
          required
          aria-label="Minutes"
          value={rule.window_minutes}
          onChange={(window_minutes) => change({ window_minutes })}
        />
        min
        {choice(
          "Severity",
          rule.severity,
          SEVERITIES.map((id) => [id, capitalize(id)]),
          (id) => change({ severity: id as Severity }),
        )}
        {choice(
          "Page",
          rule.schedule_id ?? "",
          [
            ["", "Page: the alert's creator"],
            ...schedules.map(({ id, name }) => [id, `Page: ${name} on-call`] as const),
          ],
          (id) => change({ schedule_id: id || null }),
        )}
      </div>
      <div className="suite-bar">
        <CheckField checked={rule.enabled} onChange={(enabled) => change({ enabled })}>
          Enabled
        </CheckField>
        <Button type="submit" variant="primary" busy={busy} disabled={!rule.name.trim()}>
          {edited ? "Save" : "Create alert"}
        </Button>
        {edited && (
          <Button
            variant="quiet"
            onClick={() => {
              // Cancel sends nothing. The draft is ended first, while this form is still mounted,
              // as onDone makes the parent replace it.
              draft.end();
              onDone();
            }}
          >
            Cancel
          </Button>
        )}
      </div>
    </form>
  );
}
