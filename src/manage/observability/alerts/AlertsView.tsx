import { useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import type { AlertRule, ListedAlertRule, OnCallSchedule } from "../../../lib/manage/alerts.ts";
import { conflictIn } from "../../../services/controlPlane/client.ts";
import { SeverityTag } from "../SeverityTag.tsx";
import {
  createAlertRule,
  deleteAlertRule,
  listAlertRules,
  testAlertRule,
  updateAlertRule,
} from "../setupClient.ts";
import { roundForDisplay } from "../texts.ts";
import { AlertRuleForm } from "./AlertRuleForm.tsx";

interface AlertsViewProps {
  canConfigure: boolean;
  schedules: readonly OnCallSchedule[];
  onChange(): void;
}

interface EditedRule {
  id: string;
  /** What the changes begin with. */
  read: AlertRule;
  /** Other than `read` when somebody else has changed the same meanwhile. */
  typed: AlertRule;
}

type StoredRule = Omit<AlertRule, "source"> & { query: Pick<AlertRule, "source"> };
const toRule = ({ query: { source, ...query }, ...rule }: StoredRule): AlertRule => ({
  ...rule,
  source,
  query,
});

export function AlertsView({ canConfigure, schedules, onChange }: AlertsViewProps) {
  const { data, error, act } = useCloudQuery(["obs-alerts"], listAlertRules);
  const [edited, setEdited] = useState<EditedRule | null>(null);
  /** By rule, what the latest test of it said. */
  const [tests, setTests] = useState<Record<string, string>>({});

  const test = (id: string) =>
    act(async () => {
      const { value, would_fire } = await testAlertRule(id);
      const text = `${roundForDisplay(value, 3)} → ${would_fire ? "would fire" : "ok"}`;
      setTests((now) => ({ ...now, [id]: text }));
    });
  const save = async (rule: AlertRule) => {
    const isSaved = await act(async () => {
      if (!edited) return createAlertRule(rule);
      try {
        await updateAlertRule(edited.id, rule, edited.read);
      } catch (error) {
        const conflict = conflictIn<StoredRule>(error);
        if (conflict) setEdited({ id: edited.id, read: toRule(conflict.now), typed: toRule(conflict.yours) });
        throw error;
      }
    });
    if (isSaved) setEdited(null);
    return isSaved;
  };
  const remove = async (id: string) => {
    if (!(await act(() => deleteAlertRule(id)))) return;
    setEdited((now) => (now?.id === id ? null : now));
    onChange();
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
                <Button variant="quiet" onClick={() => setEdited({ id: rule.id, read: rule, typed: rule })}>
                  Edit
                </Button>
                <Button variant="quiet" onClick={() => void remove(rule.id)}>
                  Delete
                </Button>
              </>
            )}
          </li>
        ))}
      </ul>
      {canConfigure && (
        <AlertRuleForm
          key={JSON.stringify(edited)}
          edited={edited?.typed ?? null}
          schedules={schedules}
          onSave={save}
          onCancel={() => setEdited(null)}
        />
      )}
    </>
  );
}

const stateOf = ({ enabled, state, last_value }: ListedAlertRule) =>
  (enabled ? state.replace("_", " ") : "paused") +
  (last_value === null ? "" : ` · ${roundForDisplay(last_value, 3)}`);
