/**
 * Keeps one folder's index up to date, beside the service: reading a large project takes seconds, and the more memory
 * the service holds, the longer it stands still for each command that it starts.
 */
import { execFile } from "node:child_process";
import { constants } from "node:os";
import { promisify } from "node:util";
import { LIST_OWN_FILES } from "../../src/lib/fileListing.ts";
import { lowerPriority } from "../../system/lowerPriority.ts";
import { commandEnvironment } from "../workspace/shell.ts";
import { type CloudPlace, indexCalls } from "./indexCalls.ts";
import { type Changes, FolderIndex } from "./sync.ts";

export interface IndexOrder {
  root: string;
  repoId: string;
  /** Indexes the repository also when the index holds nothing of it yet. */
  startsNew: boolean;
  cloud: CloudPlace;
}

/** The order comes first. */
export type IndexMessage = IndexOrder | { changes: readonly string[] | null };

const FIRST_MS = 2000;
const CHANGE_MS = 1500;
const RETRY_MS = 30_000;
const MAX_LIST = 512 * 1024 * 1024;

let order: IndexOrder | undefined;

async function listFiles(root: string): Promise<string[]> {
  const options = { cwd: root, env: commandEnvironment(), maxBuffer: MAX_LIST };
  const { stdout } = await promisify(execFile)("sh", ["-c", LIST_OWN_FILES], options);
  return stdout.split("\n").filter(Boolean);
}

let index: FolderIndex | undefined;
/** Since the last pass began. */
let waiting: Changes = null;
let isAtWork = false;
let timer: NodeJS.Timeout;

function schedule(delay: number): void {
  clearTimeout(timer);
  timer = setTimeout(run, delay);
}

async function run(): Promise<void> {
  if (!order) return;
  const { root, repoId, startsNew, cloud } = order;
  const changes = waiting;
  waiting = new Set();
  isAtWork = true;
  try {
    index ??= await FolderIndex.open(root, indexCalls(cloud, repoId), () => listFiles(root));
    if (startsNew || !index.isEmpty) await index.sync(changes);
    isAtWork = false;
    if (waiting === null || waiting.size > 0) schedule(CHANGE_MS);
  } catch {
    // The cloud is away, or the folder is.
    isAtWork = false;
    waiting = null;
    schedule(RETRY_MS);
  }
}

function noteChanges(changes: readonly string[] | null): void {
  waiting = changes && waiting && new Set([...waiting, ...changes]);
  if (!isAtWork) schedule(CHANGE_MS);
}

lowerPriority(constants.priority.PRIORITY_BELOW_NORMAL);
process.on("disconnect", () => process.exit());
process.on("message", (message: IndexMessage) => {
  if ("changes" in message) return noteChanges(message.changes);
  order = message;
  schedule(FIRST_MS);
});
