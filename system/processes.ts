import { spawnSync } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";

/** Also true for a process of another user. */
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
}

function readProcess(id: string): Process[] {
  try {
    const status = readFileSync(`/proc/${id}/stat`, "utf8");
    // The name before that may hold anything.
    const [state, parent, group, session] = status.slice(status.lastIndexOf(")") + 2).split(" ");
    // It has ended, and only its number is left.
    if (state === "Z") return [];
    return [{ id: Number(id), parent: Number(parent), group: Number(group), session: Number(session) }];
  } catch {
    return [];
  }
}

function listProcesses(): Process[] {
  if (process.platform === "linux")
    return readdirSync("/proc")
      .filter((name) => /^\d/.test(name))
      .flatMap(readProcess);
  const { stdout } = spawnSync("ps", ["-A", "-o", "pid=", "-o", "ppid=", "-o", "pgid="], {
    encoding: "utf8",
  });
  return (stdout ?? "").split("\n").flatMap((line) => {
    const [id = 0, parent = 0, group = 0] = line.trim().split(/\s+/).map(Number);
    return id ? [{ id, parent, group }] : [];
  });
}

/**
 * The process groups of all that was started by `leader`, a program with a session of its own: some programs, `timeout`
 * among them, put what they run into further ones. What has left the session and its parent has been told to live on.
 * Once all have ended, another program may have the number, but leads no session by it unless it was started so.
 */
export function groupsOfSession(leader: number): number[] {
  const all = listProcesses();
  const found = new Set(all.filter(({ group, session = group }) => session === leader));
  // Grows while it is gone through.
  for (const { id } of found) for (const one of all) if (one.parent === id) found.add(one);
  return [...new Set([...found].map(({ group }) => group))];
}

export function signalGroup(group: number, signal: NodeJS.Signals | 0): boolean {
  try {
    process.kill(-group, signal);
    return true;
  } catch {
    return false;
  }
}
