/*
 * Shows the hooks configured for the current workspace root, lets the user switch them on or off,
 * and lists past executions. The page reads the hooks and the unreadable hook files again whenever
 * the root changes, then hands each hook to a row that keeps its own switch state. The execution
 * log takes no part in that loading: it follows its own store and updates by itself.
 */
import { useCallback, useEffect, useState } from "react";
import { listHookRuns, onHookRun } from "../../agents/hooks/hookLog.ts";
import { hookSwitch, turnHook } from "../../agents/hooks/hookSwitches.ts";
import {
  describeHook,
  enumerateHooks,
  type FaultyFile,
  type HookEntry,
  hookName,
  listFaultyHookFiles,
} from "../../agents/hooks/hooksFile.ts";
import {
  SettingsPageHeader,
  SettingsRow,
  SettingsSection,
  SettingsToggleRow,
} from "../../app/controls/SettingsRows.tsx";
import { useStored } from "../../app/useStored.ts";
import { formatDateTime } from "../../lib/format/time.ts";
import { isTrustedRoot } from "../../services/workspace/folderTrust.ts";
import { getWorkspaceRoot, onWorkspaceRootChanged } from "../../services/workspace/index.ts";

export function HooksPage() {
  const root = useStored(onWorkspaceRootChanged, getWorkspaceRoot);
  // Null means the first read hasn't settled. The "No hooks configured" row asks for a length of
  // 0, so it stays away until an empty list has really arrived.
  const [hooks, setHooks] = useState<HookEntry[] | null>(null);
  const [faulty, setFaulty] = useState<FaultyFile[]>([]);
  // Each read has its own rejection handler, so a failure empties only its own list and the other
  // still shows. The callback changes with the root, and that change is what makes the effect
  // below run again.
  const load = useCallback(
    () =>
      Promise.all([
        enumerateHooks(false, root).then(setHooks, () => setHooks([])),
        listFaultyHookFiles(root).then(setFaulty, () => setFaulty([])),
      ]),
    [root],
  );
  // `void` drops the promise: React expects an effect to return nothing or a cleanup function.
  useEffect(() => void load(), [load]);
  // Undefined while the hooks are still loading, so no warning shows then. One hook from the
  // project is enough to show it.
  const hasUntrusted = hooks?.some(({ source }) => source === "project") && !isTrustedRoot(root);
  return (
    <>
      <SettingsPageHeader
        title="Hooks"
        text={
          <>
            Lifecycle hooks from <code>.tarnwick/hooks.json</code> (and user/Cursor configs). Disable a hook
            to skip it without editing the file.
          </>
        }
      />
      <SettingsSection title="Configured Hooks">
        {hooks?.length === 0 && (
          <SettingsRow
            label="No hooks configured"
            description="Hooks run your own commands when agents start, edit, run something or finish."
          />
        )}
        {hasUntrusted && (
          <SettingsRow
            label="The project's hooks don't run"
            description="You haven't trusted this folder. You are asked when you start an agent in it."
          />
        )}
        {faulty.map(({ path, fault }) => (
          <SettingsRow
            key={path}
            label={`${path} can't be read`}
            description={`Hooks in it don't run: ${fault}.`}
          />
        ))}
        {hooks?.map((hook) => (
          <HookRow key={`${hook.path} ${hook.id}`} hook={hook} root={root} />
        ))}
      </SettingsSection>
      <ExecutionLog />
    </>
  );
}

function ExecutionLog() {
  // The runs are shown in the order the store lists them. A run without output gets a plain row,
  // one with output a stacked row with the text below.
  const runs = useStored(onHookRun, listHookRuns);
  return (
    <SettingsSection title="Execution Log">
      {runs.length === 0 && <SettingsRow label="No hook executions yet" />}
      {runs.map(({ at, event, what, outcome, failed, output }, index) => (
        <SettingsRow
          // biome-ignore lint/suspicious/noArrayIndexKey: several may run in one millisecond, and rows have no state
          key={index}
          stacked={output !== ""}
          label={event}
          description={
            <>
              {formatDateTime(at)} · <span className={failed ? "set-failed" : ""}>{outcome}</span> ·{" "}
              <code>{what}</code>
            </>
          }
        >
          {output && <pre className="set-output selectable">{output}</pre>}
        </SettingsRow>
      ))}
    </SettingsSection>
  );
}

function HookRow({ hook, root }: { hook: HookEntry; root: string }) {
  const { event, def, source } = hook;
  // The initializer runs only when the row mounts. Later changes reach the switch through the
  // setState in onChange, not through new props.
  const [{ isOn, isFixed = false, note: reason }, setState] = useState(() => hookSwitch(hook, root));
  const { kind, text, note } = describeHook(hook);
  // Parts that are empty or false are dropped before joining. For a user hook without an id or any
  // notes, only the kind and "user" remain, joined by a dot.
  const details = [def.id && event, kind.toLowerCase(), source === "user" && "user", note, reason];
  return (
    <SettingsToggleRow
      label={hookName(hook)}
      description={
        <>
          {details.filter(Boolean).join(" · ")} · {kind === "Never runs" ? text : <code>{text}</code>}
        </>
      }
      checked={isOn}
      disabled={isFixed}
      onChange={(on) => {
        // The switch is turned first and then read back, so the row shows what hookSwitch reports,
        // with its reason, and doesn't just assume the clicked value.
        turnHook(hook, on, root);
        setState(hookSwitch(hook, root));
      }}
    />
  );
}
