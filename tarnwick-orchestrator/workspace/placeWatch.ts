/** Whether another folder has come to a place: the system's own watches follow the one that was there at first. */
import { existsSync, type FSWatcher, watch } from "node:fs";
import path from "node:path";

const SETTLED_MS = 50;

/** Each folder above it with the name that leads on to it. */
function stepsTo(place: string): [above: string, name: string][] {
  const above = path.dirname(place);
  return above === place ? [] : [...stepsTo(above), [above, path.basename(place)]];
}

/** `replaced`: a folder is there again after one was deleted or moved, or one above it was. Answers how to stop. */
export function watchPlace(place: string, replaced: () => void): () => void {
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
        const watcher = watch(above, (event, changed) => {
          if (event !== "rename" || changed !== name) return;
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
    if (existsSync(place)) replaced();
  };
  follow();
  return stop;
}
