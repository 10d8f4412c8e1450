import { useEffect, useState } from "react";

/** The desktop may make a window smaller than it can be, such as half a screen, until the shell has widened it again. */
const REFUSED_SIZE_MS = 500;

/** Narrower and lower than the smallest window: somebody has zoomed in, and needs the room for what they read. */
export const useNarrow = () => useMatch("(max-width: 860px)", REFUSED_SIZE_MS);
export const useLow = () => useMatch("(max-height: 560px)", REFUSED_SIZE_MS);

/** Whether the window's size is as the media query says, and has been for so long. */
export function useMatch(query: string, sinceMs = 0): boolean {
  const [matches, setMatches] = useState(() => window.matchMedia?.(query).matches ?? false);
  useEffect(() => {
    const list = window.matchMedia?.(query);
    if (!list) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const update = () => setMatches(list.matches);
    const updateLater = () => {
      clearTimeout(timer);
      if (sinceMs > 0 && list.matches) timer = setTimeout(update, sinceMs);
      else update();
    };
    update();
    list.addEventListener("change", updateLater);
    return () => {
      clearTimeout(timer);
      list.removeEventListener("change", updateLater);
    };
  }, [query, sinceMs]);
  return matches;
}
