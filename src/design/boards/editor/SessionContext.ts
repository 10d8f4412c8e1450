import { createContext, useContext } from "react";
import type { BoardSession } from "./session/boardSession.ts";

export const SessionContext = createContext<BoardSession | null>(null);

/** The open board, for all that is drawn inside its editor. */
export function useBoardSession(): BoardSession {
  const session = useContext(SessionContext);
  if (!session) throw new Error("No board is open here.");
  return session;
}
