import { useEffect, useState } from "react";
import {
  onWorkspaceChanged,
  onWorkspaceModelChanged,
  onWorkspaceRootChanged,
} from "../services/workspace/index.ts";

/** Agents write many files in a row. */
const GATHER_MS = 250;

/** A number that grows when files or folders of the workspace may have changed, while the view is in sight. */
export function useWorkspaceRefresh(shown: boolean): number {
  const [count, setCount] = useState(0);
  useEffect(() => {
    if (!shown) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const refresh = () => {
      timer ??= setTimeout(() => {
        timer = undefined;
        setCount((now) => now + 1);
      }, GATHER_MS);
    };
    refresh();
    window.addEventListener("focus", refresh);
    const stops = [onWorkspaceChanged, onWorkspaceModelChanged, onWorkspaceRootChanged].map((on) =>
      on(refresh),
    );
    return () => {
      clearTimeout(timer);
      window.removeEventListener("focus", refresh);
      for (const stop of stops) stop();
    };
  }, [shown]);
  return count;
}
