/*
 * Runs one child process per distinct order and sends it the paths that a folder watch reports, so
 * the indexing itself happens outside this process. Callers with an equal order share a follower:
 * `follow` counts up, the function it returns counts down, and at zero both watch and child end.
 */
import { fork } from "node:child_process";
import path from "node:path";
import { watchFolder } from "../workspace/folderWatch.ts";
import { commandEnvironment } from "../workspace/shell.ts";
import type { CloudPlace } from "./indexCalls.ts";
import type { IndexMessage, IndexOrder } from "./indexProcess.ts";

const PROGRAM = path.join(import.meta.dirname, "indexProcess.ts");

/**
 * Takes ".git/index" and "../a.ts", but not ".gitignore": a slash or the end must follow.
 */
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
    // The right side runs only where no follower exists, so a second window forks nothing.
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
    const child = fork(PROGRAM, { execArgv: [], env: commandEnvironment() });
    child.on("error", (error) => console.warn("[index] stopped:", error));
    const send = (message: IndexMessage) => child.connected && child.send(message);
    send({ ...order, cloud: this.#cloud });
    const watch = watchFolder(order.root, ({ paths }) => {
      // Null means that anything may have changed and is passed on; a list left empty by the
      // filter isn't sent.
      const files = paths?.filter((file) => !isOfGit(file)) ?? null;
      if (files === null || files.length > 0) send({ changes: files });
    });
    return () => {
      // The watch may still be starting, so its stop waits for the promise.
      void watch.then((stop) => stop());
      child.kill();
    };
  }
}
