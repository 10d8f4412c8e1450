/*
 * Creates one fleet from the stored sessions and hands it down through a context, which useFleet
 * reads. The provider follows the fleet's session store, so a change there gives consumers a new
 * value with the current agents. One effect passes the same sessions on to saving, notices and
 * clearing up, and ends this on unmount; two others watch opened folders and saved files.
 */
import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useMemo,
  useState,
  useSyncExternalStore,
} from "react";
import { watchSavedFiles } from "../hooks/savedFiles.ts";
import { type AskForTrust, watchOpenedFolders } from "../hooks/workspaceOpen.ts";
import { SessionSaver } from "../storage/saver.ts";
import { listSessions } from "../storage/sessionFiles.ts";
import type { AgentFleet } from "../types.ts";
import { createAutoCommit } from "./autoCommit.ts";
import { createClearUp } from "./clearUp.ts";
import { createFleet } from "./fleet.ts";
import { SessionNotices } from "./notices.ts";

export const AgentFleetContext = createContext<AgentFleet | null>(null);

export function useFleet(): AgentFleet {
  const fleet = useContext(AgentFleetContext);
  if (!fleet) throw new Error("useFleet must be used within AgentFleetProvider");
  return fleet;
}

interface Props {
  children: ReactNode;
  /** Asks about an opened folder that brings hooks; must not change between renders. */
  askForTrust?: AskForTrust;
}

/** Owns the fleet for as long as the window lives. */
export function AgentFleetProvider({ children, askForTrust }: Props) {
  const [fleet] = useState(() => createFleet(listSessions()));
  // getAll must answer the same array until the sessions change, or React would keep rendering.
  const agents = useSyncExternalStore(fleet.sessions.subscribe, fleet.sessions.getAll);

  useEffect(() => {
    const saver = new SessionSaver();
    const notices = new SessionNotices();
    const clearUp = createClearUp(fleet.sessions.getAll());
    const react = () => {
      const sessions = fleet.sessions.getAll();
      saver.schedule(sessions);
      notices.check(sessions);
      clearUp(fleet.sessions.getWithDeleted());
    };
    // Handles the sessions present at mount; later changes come through the subscription.
    react();
    fleet.pickUp();
    fleet.sendWaiting();
    const stopListening = [
      fleet.sessions.subscribe(react),
      fleet.completions.add(createAutoCommit(fleet.sessions)),
    ];
    return () => {
      // Listeners go first, so that no change can schedule a save on a disposed saver.
      for (const stop of stopListening) stop();
      saver.dispose();
      fleet.dispose();
    };
  }, [fleet]);

  // A new askForTrust at each render would restart the watching each time.
  useEffect(() => watchOpenedFolders(askForTrust), [askForTrust]);
  useEffect(watchSavedFiles, []);

  // The operations are the fleet's own properties.
  const value = useMemo((): AgentFleet => ({ ...fleet, agents }), [agents, fleet]);
  return <AgentFleetContext.Provider value={value}>{children}</AgentFleetContext.Provider>;
}
