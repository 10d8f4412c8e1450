import { useRef } from "react";
import type { ListedSession } from "../../agents/types.ts";
import { familyOf } from "./tiles.ts";

const TAB_FIELDS = ["id", "name", "title", "goal", "displayGoal", "status"] as const;

/** Answers the same list until a tab looks different: while its sessions stream, they change all the time. */
export function useFamilyTabs(
  sessions: readonly ListedSession[],
  session: ListedSession | undefined,
): readonly ListedSession[] | undefined {
  const last = useRef<readonly ListedSession[]>([]);
  if (!session) return undefined;
  const family = familyOf(sessions, session);
  const isSame =
    family.length === last.current.length &&
    family.every((tab, i) => TAB_FIELDS.every((field) => tab[field] === last.current[i]?.[field]));
  if (!isSame) last.current = family;
  return last.current;
}
