import { spawn } from "node:child_process";
import type { Writable } from "node:stream";
import { groupsOfSession, isAlive, signalGroup } from "../../system/processes.ts";

/**
 * Every command leads a session of its own, and in it a process group, so that ending it also ends what it started.
 * They are remembered until their last process is gone.
 */
const groups = new Set<number>();
/** Of these, the ones that end with the service however that ends. */
const guarded = new Set<number>();

/** Reads the guarded groups, all in each line, and ends them when the service is gone: its input closes then. */
const GUARD = `while read -r line; do groups=$line; done
for group in $groups; do kill -s KILL -- "-$group"; done`;
let guard: Writable | null = null;

function tellGuard(): void {
  if (!guard) {
    const child = spawn("sh", ["-c", GUARD], { detached: true, stdio: ["pipe", "ignore", "ignore"] });
    guard = child.stdin;
    guard.on("error", () => {});
    child.on("error", () => {});
    child.on("exit", () => {
      guard = null;
    });
    child.unref();
  }
  guard.write(`${[...guarded].join(" ")}\n`);
}

function forget(group: number): void {
  groups.delete(group);
  if (guarded.delete(group)) tellGuard();
}

const hasProcesses = (group: number) => signalGroup(group, 0) || groupsOfSession(group).length > 0;

export function trackGroup(group: number): void {
  for (const known of groups) if (!hasProcesses(known)) forget(known);
  groups.add(group);
}

/** For what serves until it is told to end. A command that is killed half way could leave a lock or half a file. */
export function guardGroup(group: number): void {
  trackGroup(group);
  guarded.add(group);
  tellGuard();
}

/** For commands whose background children are the user's own, such as an application that was opened. */
export function releaseGroup(group: number): void {
  forget(group);
}

/**
 * Whether a program has left others running when it ended itself. No other program gets its number while one of these
 * lives: when there is one with it, they are gone.
 */
export function hasLeftBehind(group: number): boolean {
  if (!groups.has(group) || isAlive(group)) return false;
  const hasLeft = hasProcesses(group);
  if (!hasLeft) forget(group);
  return hasLeft;
}

/** Asks politely and insists after a while. */
export function endGroup(group: number, patienceMs = 1000): void {
  const asked = groupsOfSession(group);
  for (const each of asked) signalGroup(each, "SIGTERM");
  if (asked.length === 0) {
    forget(group);
    return;
  }
  setTimeout(() => {
    for (const each of new Set([...asked, ...groupsOfSession(group)])) signalGroup(each, "SIGKILL");
    forget(group);
  }, patienceMs).unref();
}

/** For the end of the service: there is no later. */
export function killAllGroups(): void {
  for (const group of [...groups].flatMap(groupsOfSession)) signalGroup(group, "SIGKILL");
  groups.clear();
}
