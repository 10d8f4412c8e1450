/*
 * Answers both searches inside a worker thread, through a database reader of its own, opened from
 * the string in `workerData`.
 */
import { workerData } from "node:worker_threads";
import { openReader } from "../shared/database.ts";
import { serveThread } from "../shared/thread.ts";
import { findLists, findNewest, type Wanted, type WantedMessages } from "./queries.ts";

const db = openReader(workerData as string);

const searches = {
  findLists: (wanted: Wanted) => findLists(db, wanted),
  findNewest: (wanted: WantedMessages) => findNewest(db, wanted),
};
/**
 * The searcher imports only this type, as loading the module itself would open the reader and
 * start serving.
 */
export type Searches = typeof searches;

serveThread(searches);
