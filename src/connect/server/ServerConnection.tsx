import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { switchMcpServer } from "../../app/mcp/consent.tsx";
import type { McpServer } from "../../app/mcp/useMcpServers.ts";
import { messageOf } from "../../lib/messageOf.ts";
import {
  McpManualClientRequired,
  setMcpServerEnabled,
  signInToMcpServer,
  signOutMcpServer,
} from "../../services/mcp/index.ts";
import { McpClientRegistrationForm } from "./McpClientRegistrationForm.tsx";
import "./server.css";

interface ServerConnectionProps {
  server: McpServer;
  root: string;
  /** Loads the servers again. */
  onChanged(): Promise<void>;
}

type Action = "sign-in" | "sign-out" | "reconnect" | "start";

/** Signs a server in and out and dials it again, whatever that takes. */
export function ServerConnection({ server, root, onChanged }: ServerConnectionProps) {
  const { name, def, status } = server;
  const [busy, setBusy] = useState<Action | null>(null);
  const [problem, setProblem] = useState("");
  const [manualClient, setManualClient] = useState<McpManualClientRequired | null>(null);
  const run = async (action: Action, work: () => Promise<unknown>) => {
    setBusy(action);
    setProblem("");
    try {
      await work();
    } catch (error) {
      if (error instanceof McpManualClientRequired) setManualClient(error);
      else setProblem(messageOf(error));
    }
    await onChanged();
    setBusy(null);
  };
  const signIn = () => {
    setManualClient(null);
    void run("sign-in", () => signInToMcpServer(name, root));
  };
  const state = status?.state;
  const isConnecting = state === "connecting";
  return (
    <>
      <div className="server-actions">
        {state === "needs_auth" && (
          <Button variant="primary" busy={busy === "sign-in"} disabled={busy !== null} onClick={signIn}>
            {busy === "sign-in" ? "Waiting for browser…" : "Sign in"}
          </Button>
        )}
        {state === "ready" && def.url && (
          <Button
            disabled={busy !== null}
            onClick={() => void run("sign-out", () => signOutMcpServer(name, root))}
          >
            Sign out
          </Button>
        )}
        {state === "disabled" ? (
          <Button
            disabled={busy !== null}
            onClick={() => void run("start", () => switchMcpServer(name, true, root))}
          >
            Switch on
          </Button>
        ) : (
          <Button
            icon="refresh"
            busy={busy === "reconnect" || isConnecting}
            disabled={busy !== null}
            onClick={() => void run("reconnect", () => setMcpServerEnabled(name, true, root))}
          >
            {isConnecting ? "Connecting…" : "Reconnect"}
          </Button>
        )}
      </div>
      {problem && (
        <p className="server-problem" role="alert">
          {problem}
        </p>
      )}
      {manualClient && (
        <McpClientRegistrationForm
          info={manualClient}
          name={name}
          root={root}
          onCancel={() => setManualClient(null)}
          onSaved={signIn}
        />
      )}
    </>
  );
}
