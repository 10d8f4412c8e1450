/*
 * Shows each shell run of the open folder as a notice. The runs live in the userCommands service
 * and not in this component, so they outlast it. A run that is not done gets no dismiss handler,
 * so it can't be dismissed while it is still going.
 */
import { useStored } from "../../../app/useStored.ts";
import { dismissUserCommand, getCommandRuns, onCommandRunsChanged } from "../../../services/userCommands.ts";
import { getWorkspaceRoot } from "../../../services/workspace/root.ts";
import { CommandRunView } from "../../steps/CommandRunView.tsx";
import { ComposerNotice } from "../ComposerNotice.tsx";
import { SHELL_LINE } from "./runShellLine.ts";

/** The shell lines of the open folder, also those from before another view was shown. */
export function ShellRuns() {
  const runs = useStored(onCommandRunsChanged, getCommandRuns);
  const root = getWorkspaceRoot();
  return runs
    .filter((run) => run.source === SHELL_LINE && run.root === root)
    .map((run) => (
      <ComposerNotice key={run.id} onDismiss={run.done ? () => dismissUserCommand(run.id) : undefined}>
        <CommandRunView run={run} />
      </ComposerNotice>
    ));
}
