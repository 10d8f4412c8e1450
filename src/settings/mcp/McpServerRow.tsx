/*
 * Shows one MCP server with its facts, its problems and the controls that fit its state. Removing
 * and switching go through run, which calls onChanged afterwards, while signing in is left to
 * useMcpSignIn with the same callback. The row keeps no copy of the server, so what it shows
 * changes when the parent passes a fresh one. Whether the tools are listed is also the parent's
 * decision, through isOpen and onToggle.
 */
import { Button } from "../../app/controls/Button.tsx";
import { SettingsRow } from "../../app/controls/SettingsRows.tsx";
import { Switch } from "../../app/controls/Switch.tsx";
import { McpLogo } from "../../app/icons/McpLogo.tsx";
import { removeServer, switchMcpServer } from "../../app/mcp/consent.tsx";
import { McpToolList, toolsOf } from "../../app/mcp/McpToolList.tsx";
import type { McpServer } from "../../app/mcp/useMcpServers.ts";
import { useMcpSignIn } from "../../app/mcp/useMcpSignIn.tsx";
import { useAction } from "../../app/useAction.ts";
import {
  getMcpTransport,
  MCP_CONFIG_PATHS,
  mcpServerStateLabel,
  orgVerdictText,
} from "../../services/mcp/index.ts";
import "./mcpServers.css";

interface McpServerRowProps {
  root: string;
  server: McpServer;
  /** Whether the server's tools are listed. */
  isOpen: boolean;
  onToggle(): void;
  /**
   * Loads the servers again; called after an action whether it worked or failed.
   */
  onChanged(): Promise<void>;
}

export function McpServerRow({ root, server, isOpen, onToggle, onChanged }: McpServerRowProps) {
  const { name, def, source, status } = server;
  const { busy, error, run: attempt } = useAction();
  const signIn = useMcpSignIn(name, root, onChanged);
  // A failed removal or switch hides a sign-in problem, since there is room for one message.
  const shownProblem = error || signIn.problem;
  // finally reloads after a failure too, as the action may have got partway. It also waits for
  // onChanged, so the action isn't over until the reload has settled, and a failing reload makes
  // the action fail.
  const run = (work: () => Promise<unknown>) => attempt(() => work().finally(onChanged));
  const tools = toolsOf(server);
  // Without a disabledTools list the count is 0, and the "off" part of the button text is left
  // out.
  const off = def.disabledTools?.length ?? 0;
  // Facts that don't apply are falsy and are filtered out before joining, so no stray separators
  // appear. A server with neither command nor url shows a dash. While status is missing its label
  // is absent, and the switch below stands at on, because only the state "disabled" turns it off.
  const facts = [
    getMcpTransport(def),
    def.command ?? def.url ?? "—",
    status && mcpServerStateLabel(status),
    orgVerdictText(name, status?.state === "disabled"),
    MCP_CONFIG_PATHS[source],
  ];
  return (
    <>
      <SettingsRow
        label={
          <span className="mcp-name">
            <McpLogo id={name} size={22} />
            {name}
          </span>
        }
        description={
          <>
            {facts.filter(Boolean).join(" · ")}
            {shownProblem && (
              <span className="set-problem" role="alert">
                {shownProblem}
              </span>
            )}
          </>
        }
      >
        <div className="mcp-controls">
          {tools.length > 0 && (
            <Button variant="quiet" aria-expanded={isOpen} onClick={onToggle}>
              {isOpen ? "Hide" : "Show"} {tools.length} {tools.length === 1 ? "tool" : "tools"}
              {off > 0 && ` · ${off} off`}
            </Button>
          )}
          {status?.state === "needs_auth" && (
            <Button busy={signIn.isWaiting} onClick={signIn.start}>
              {signIn.isWaiting ? "Waiting…" : "Sign in"}
            </Button>
          )}
          {signIn.isWaiting && (
            <Button variant="quiet" onClick={signIn.stop}>
              Cancel
            </Button>
          )}
          {source === "project" && (
            <Button
              variant="quiet"
              aria-label={`Remove ${name}`}
              disabled={busy}
              onClick={() => void run(() => removeServer(name, root))}
            >
              Remove
            </Button>
          )}
          <Switch
            aria-label={`Enable ${name}`}
            checked={status?.state !== "disabled"}
            disabled={busy}
            onChange={(on) => void run(() => switchMcpServer(name, on, root))}
          />
        </div>
      </SettingsRow>
      {signIn.details}
      {isOpen && <McpToolList server={server} tools={tools} onChanged={onChanged} />}
    </>
  );
}
