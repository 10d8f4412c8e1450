import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useMemo,
  useState,
  useSyncExternalStore,
} from "react";
import { isBusy } from "../session/record.ts";
import { SessionSaver } from "../storage/saver.ts";
import { listSessions } from "../storage/sessionFiles.ts";
import type { AgentFleet, AgentSession } from "../types.ts";
import { Fleet } from "./fleet.ts";
import { SessionNotices } from "./notices.ts";

export const AgentFleetContext = createContext<AgentFleet | null>(null);

export function useFleet(): AgentFleet {
  const fleet = useContext(AgentFleetContext);
  if (!fleet) throw new Error("useFleet must be used within AgentFleetProvider");
  return fleet;
}

/** What was running when the window closed has no stream any more. */
function endInterrupted(session: AgentSession): AgentSession {
  if (!isBusy(session)) return session;
  const finishedAt = session.finishedAt ?? Date.now();
  return { ...session, status: "completed", finishedAt, turnStartedAt: session.turnStartedAt ?? finishedAt };
}

/** What follows from a change of the list; each watcher takes the whole list. */
export type FleetReaction = (sessions: AgentSession[], fleet: Fleet) => void;

interface Props {
  children: ReactNode;
  /** Further reactions, from layers above; must not change between renders. */
  reactions?: readonly FleetReaction[];
}

const NO_REACTIONS: readonly FleetReaction[] = [];

/** Owns the fleet for as long as the window lives. */
export function AgentFleetProvider({ children, reactions = NO_REACTIONS }: Props) {
  const [fleet] = useState(() => new Fleet(listSessions().map(endInterrupted)));
  const agents = useSyncExternalStore(fleet.sessions.subscribe, fleet.sessions.getAll);

  useEffect(() => {
    const saver = new SessionSaver();
    const notices = new SessionNotices();
    const react = () => {
      const sessions = fleet.sessions.getAll();
      saver.schedule(sessions);
      for (const reaction of reactions) reaction(sessions, fleet);
      notices.check(sessions);
      fleet.sendQueued();
    };
    react();
    const unsubscribe = fleet.sessions.subscribe(react);
    return () => {
      unsubscribe();
      saver.dispose();
      fleet.dispose();
    };
  }, [fleet, reactions]);

  // The operations are the fleet's own properties.
  const value = useMemo((): AgentFleet => ({ ...fleet, agents }), [agents, fleet]);
  return <AgentFleetContext.Provider value={value}>{children}</AgentFleetContext.Provider>;
}
