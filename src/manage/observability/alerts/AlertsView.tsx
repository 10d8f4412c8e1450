/*
 * Lists the alert rules with their state and a test button, and adds editing for those who may
 * configure. One form below the list serves both new and existing rules: Edit sets an id, the rule
 * is looked up by it, and the form's key changes so that a fresh form mounts. Testing, saving,
 * deleting and restoring all run through the act of the list's query.
 */
import { useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { showUndo } from "../../../app/notices/notices.ts";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { useDraft } from "../../../app/useDraft.ts";
import type { ListedAlertRule, OnCallSchedule } from "../../../lib/manage/alerts.ts";
import { SeverityTag } from "../SeverityTag.tsx";
import { deleteAlertRule, listAlertRules, restoreAlertRule, testAlertRule } from "../setupClient.ts";
import { roundForDisplay } from "../texts.ts";
import { AlertRuleForm } from "./AlertRuleForm.tsx";

interface AlertsViewProps {
  canConfigure: boolean;
  schedules: readonly OnCallSchedule[];
  onChange(): void;
}

export function AlertsView({ canConfigure, schedules, onChange }: AlertsViewProps) {
  const { data, error, act } = useCloudQuery(["obs-alerts"], listAlertRules);
  // Only the id is kept, so the form is given the rule as the list last returned it and not an
  // older copy.
  const [editedId, setEditedId] = useDraft<string | null>("edited alert rule", null);
  // Undefined when nothing is edited or the rule is no longer listed, and the form then makes a
  // new rule. It is rendered only once data is there, so a remembered id doesn't first bring up
  // the form for a new one.
  const edited = data?.find(({ id }) => id === editedId);
  /** A form that has done its work makes room for an empty one. */
  const [turn, setTurn] = useState(0);
  /** By rule, what the latest test of it said. */
  const [tests, setTests] = useState<Record<string, string>>({});

  // The result replaces the word "Test" on the rule's button, for example "12 → would fire". A
  // test that fails leaves the earlier result standing, as the state is set after the answer.
  const test = (id: string) =>
    act(async () => {
      const { value, would_fire } = await testAlertRule(id);
      const text = `${roundForDisplay(value, 3)} → ${would_fire ? "would fire" : "ok"}`;
      // Merged through the updater, so tests of several rules can run at once without losing each
      // other's result.
      setTests((now) => ({ ...now, [id]: text }));
    });
  // A failed deletion ends here, without undo or refresh. The page is told after the deletion and
  // again after a restore, because its figures count firing alerts.
  const remove = async ({ id, name }: ListedAlertRule) => {
    if (!(await act(() => deleteAlertRule(id)))) return;
    onChange();
    showUndo(`“${name}” deleted`, () => void act(() => restoreAlertRule(id)).then(onChange));
  };
  return (
    <>
      <SuiteError text={error} />
      {data?.length === 0 && (
        <p className="suite-hint">
          No alerts yet. A rule watches logs, metrics or services, and calls somebody when it fires.
        </p>
      )}
      <ul className="suite-rows">
        {data?.map((rule) => (
          <li key={rule.id} className="suite-row">
            <span>
              <span className={rule.state === "firing" ? "is-firing" : "obs-calm"}>●</span>{" "}
              <strong>{rule.name}</strong> {rule.description}
            </span>
            <SeverityTag severity={rule.severity} />
            <small>{stateOf(rule)}</small>
            <Button variant="quiet" onClick={() => void test(rule.id)}>
              {tests[rule.id] ?? "Test"}
            </Button>
            {canConfigure && (
              <>
                <Button variant="quiet" onClick={() => setEditedId(rule.id)}>
                  Edit
                </Button>
                <Button variant="quiet" onClick={() => void remove(rule)}>
                  Delete
                </Button>
              </>
            )}
          </li>
        ))}
      </ul>
      {canConfigure && data && (
        <AlertRuleForm
          key={`${edited?.id} ${turn}`}
          edited={edited}
          schedules={schedules}
          act={act}
          onDone={() => {
            setEditedId(null);
            // After creating a rule the id is undefined before and after, so the key would stay
            // the same and the form keep its state. Raising turn changes it from "undefined 0" to
            // "undefined 1".
            setTurn(turn + 1);
          }}
        />
      )}
    </>
  );
}

/**
 * A disabled rule reads "paused" whatever its state is. The last value follows unless it is null,
 * so a value of 0 is still shown. With a string pattern, replace changes just the first
 * underscore.
 */
const stateOf = ({ enabled, state, last_value }: ListedAlertRule) =>
  (enabled ? state.replace("_", " ") : "paused") +
  (last_value === null ? "" : ` · ${roundForDisplay(last_value, 3)}`);
