import { useRef } from "react";

/** The commands that were run, to walk through with the arrow keys. */
export function useCommandHistory() {
  const history = useRef<string[]>([]);
  const place = useRef(0);
  return {
    add(command: string): void {
      history.current.push(command);
      place.current = history.current.length;
    },
    /** The command before (-1) or after (1); "" behind the newest, undefined without any. */
    walk(step: -1 | 1): string | undefined {
      const { length } = history.current;
      if (length === 0) return undefined;
      place.current = Math.max(0, Math.min(length, place.current + step));
      return history.current[place.current] ?? "";
    },
  };
}
