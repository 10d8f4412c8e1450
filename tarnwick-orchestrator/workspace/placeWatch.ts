/** Whether another folder has come to a place: the system's own watches follow the one that was there at first. */
import { type FSWatcher, watch } from "node:fs";
import path from "node:path";

const SETTLED_MS = 50;

/** Each folder above it with the name that leads on to it. */
function stepsTo(place: string): [above: string, name: string][] {
  const above = path.dirname(place);
  return above === place ? [] : [...stepsTo(above), [above, path.basename(place)]];
}

/** `changed`: what was there has gone, or something has come, there or above it. Answers how to stop. */
export function watchPlace(place: string, changed: () => void): () => void {
  let watchers: FSWatcher[] = [];
  let timer: NodeJS.Timeout | undefined;
  const stop = () => {
    clearTimeout(timer);
    for (const watcher of watchers) watcher.close();
  };
  const follow = () => {
    stop();
    watchers = stepsTo(place).flatMap(([above, name]) => {
      try {
        const watcher = watch(above, (event, file) => {
          if (event !== "rename" || file !== name) return;
          clearTimeout(timer);
          timer = setTimeout(look, SETTLED_MS);
        });
        return [watcher.on("error", () => watcher.close())];
      } catch {
        // It isn't there, or may not be read.
        return [];
      }
    });
  };
  const look = () => {
    follow();
    changed();
  };
  follow();
  return stop;
}
