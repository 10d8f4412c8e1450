import { useCallback, useEffect, useState } from "react";
import { isAgreed } from "../../agents/agreedContent.ts";
import { isCustomizationEnabled, setCustomizationEnabled } from "../../agents/customizations.ts";
import { listHookRuns, onHookRun } from "../../agents/hooks/hookLog.ts";
import {
  agreeToHook,
  describeHook,
  enumerateHooks,
  type FaultyFile,
  type HookEntry,
  hookName,
  hookText,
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
  const [hooks, setHooks] = useState<HookEntry[] | null>(null);
  const [faulty, setFaulty] = useState<FaultyFile[]>([]);
  const load = useCallback(
    () =>
      Promise.all([
        enumerateHooks(false, root).then(setHooks, () => setHooks([])),
        listFaultyHookFiles(root).then(setFaulty, () => setFaulty([])),
      ]),
    [root],
  );
  useEffect(() => void load(), [load]);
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
          <HookRow key={hook.id} hook={hook} root={root} />
        ))}
      </SettingsSection>
      <ExecutionLog />
    </>
  );
}

function ExecutionLog() {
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
  const { id, event, def, source } = hook;
  const place = source === "project" ? root : undefined;
  const isNew = place !== undefined && !isAgreed("hook", place, hookText(hook));
  const [isOn, setOn] = useState(!isNew && isCustomizationEnabled({ kind: "hook", id }, place));
  const { kind, text, note } = describeHook(hook);
  const details = [
    def.id && event,
    kind.toLowerCase(),
    source === "user" && "user",
    note,
    isNew && "came after you trusted the folder, so it is off until you switch it on",
  ].filter(Boolean);
  return (
    <SettingsToggleRow
      label={hookName(hook)}
      description={
        <>
          {details.join(" · ")} · {kind === "Never runs" ? text : <code>{text}</code>}
        </>
      }
      checked={isOn}
      onChange={(on) => {
        if (on && place) agreeToHook(event, def, place);
        setCustomizationEnabled({ kind: "hook", id }, on, place);
        setOn(on);
      }}
    />
  );
}
