/*
 * Offers the connection buttons that fit the server's state: signing in or out, switching on and
 * reconnecting. Signing in has a hook of its own, which can wait for the browser and be cancelled.
 * The other actions share one runner, which ends such a wait first and loads the servers again
 * afterwards, also when the action failed.
 */
import { Button } from "../../app/controls/Button.tsx";
import { switchMcpServer } from "../../app/mcp/consent.tsx";
import type { McpServer } from "../../app/mcp/useMcpServers.ts";
import { useMcpSignIn } from "../../app/mcp/useMcpSignIn.tsx";
import { useAction } from "../../app/useAction.ts";
import { setMcpServerEnabled, signOutMcpServer } from "../../services/mcp/index.ts";
import "./server.css";

interface ServerConnectionProps {
  server: McpServer;
  root: string;
  /** Loads the servers again. */
  onChanged(): Promise<void>;
}

/**
 * Names the action in progress, so that Reconnect shows itself as busy only for its own work and
 * is merely disabled during the others.
 */
type Action = "sign-out" | "reconnect" | "start";

/** Signs a server in and out and dials it again, whatever that takes. */
export function ServerConnection({ server, root, onChanged }: ServerConnectionProps) {
  const { name, def, status } = server;
  const { busy, doing, error, run: attempt } = useAction();
  const signIn = useMcpSignIn(name, root, onChanged);
  const run = (action: Action, work: () => Promise<unknown>) => {
    // A sign-in still waiting for the browser must not go on beside an action that changes the
    // same connection.
    signIn.stop();
    return attempt(() => work().finally(onChanged), action);
  };
  const state = status?.state;
  // The server may be connecting without a click here, and Reconnect shows as busy then too.
  const isConnecting = state === "connecting";
  // There is room for one message, and that of a failed action goes before that of the sign-in.
  const shownProblem = error || signIn.problem;
  return (
    <>
      <div className="server-actions">
        {state === "needs_auth" && (
          <Button variant="primary" busy={signIn.isWaiting} disabled={busy} onClick={signIn.start}>
            {signIn.isWaiting ? "Waiting for browser…" : "Sign in"}
          </Button>
        )}
        {signIn.isWaiting && <Button onClick={signIn.stop}>Cancel</Button>}
        {state === "ready" && def.url && (
          <Button disabled={busy} onClick={() => void run("sign-out", () => signOutMcpServer(name, root))}>
            Sign out
          </Button>
        )}
        {state === "disabled" ? (
          <Button disabled={busy} onClick={() => void run("start", () => switchMcpServer(name, true, root))}>
            Switch on
          </Button>
        ) : (
          <Button
            icon="refresh"
            busy={doing === "reconnect" || isConnecting}
            disabled={busy}
            onClick={() => void run("reconnect", () => setMcpServerEnabled(name, true, root))}
          >
            {isConnecting ? "Connecting…" : "Reconnect"}
          </Button>
        )}
      </div>
      {shownProblem && (
        <p className="server-problem" role="alert">
          {shownProblem}
        </p>
      )}
      {signIn.details}
    </>
  );
}
