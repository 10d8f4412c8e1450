/*
 * Recasts a command run as a terminal card for TerminalBlock and offers to stop it while it isn't
 * done.
 */
import { Button } from "../../app/controls/Button.tsx";
import { showError } from "../../app/notices/notices.ts";
import { type CommandRun, stopUserCommand } from "../../services/userCommands.ts";
import { TerminalBlock } from "./TerminalBlock.tsx";
import "./commandRunView.css";

/** A command of the user, with its output as it comes. */
export function CommandRunView({ run }: { run: CommandRun }) {
  const { id, cmd, chunks, done, code, stopped } = run;
  // A stopped command shows its outcome in place of an exit code. Neither reaches the card before
  // done is true.
  const end = stopped ? { outcome: "stopped" as const } : { exitCode: code };
  return (
    <div className="command-run">
      <TerminalBlock card={{ kind: "terminal", id, command: cmd, chunks, done, ...(done && end) }} active />
      {!done && (
        <Button icon="square" onClick={() => void stopUserCommand(id).catch(showError)}>
          Stop
        </Button>
      )}
    </div>
  );
}
