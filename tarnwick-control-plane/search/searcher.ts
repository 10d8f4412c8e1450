import type { Database } from "../shared/database.ts";
import { createThread } from "../shared/thread.ts";
import { type FoundRow, findLists, findNewest, type Wanted, type WantedMessages } from "./queries.ts";
import type { Searches } from "./searchThread.ts";

export interface Searcher {
  find(wanted: Wanted): Promise<FoundRow[][]>;
  findMessages(wanted: WantedMessages): Promise<number[]>;
  close(): Promise<void>;
}

/** A search through a large company's texts takes a while. `file` null: the database is in memory, out of a thread's reach. */
export function createSearcher(db: Database, file: string | null): Searcher {
  if (!file)
    return {
      find: async (wanted) => findLists(db, wanted),
      findMessages: async (wanted) => findNewest(db, wanted),
      close: async () => {},
    };
  const start = (title: string) =>
    createThread<Searches>(title, new URL("./searchThread.ts", import.meta.url), file);
  // Who types into a search field doesn't wait for somebody's question.
  const [questions, messages] = [start("search"), start("message search")];
  return {
    find: (wanted) => questions.ask("findLists", wanted),
    findMessages: (wanted) => messages.ask("findNewest", wanted),
    close: async () => void (await Promise.all([questions.close(), messages.close()])),
  };
}
