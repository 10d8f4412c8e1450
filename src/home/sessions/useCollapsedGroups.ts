/*
 * Keeps the set of folded group keys in React state and in the store, writing both on every
 * change. The stored set is read once at the start; after that a toggle or a request to fold all
 * replaces it.
 */
import { useEffect, useState } from "react";
import { useLatest } from "../../app/popup/dismiss.ts";
import {
  getCollapseTick,
  loadCollapsedGroups,
  onSessionViewChange,
  saveCollapsedGroups,
} from "../../services/sessionView.ts";
import type { SessionGroup } from "./grouping.ts";

/** Keys of the folded groups. The request to fold all means those on the screen: a later group comes open. */
export function useCollapsedGroups(
  groups: readonly SessionGroup[],
): [collapsed: ReadonlySet<string>, toggle: (key: string) => void] {
  const [collapsed, setCollapsed] = useState(loadCollapsedGroups);
  const shown = useLatest(groups);
  useEffect(() => {
    let tick = getCollapseTick();
    return onSessionViewChange(() => {
      // The listener also hears of other view changes; only a moved tick asks for folding.
      if (getCollapseTick() === tick) return;
      tick = getCollapseTick();
      const next = new Set(shown.current.map(({ key }) => key));
      saveCollapsedGroups(next);
      setCollapsed(next);
    });
  }, [shown]);
  const toggle = (key: string) => {
    const next = new Set(collapsed);
    // `delete` returns false for a key that wasn't there, which then gets added.
    if (!next.delete(key)) next.add(key);
    saveCollapsedGroups(next);
    setCollapsed(next);
  };
  return [collapsed, toggle];
}
