import { useEffect, useState } from "react";

/** Narrower and lower than the smallest window: somebody has zoomed in, and needs the room for what they read. */
export const NARROW = "(max-width: 860px)";
export const LOW = "(max-height: 560px)";

/** Whether the window's size is as the media query says. */
export function useMatch(query: string): boolean {
  const [matches, setMatches] = useState(() => window.matchMedia?.(query).matches ?? false);
  useEffect(() => {
    const list = window.matchMedia?.(query);
    if (!list) return;
    const update = () => setMatches(list.matches);
    update();
    list.addEventListener("change", update);
    return () => list.removeEventListener("change", update);
  }, [query]);
  return matches;
}
