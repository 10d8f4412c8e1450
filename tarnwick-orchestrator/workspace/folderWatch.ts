/** Tells when something in an open folder has changed, whoever changed it: the user's shell, an editor, git. */
import path from "node:path";
import type { AsyncSubscription } from "@parcel/watcher";
import { gitFoldersAbove } from "./gitFolders.ts";
import { isInside, realPlace } from "./roots.ts";

/** Installed packages are too many to be watched, and nobody edits them. */
const UNWATCHED = ["**/node_modules/**", "**/.git/objects/**", "**/.git/logs/**", "**/.git/lfs/**"];
/** git writes these while it merely looks. */
const GIT_NOISE = /(\.lock|[\\/]FETCH_HEAD|[\\/]refs[\\/]tarnwick[\\/].*)$/;
const isGitNoise = (file: string) => file.includes(".git") && GIT_NOISE.test(file);

const FIRST_WAIT_MS = 60;
/** A build writes thousands of files: whoever looks at the folder each time would do nothing else. */
const LONGEST_WAIT_MS = 2000;

/** Reports at once, then ever more rarely for as long as there is more to report. */
function paced(report: () => void): { note(): void; stop(): void } {
  let wait = FIRST_WAIT_MS;
  let isDue = false;
  let timer: NodeJS.Timeout | undefined;
  const turn = () => {
    timer = undefined;
    if (!isDue) {
      wait = FIRST_WAIT_MS;
      return;
    }
    isDue = false;
    report();
    wait = Math.min(wait * 2, LONGEST_WAIT_MS);
    timer = setTimeout(turn, wait);
  };
  return {
    note() {
      isDue = true;
      timer ??= setTimeout(turn, wait);
    },
    stop: () => clearTimeout(timer),
  };
}

/** Where git keeps the records of the folder's repository, unless that is in the folder itself. */
function recordsElsewhere(folder: string): string | undefined {
  const [nearest] = gitFoldersAbove(folder);
  return nearest && !isInside(folder, realPlace(nearest.folder)) ? realPlace(nearest.folder) : undefined;
}

/** Answers how to stop. Rejects where the system has no room for another watch. */
export async function watchFolder(folder: string, changed: () => void): Promise<() => void> {
  // Native code that a computer may lack, and that nobody needs before a folder is open.
  const { subscribe } = await import("@parcel/watcher");
  const { note, stop } = paced(changed);
  const watch = (target: string, ignore: string[]) =>
    subscribe(
      target,
      (error, events) => {
        if (error || events.some((event) => !isGitNoise(event.path))) note();
      },
      { ignore },
    );
  const place = realPlace(folder);
  const records = recordsElsewhere(place);
  const watches: AsyncSubscription[] = [await watch(place, UNWATCHED)];
  if (records) {
    const heavy = ["objects", "logs", "lfs", "modules", "worktrees"].map((name) => path.join(records, name));
    // The files themselves are followed in any case.
    await watch(records, heavy).then(
      (added) => watches.push(added),
      () => {},
    );
  }
  return () => {
    stop();
    for (const subscription of watches) void subscription.unsubscribe().catch(() => {});
  };
}
