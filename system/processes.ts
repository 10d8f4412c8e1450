import { spawnSync } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";

/** Whether the process lives, also one of another user. */
export function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== "ESRCH";
  }
}

interface Process {
  id: number;
  parent: number;
  group: number;
  /** Only Linux tells. */
  session?: number;
  /** Seconds of a processor that it has used, with those of what it started and has outlived where the system counts them. */
  worked: number;
}

/** Linux counts in hundredths of a second for programs, whatever it does itself. */
const TICKS = 100;

function readProcess(id: string): Process[] {
  try {
    const status = readFileSync(`/proc/${id}/stat`, "utf8");
    // The name before that may hold anything.
    const fields = status.slice(status.lastIndexOf(")") + 2).split(" ");
    const [state, parent, group, session] = fields;
    // It has ended, and only its number is left.
    if (state === "Z") return [];
    const worked = fields.slice(11, 15).reduce((sum, ticks) => sum + Number(ticks), 0) / TICKS;
    return [
      { id: Number(id), parent: Number(parent), group: Number(group), session: Number(session), worked },
    ];
  } catch {
    return [];
  }
}

function listProcesses(): Process[] {
  if (process.platform === "linux")
    return readdirSync("/proc")
      .filter((name) => /^\d/.test(name))
      .flatMap(readProcess);
  const columns = ["pid=", "ppid=", "pgid=", "time="].flatMap((column) => ["-o", column]);
  const { stdout } = spawnSync("ps", ["-A", ...columns], { encoding: "utf8" });
  return (stdout ?? "").split("\n").flatMap((line) => {
    const [time = "", ...numbers] = line.trim().split(/\s+/).reverse();
    const [group = 0, parent = 0, id = 0] = numbers.map(Number);
    // "12:34.56", with hours and days in front.
    const worked = time.split(/[:-]/).reduce((sum, part) => sum * 60 + Number(part), 0);
    return id ? [{ id, parent, group, worked }] : [];
  });
}

function withStarted(first: Process[], all: Process[]): Process[] {
  const found = new Set(first);
  // Grows while it is gone through.
  for (const { id } of found) for (const one of all) if (one.parent === id) found.add(one);
  return [...found];
}

/** A program and all that it has started and that still runs. */
export function processesOf(program: number): Process[] {
  const all = listProcesses();
  return withStarted(
    all.filter(({ id }) => id === program),
    all,
  );
}

/** Kills a program and all that it has started, without asking them to end: one that hangs can't hear it. */
export function killWithStarted(program: number): void {
  for (const { id } of processesOf(program)) {
    try {
      process.kill(id, "SIGKILL");
    } catch {
      // It has just ended.
    }
  }
}

/**
 * The process groups of all that was started by `leader`, a program with a session of its own: some programs, `timeout`
 * among them, put what they run into further ones. What has left the session and its parent has been told to live on.
 * Once all have ended, another program may have the number, but leads no session by it unless it was started so.
 */
export function groupsOfSession(leader: number): number[] {
  const all = listProcesses();
  const own = all.filter(({ group, session = group }) => session === leader);
  return [...new Set(withStarted(own, all).map(({ group }) => group))];
}

export function signalGroup(group: number, signal: NodeJS.Signals | 0): boolean {
  try {
    process.kill(-group, signal);
    return true;
  } catch {
    return false;
  }
}
