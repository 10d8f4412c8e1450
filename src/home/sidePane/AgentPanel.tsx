import { type ReactNode, useEffect, useRef, useState } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { focusNextFrame } from "../../app/popup/dismiss.ts";
import type { SourceFile } from "../../lib/codeSymbols.ts";
import { startCodebaseIndexer } from "../../services/codebaseIndex/indexer.ts";
import { AgentsHome } from "../AgentsHome.tsx";
import type { WindowTools } from "../threads/SessionThread.tsx";
import { AskPane } from "./AskPane.tsx";
import "./agentPanel.css";

interface AgentPanelProps extends WindowTools {
  /** On the screen. */
  shown: boolean;
  /** The session that the pane follows; null: the composer for a new agent. */
  sessionId: string | null;
  onSessionChange(id: string | null): void;
  openFiles(): Promise<SourceFile[]>;
  /** Stands in for a session that the fleet doesn't know. */
  cloudRun?: ReactNode;
}

const WRITING_FIELD = ".apanel-body:not([hidden]) .composer textarea";
const NO_PANES: readonly string[] = [];

/** Agents beside the code: one at work, or questions answered about what is open. */
export function AgentPanel(props: AgentPanelProps) {
  const { shown, sessionId, onSessionChange, openFiles, cloudRun, ...tools } = props;
  const [mode, setMode] = useState<"agent" | "ask">("agent");
  // Questions may search the whole code.
  useEffect(() => (shown ? startCodebaseIndexer() : undefined), [shown]);
  const [lastSession, setLastSession] = useState(sessionId);
  // Whoever turns to a session wants to see it.
  if (sessionId !== lastSession) {
    setLastSession(sessionId);
    setMode("agent");
  }
  const panel = useRef<HTMLElement>(null);
  const choose = (next: typeof mode) => {
    setMode(next);
    focusNextFrame(() => panel.current?.querySelector<HTMLElement>(WRITING_FIELD)?.focus());
  };
  return (
    <section ref={panel} className="apanel" aria-label="Agent">
      <header className="apanel-head">
        <div role="tablist" aria-label="Mode">
          {(["agent", "ask"] as const).map((id) => (
            <button
              key={id}
              type="button"
              role="tab"
              aria-selected={mode === id}
              className={mode === id ? "is-active" : ""}
              onClick={() => choose(id)}
            >
              {id === "agent" ? "Agent" : "Ask"}
            </button>
          ))}
        </div>
        {mode === "agent" && sessionId && (
          <IconButton icon="plus" label="New Agent" onClick={() => onSessionChange(null)} />
        )}
      </header>
      <div className="apanel-body" hidden={mode !== "agent"}>
        {shown && mode === "agent" && cloudRun}
        {shown && mode === "agent" && !cloudRun && (
          <AgentsHome
            {...tools}
            selected={sessionId}
            panes={NO_PANES}
            onSelect={onSessionChange}
            onOpenToSide={onSessionChange}
            onCloseSide={() => onSessionChange(null)}
          >
            <p className="apanel-hint">
              Describe a change and the agent will plan, edit files, and run commands in your workspace.
            </p>
          </AgentsHome>
        )}
      </div>
      {/* The conversation lives as long as the pane. */}
      <div className="apanel-body" hidden={mode !== "ask"}>
        <AskPane openFiles={openFiles} />
      </div>
    </section>
  );
}
