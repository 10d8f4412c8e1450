/*
 * Holds the switch, the limits and the task form for letting VARO work on this computer. Settings
 * live in a store outside the component and each change is saved at once, while permissions are
 * polled and the run's state is pushed in by a subscription. The parts below the switch appear
 * only when it is on. A task can be started only when both permissions are known to be granted and
 * no run is active.
 */
import { useEffect, useId, useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { CheckField, RadioField } from "../../../app/controls/CheckField.tsx";
import { TextArea } from "../../../app/controls/TextField.tsx";
import { confirmAction } from "../../../app/notices/notices.ts";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useAction } from "../../../app/useAction.ts";
import { useDraft } from "../../../app/useDraft.ts";
import { useStored } from "../../../app/useStored.ts";
import type { OperatorPermissions, OperatorState } from "../../../lib/bridgeTypes.ts";
import {
  hasOperator,
  isOperatorActive,
  readOperatorPermissions,
  requestOperatorPermission,
  startOperatorTask,
  subscribeOperatorState,
} from "../../../services/operator.ts";
import {
  AUTONOMY_LEVELS,
  type Autonomy,
  loadOperatorSettings,
  type OperatorSettings,
  onOperatorSettingsChange,
  saveOperatorSettings,
} from "../../../services/operatorSettings.ts";
import { OperatorLog } from "./OperatorLog.tsx";
import "./operatorSetup.css";

/** The user may give a permission in the system's own settings. */
const LOOK_MS = 4000;

/** Lets VARO work on this computer, as far as the user allows it, and gives it tasks. */
export function OperatorSetup() {
  const settings = useStored(onOperatorSettingsChange, loadOperatorSettings);
  const [permissions, setPermissions] = useState<OperatorPermissions | null>(null);
  const [state, setState] = useState<OperatorState | null>(null);
  // Used for the regular reading and for the reply to a permission request. A null result or a
  // failure keeps the last known permissions, so one bad reading does not lock the form.
  const look = (read: Promise<OperatorPermissions | null>) =>
    void read.then((found) => found && setPermissions(found)).catch(() => {});
  // biome-ignore lint/correctness/useExhaustiveDependencies: looks as long as the view is there
  useEffect(() => {
    // Reads once right away, because the timer fires for the first time only after four seconds.
    look(readOperatorPermissions());
    const timer = setInterval(() => look(readOperatorPermissions()), LOOK_MS);
    const stop = subscribeOperatorState(setState);
    return () => {
      clearInterval(timer);
      stop();
    };
  }, []);

  // These returns must stay below the hooks above, which have to run in the same order on each
  // render.
  if (!hasOperator()) return <p className="suite-hint">Computer use works in the Tarnwick desktop app.</p>;
  // Permissions are null until the first reading, so the normal view shows until the platform is
  // known.
  if (permissions && permissions.platform !== "darwin")
    return <p className="suite-hint">Computer use is available on macOS for now; Windows is coming.</p>;

  // Saves the complete settings with only the named fields replaced.
  const change = (changes: Partial<OperatorSettings>) => saveOperatorSettings({ ...settings, ...changes });
  const enable = async (enabled: boolean) => {
    // Switching off takes effect without a question; only switching on has to be confirmed.
    const mayEnable =
      !enabled ||
      (await confirmAction({
        title: "Let VARO use my computer",
        message:
          "Let VARO see your screen and control the mouse and keyboard while it works on a task you give it? You can stop it at any time with ⌘⇧Esc.",
        confirmLabel: "Allow",
      }));
    // The box shows the stored setting, so after a refusal it simply stays unchecked.
    if (mayEnable) change({ enabled });
  };
  return (
    <section className="operator" aria-label="Use my computer">
      <CheckField checked={settings.enabled} onChange={(on) => void enable(on)}>
        Let VARO use my computer
      </CheckField>
      <p className="suite-hint">
        VARO opens apps and works across them — clicking, typing and using shortcuts — to finish a task you
        give it. Each step sends a screenshot of your screen to the model you picked, which uses tokens from
        your plan. Off by default; only you can turn it on, on this computer.
      </p>
      {settings.enabled && (
        <>
          <AutonomyChoice value={settings.autonomy} onChange={(autonomy) => change({ autonomy })} />
          <BlockedApps apps={settings.blockedApps} onChange={(blockedApps) => change({ blockedApps })} />
          {permissions && (
            <Permissions
              permissions={permissions}
              onRequest={(kind) => look(requestOperatorPermission(kind))}
            />
          )}
          <TaskEntry
            settings={settings}
            disabled={!permissions || !hasAll(permissions) || (state !== null && isOperatorActive(state))}
          />
          {state && state.status !== "idle" && <OperatorLog state={state} />}
        </>
      )}
    </section>
  );
}

