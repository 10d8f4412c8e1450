import { type ReactNode, useEffect, useRef, useState } from "react";
import { messageOf } from "../../lib/messageOf.ts";
import { McpManualClientRequired, signInToMcpServer } from "../../services/mcp/index.ts";
import { McpClientRegistrationForm } from "./McpClientRegistrationForm.tsx";

interface McpSignIn {
  /** The provider's page is open in the browser. */
  isWaiting: boolean;
  problem: string;
  start(): void;
  stop(): void;
  /** What to show below the button: how it goes on after the client is stored, or the form for it. */
  details: ReactNode;
}

/** Signs a server in, also with providers where the user has to register a client first. */
export function useMcpSignIn(name: string, root: string, onChanged: () => Promise<void>): McpSignIn {
  const [isWaiting, setWaiting] = useState(false);
  const [problem, setProblem] = useState("");
  const [note, setNote] = useState("");
  const [manualClient, setManualClient] = useState<McpManualClientRequired | null>(null);
  const stop = useRef<AbortController>(undefined);
  useEffect(() => () => stop.current?.abort(), []);
  const start = async (begin = "") => {
    stop.current = new AbortController();
    setWaiting(true);
    setProblem("");
    setNote(begin);
    setManualClient(null);
    try {
      await signInToMcpServer(name, root, stop.current.signal);
    } catch (error) {
      if (error instanceof McpManualClientRequired) setManualClient(error);
      else setProblem(messageOf(error));
    }
    await onChanged();
    setNote("");
    setWaiting(false);
  };
  return {
    isWaiting,
    problem,
    start: () => void start(),
    stop: () => stop.current?.abort(),
    details: (
      <>
        {note && (
          <p className="mcp-client-note" role="status">
            {note}
          </p>
        )}
        {manualClient && (
          <McpClientRegistrationForm
            info={manualClient}
            name={name}
            root={root}
            onCancel={() => setManualClient(null)}
            onSaved={() => void start("Client saved. Opening the provider to finish signing in…")}
          />
        )}
      </>
    ),
  };
}
