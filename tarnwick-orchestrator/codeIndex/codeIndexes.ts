import path from "node:path";
import { Worker } from "node:worker_threads";
import { watchFolder } from "../workspace/folderWatch.ts";
import type { CloudPlace } from "./indexCalls.ts";
import type { IndexOrder } from "./indexThread.ts";

const THREAD = path.join(import.meta.dirname, "indexThread.ts");
/** Where the system has no room for a watch. */
const UNWATCHED_MS = 60_000;

const isOfGit = (file: string) => /^(\.git|\.\.)(\/|$)/.test(file);

interface Follower {
  count: number;
  stop: () => void;
}

/** Has the cloud's search know the code of the folders that windows have open. */
export class CodeIndexes {
  readonly #cloud: CloudPlace;
  readonly #followers = new Map<string, Follower>();

  constructor(cloud: CloudPlace) {
    this.#cloud = cloud;
  }

  /** Answers how to stop. Windows with the same folder share the work. */
  follow(order: Omit<IndexOrder, "cloud">): () => void {
    if (!this.#cloud.token) return () => {};
    const key = JSON.stringify(order);
    const follower = this.#followers.get(key) ?? { count: 0, stop: this.#start(order) };
    this.#followers.set(key, follower);
    follower.count++;
    return () => {
      if (--follower.count > 0) return;
      this.#followers.delete(key);
      follower.stop();
    };
  }

  stopAll(): void {
    for (const { stop } of this.#followers.values()) stop();
    this.#followers.clear();
  }

  #start(order: Omit<IndexOrder, "cloud">): () => void {
    const workerData: IndexOrder = { ...order, cloud: this.#cloud };
    const thread = new Worker(THREAD, { workerData });
    thread.on("error", (error) => console.warn("[index] stopped:", error));
    const watch = watchFolder(order.root, ({ paths }) => {
      const files = paths?.filter((file) => !isOfGit(file)) ?? null;
      if (files === null || files.length > 0) thread.postMessage(files);
    }).catch(() => {
      const timer = setInterval(() => thread.postMessage(null), UNWATCHED_MS);
      return () => clearInterval(timer);
    });
    return () => {
      void watch.then((stop) => stop());
      void thread.terminate();
    };
  }
}
