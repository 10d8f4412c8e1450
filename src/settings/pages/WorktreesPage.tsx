/*
 * Sets the limits for agents' worktrees, and lists the project's worktrees with a button to remove
 * each. The page only stores the limits; it prunes nothing itself. The list loads for one project
 * and passes its loader to the rows, so that a removed worktree disappears by reading the list
 * again. A row also looks at the running agents and can't be removed while one is at work in it.
 */
import { useCallback, useContext, useEffect, useState } from "react";
import { AgentFleetContext, mayClear } from "../../agents/index.ts";
import { isBusy as isAtWork } from "../../agents/session/record.ts";
import { Button } from "../../app/controls/Button.tsx";
import { SettingsPageHeader, SettingsRow, SettingsSection } from "../../app/controls/SettingsRows.tsx";
import { useAction } from "../../app/useAction.ts";
import { useStored } from "../../app/useStored.ts";
import { AGENT_WORKTREES, agentWorktreeOf, projectOf } from "../../lib/agentWorktrees.ts";
import { formatByteSize } from "../../lib/format/size.ts";
import { baseName } from "../../lib/paths.ts";
import {
  type AgentWorktree,
  listAgentWorktrees,
  removeAgentWorktree,
} from "../../services/git/worktreeLimits.ts";
import { isVirtualRoot } from "../../services/orchestrator/virtualFiles.ts";
import { updateSettings } from "../../services/settings/appSettings.ts";
import { getWorkspaceRoot, onWorkspaceRootChanged } from "../../services/workspace/index.ts";
import { Stepper } from "../controls/Stepper.tsx";
import { useSettings } from "../settingRows.tsx";

export function WorktreesPage() {
  const { maxWorktrees, maxWorktreeSizeGb } = useSettings();
  // Goes through `projectOf`, so the list belongs to the project and not to whatever root is open
  // at the moment. As the list's key, it also makes another project start with an empty state
  // instead of showing the old project's worktrees until the new ones are read.
  const root = projectOf(useStored(onWorkspaceRootChanged, getWorkspaceRoot));
  return (
    <>
      <SettingsPageHeader title="Worktrees" />
      <SettingsSection title="Cleanup">
        <SettingsRow
          label="Max worktrees"
          description="Automatically prune the oldest beyond this count. Work that is on no branch yet stays."
        >
          <Stepper
            label="Max worktrees"
            value={maxWorktrees}
            min={1}
            max={200}
            onChange={(count) => updateSettings({ maxWorktrees: count })}
          />
        </SettingsRow>
        <SettingsRow
          label="Max total size (GB)"
          description="Prune worktrees once the total exceeds this size."
        >
          <Stepper
            label="Max total size in GB"
            value={maxWorktreeSizeGb}
            min={1}
            max={500}
            step={5}
            onChange={(size) => updateSettings({ maxWorktreeSizeGb: size })}
          />
        </SettingsRow>
      </SettingsSection>
      <WorktreeList key={root} root={root} />
      <SettingsSection title="Your own tools">
        <SettingsRow
          label="Formatters and test runners"
          description={`Agents’ worktrees lie in ${AGENT_WORKTREES}, inside your project. Some tools look there, too, when you run them on the whole project. Tell those to leave the folder .tarnwick out: for instance with the line “.tarnwick/” in .prettierignore, or “**/.tarnwick/**” in the “exclude” of vitest, or “/\\.tarnwick/” in the “testPathIgnorePatterns” of jest.`}
        />
      </SettingsSection>
    </>
  );
}

function WorktreeList({ root }: { root: string }) {
  // null while loading, so that “No worktrees yet” appears only once the answer is in.
  const [worktrees, setWorktrees] = useState<AgentWorktree[] | null>(null);
  // Has to stay the same function while the root does, since the effect below depends on it: a new
  // one on each render would load, set the state, render and load again without end. With no root,
  // or a virtual one, it answers with an empty list and asks nothing. A failure gives an empty
  // list too, so the promise doesn't reject for those who await it.
  const load = useCallback(
    () =>
      (root && !isVirtualRoot(root) ? listAgentWorktrees(root) : Promise.resolve([])).then(setWorktrees, () =>
        setWorktrees([]),
      ),
    [root],
  );
  // `void` drops the promise, because React takes what an effect returns for its cleanup function.
  useEffect(() => void load(), [load]);
  return (
    <SettingsSection title="Tarnwick-managed Worktrees">
      {worktrees?.length === 0 && (
        <SettingsRow label="No worktrees yet" description="Agents that work side by side get one each." />
      )}
      {worktrees?.map((worktree) => (
        <WorktreeRow key={worktree.path} worktree={worktree} root={root} onRemoved={load} />
      ))}
    </SettingsSection>
  );
}

interface WorktreeRowProps {
  worktree: AgentWorktree;
  root: string;
  /**
   * Reads the list again. It returns a promise so that a removal can wait until the new list is
   * there.
   */
  onRemoved(): Promise<void>;
}

function WorktreeRow({ worktree: { path, bytes }, root, onRemoved }: WorktreeRowProps) {
  // Without the context there are no sessions to compare with, and no row counts as in use.
  const sessions = useContext(AgentFleetContext)?.agents ?? [];
  // Both must hold: the session lies in this worktree, and it is busy. An idle agent doesn't
  // disable the button. A session with neither a worktree nor a root is looked up as an empty
  // text.
  const isInUse = sessions.some(
    (session) =>
      agentWorktreeOf(session.worktree || session.workspaceRoot || "") === path && isAtWork(session),
  );
  const { busy, error, run } = useAction();
  const name = baseName(path);
  // The order matters: `mayClear` comes before anything is deleted, and a no ends quietly with the
  // row unchanged. A failed removal comes back as a result and not as an exception, so it is
  // thrown here for `run` to turn into the `error` shown in the row. The list is read again after
  // a success only.
  const remove = async () => {
    if (!(await mayClear(path))) return;
    const { ok, output } = await removeAgentWorktree(path, root);
    if (!ok) throw new Error(output);
    await onRemoved();
  };
  return (
    <SettingsRow
      label={name}
      description={
        <>
          {formatByteSize(bytes)} · {path}
          {error && (
            <span className="set-problem" role="alert">
              {error}
            </span>
          )}
        </>
      }
    >
      <Button
        aria-label={`Remove ${name}`}
        busy={busy}
        disabled={isInUse}
        data-tip={isInUse ? "An agent is at work in it" : undefined}
        onClick={() => void run(remove)}
      >
        Remove
      </Button>
    </SettingsRow>
  );
}