/**
 * `screen` is a word and `accessibility` a boolean, hence the two kinds of test. Any word but
 * "granted" counts as missing.
 */
const hasAll = ({ screen, accessibility }: OperatorPermissions) => screen === "granted" && accessibility;

interface AutonomyChoiceProps {
  value: Autonomy;
  onChange(value: Autonomy): void;
}

function AutonomyChoice({ value, onChange }: AutonomyChoiceProps) {
  // A name of its own ties these radio buttons together and keeps them apart from other groups on
  // the page.
  const group = useId();
  // Only "full" asks first, since it lets VARO act without asking; the other levels apply at once.
  // If the user declines, onChange is not called and the old level stays checked.
  const choose = async (id: Autonomy) => {
    const mayChoose =
      id !== "full" ||
      (await confirmAction({
        title: "Full autonomy",
        message: "Full autonomy: VARO will click, type and send without asking you first. Continue?",
        confirmLabel: "Continue",
        danger: true,
      }));
    if (mayChoose) onChange(id);
  };
  return (
    <fieldset>
      <legend>How much VARO can do on its own</legend>
      {AUTONOMY_LEVELS.map(({ id, label, hint }) => (
        <RadioField key={id} name={group} checked={id === value} onChange={() => void choose(id)}>
          {label} — <span className="suite-hint">{hint}</span>
        </RadioField>
      ))}
    </fieldset>
  );
}

interface BlockedAppsProps {
  apps: readonly string[];
  onChange(apps: string[]): void;
}

/**
 * `apps` fills the text only when the field first appears; from then on the text leads and the
 * list follows from it.
 */
function BlockedApps({ apps, onChange }: BlockedAppsProps) {
  // Blanks and empty lines belong to what is being typed, not to the names.
  const [text, setText] = useState(() => apps.join("\n"));
  return (
    <TextArea
      label="Apps VARO never touches (one per line)"
      rows={3}
      spellCheck={false}
      value={text}
      onChange={({ target }) => {
        setText(target.value);
        // "Mail", an empty line and " Notes " are saved as "Mail" and "Notes". Were the field
        // filled from that list, a line break just typed after "Mail" would vanish at once.
        const names = target.value.split("\n").map((name) => name.trim());
        onChange(names.filter(Boolean));
      }}
    />
  );
}

interface PermissionsProps {
  permissions: OperatorPermissions;
  /**
   * The parent runs the request and feeds its result back in as new permissions.
   */
  onRequest(kind: "screen" | "accessibility"): void;
}

function Permissions({ permissions, onRequest }: PermissionsProps) {
  // Each permission is judged by itself, so a button disappears as soon as its own permission is
  // there, and the hint once both are.
  const maySee = permissions.screen === "granted";
  const mayAct = permissions.accessibility;
  const word = (isAllowed: boolean) => (isAllowed ? "allowed" : "not allowed");
  return (
    <div>
      <div className="suite-bar">
        <span>
          Screen Recording: {word(maySee)} · Accessibility: {word(mayAct)}
        </span>
        {!maySee && <Button onClick={() => onRequest("screen")}>Allow screen</Button>}
        {!mayAct && <Button onClick={() => onRequest("accessibility")}>Allow control</Button>}
      </div>
      {!(maySee && mayAct) && (
        <p className="suite-hint">
          macOS asks once for each. After allowing Screen Recording you may need to reopen Tarnwick.
        </p>
      )}
    </div>
  );
}

const MAX_TASK = 4000;

/**
 * The text is kept as a draft and starts no run until the form is sent. `disabled` comes from the
 * parent and locks the field and the button alike.
 */
function TaskEntry({ settings, disabled }: { settings: OperatorSettings; disabled: boolean }) {
  const [task, setTask] = useDraft("task for the operator", "");
  const { busy, error, run } = useAction();
  const start = async () => {
    // The draft is cleared only after the start has succeeded. If it fails, the task stays in the
    // field and can be sent again.
    await startOperatorTask(task, settings);
    setTask("");
  };
  return (
    <form
      className="operator-task"
      onSubmit={(event) => {
        // Keeps the browser from submitting the form itself and reloading the page.
        event.preventDefault();
        void run(start);
      }}
    >
      <TextArea
        aria-label="Task"
        placeholder="e.g. Find last week's invoice from Acme in Mail, save the PDF to Downloads and add a reminder to pay it Friday"
        rows={2}
        maxLength={MAX_TASK}
        disabled={disabled}
        value={task}
        onChange={({ target }) => setTask(target.value)}
      />
      <Button type="submit" variant="primary" icon="play" busy={busy} disabled={disabled || !task.trim()}>
        Do it
      </Button>
      <SuiteError text={error} />
    </form>
  );
}
