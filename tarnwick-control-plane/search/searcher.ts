import type { Database } from "../shared/database.ts";
import { createThread } from "../shared/thread.ts";
import { type FoundRow, findLists, type Wanted } from "./queries.ts";
import type { Searches } from "./searchThread.ts";

export interface Searcher {
  find(wanted: Wanted): Promise<FoundRow[][]>;
  close(): Promise<void>;
}

/** A search through a large company's texts takes a second. `file` null: the database is in memory, out of a thread's reach. */
export function createSearcher(db: Database, file: string | null): Searcher {
  if (!file) return { find: async (wanted) => findLists(db, wanted), close: async () => {} };
  const thread = createThread<Searches>("search", new URL("./searchThread.ts", import.meta.url), file);
  return { find: (wanted) => thread.ask("findLists", wanted), close: thread.close };
}
