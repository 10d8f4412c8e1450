/** Tells when something in an open folder has changed, whoever changed it: the user's shell, an editor, git. */
import { gitFoldersAbove } from "./gitFolders.ts";
import { IgnoredFolders, relativePath } from "./ignoredFolders.ts";
import { isInside, realPlace } from "./roots.ts";
import { watchTree } from "./treeWatch.ts";

/** Nobody edits installed packages. */
const PACKAGES = /(^|\/)node_modules(\/|$)/;
/** git writes these while it merely looks. */
const GIT_NOISE = /(\.lock|[\\/]FETCH_HEAD|[\\/]refs[\\/]tarnwick[\\/].*)$/;
const isGitNoise = (file: string) => file.includes(".git") && GIT_NOISE.test(file);

const HEAVY_RECORDS = /^(objects|logs|lfs|modules|worktrees)$/;

const FIRST_WAIT_MS = 60;
/** A build writes thousands of files: whoever looks at the folder each time would do nothing else. */
const LONGEST_WAIT_MS = 2000;
/** With more, looking at everything is as quick. */
const MAX_NAMED = 1000;

/** What has changed since the last news; paths are relative to the folder, with "/". */
export interface FolderChanges {
  /** null: anything may have. Empty when all happened in ignored folders. */
  paths: readonly string[] | null;
  /** Folders that git ignores and in which something has changed. */
  ignoredFolders: readonly string[];
}

/** Reports at once, then ever more rarely for as long as there is more to report. */
function paced(report: () => Promise<void>): { note(): void; stop(): void } {
  let wait = FIRST_WAIT_MS;
  let isDue = false;
  let isWaiting = false;
  let timer: NodeJS.Timeout | undefined;
  const waitForTurn = () => {
    isWaiting = true;
    timer = setTimeout(turn, wait);
  };
  const turn = async () => {
    if (!isDue) {
      isWaiting = false;
      wait = FIRST_WAIT_MS;
      return;
    }
    isDue = false;
    await report();
    wait = Math.min(wait * 2, LONGEST_WAIT_MS);
    waitForTurn();
  };
  return {
    note() {
      isDue = true;
      if (!isWaiting) waitForTurn();
    },
    stop: () => clearTimeout(timer),
  };
}

/** Gathers changes until somebody asks for the news. */
class ChangeNotes {
  readonly #ignored: IgnoredFolders;
  #files = new Set<string>();
  #ignoredFolders = new Set<string>();

  constructor(root: string) {
    this.#ignored = new IgnoredFolders(root);
  }

  add(file: string): void {
    this.#ignored.noteChange(file);
    const folder = this.#ignored.around(file);
    if (folder !== undefined) this.#ignoredFolders.add(folder);
    else this.#files.add(file);
  }

  async take(): Promise<FolderChanges> {
    const files = this.#files;
    this.#files = new Set();
    await this.#ignored.learnAbout(files);
    const paths: string[] = [];
    for (const file of files) {
      const folder = this.#ignored.around(file);
      if (folder !== undefined) this.#ignoredFolders.add(folder);
      else paths.push(file);
    }
    const ignoredFolders = [...this.#ignoredFolders];
    this.#ignoredFolders = new Set();
    return { paths: paths.length > MAX_NAMED ? null : paths, ignoredFolders };
  }
}

/** Where git keeps the records of the folder's repository, unless that is in the folder itself. */
function recordsElsewhere(folder: string): string | undefined {
  const [nearest] = gitFoldersAbove(folder);
  return nearest && !isInside(folder, realPlace(nearest.folder)) ? realPlace(nearest.folder) : undefined;
}

/** Answers how to stop. */
export async function watchFolder(
  folder: string,
  changed: (changes: FolderChanges) => void,
): Promise<() => void> {
  const place = realPlace(folder);
  const notes = new ChangeNotes(place);
  let isOver = false;
  const { note, stop } = paced(async () => {
    const changes = await notes.take();
    // What came in while git was asked may have been told already.
    const isEmpty = changes.paths?.length === 0 && changes.ignoredFolders.length === 0;
    if (!isOver && !isEmpty) changed(changes);
  });
  const hear = (events: { path: string }[]) => {
    const files = events
      .filter((event) => !isGitNoise(event.path))
      .map((event) => relativePath(place, event.path))
      .filter((file) => !PACKAGES.test(file));
    for (const file of files) notes.add(file);
    if (files.length > 0) note();
  };
  const stops = [stop, await watchTree(place, hear)];
  const records = recordsElsewhere(place);
  if (records) stops.push(await watchTree(records, hear, HEAVY_RECORDS));
  return () => {
    isOver = true;
    for (const end of stops) end();
  };
}
