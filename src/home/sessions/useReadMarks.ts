import { useEffect } from "react";
import type { AgentFleet, SessionHead } from "../../agents/types.ts";
import { markSessionRead, sessionActivityTime } from "./activity.ts";

/** What is on the screen is read, also what happens there later; opening a session takes off its mark. */
export function useReadMarks(
  { setUnread }: Pick<AgentFleet, "setUnread">,
  selected: string | null,
  shown: readonly SessionHead[],
): void {
  useEffect(() => {
    if (selected) setUnread(selected, false);
  }, [selected, setUnread]);
  const news = shown.map((session) => `${session.id} ${sessionActivityTime(session)}`).join("\n");
  useEffect(() => {
    for (const line of news.split("\n")) if (line) markSessionRead(line.split(" ", 1)[0] as string);
  }, [news]);
}
