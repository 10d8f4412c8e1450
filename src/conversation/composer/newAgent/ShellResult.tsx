/*
 * Shows a command with its exit code and output. The streams are joined before the cut, so a long
 * stdout can leave no room for stderr.
 */
import type { CommandResult } from "../../../lib/orchestratorApi.ts";

const MAX_OUTPUT = 4000;

export function ShellResult({ command, result }: { command: string; result: CommandResult }) {
  const output = (result.stdout + result.stderr).slice(0, MAX_OUTPUT);
  return (
    <div className="composer-shell">
      <div className="composer-shell-head">
        <code>$ {command}</code>
        <span className={result.code === 0 ? "cmp-shell-ok" : "cmp-shell-fail"}>exit {result.code}</span>
      </div>
      <pre>{output || "(no output)"}</pre>
    </div>
  );
}
