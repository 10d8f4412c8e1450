/** How much of the computer a sandbox may take, held by the system's control groups where they can be used. */
import { execFileSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, rmdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { MachineSize } from "../../src/lib/cloudRuns/records.ts";

interface MachineLimits {
  processors: number;
  memoryGb: number;
}

const MACHINES: Record<MachineSize, MachineLimits> = {
  small: { processors: 1, memoryGb: 2 },
  medium: { processors: 2, memoryGb: 4 },
  large: { processors: 4, memoryGb: 8 },
  xlarge: { processors: 8, memoryGb: 16 },
};

/** The whole computer has only some ten thousand. */
const MOST_PROCESSES = 4096;

/** A command that is held in the limits with all that it starts. */
interface LimitedCommand {
  command: string[];
  /** To be called once it has ended. Waits for the last of what it started. */
  remove(): Promise<void>;
}
/** `cpuShare`: of the processors, in percent of what any other program gets. */
type Holder = (limits: MachineLimits, command: readonly string[], cpuShare: number) => LimitedCommand;

const GB = 1024 ** 3;
/** Whoever sits at the computer comes first. */
const CPU_SHARE = 25;

/** The user's own part of a computer that systemd manages. */
const askSystemd: Holder = ({ processors, memoryGb }, command, cpuShare) => {
  const limits = [
    `MemoryMax=${memoryGb}G`,
    "MemorySwapMax=0",
    `CPUQuota=${processors * 100}%`,
    `CPUWeight=${cpuShare}`,
    `TasksMax=${MOST_PROCESSES}`,
  ];
  const options = limits.flatMap((limit) => ["--property", limit]);
  const scope = process.getuid?.() === 0 ? [] : ["--user"];
  return {
    command: ["systemd-run", ...scope, "--scope", "--quiet", "--collect", ...options, "--", ...command],
    remove: async () => {},
  };
};

const PERIOD_US = 100_000;
/** Puts itself into the groups first, so that nothing gets away. */
const ENTER = 'while [ "$1" != -- ]; do echo $$ > "$1/cgroup.procs" || exit 1; shift; done; shift; exec "$@"';

const LAST_PROGRAM_MS = 2000;
const LOOK_AGAIN_MS = 20;

/** One that still holds a program can't be removed. */
async function removeGroup(group: string): Promise<void> {
  for (const until = Date.now() + LAST_PROGRAM_MS; ; await pause(LOOK_AGAIN_MS)) {
    try {
      return rmdirSync(group);
    } catch (error) {
      if (Date.now() > until) return console.error(`[control-plane] ${group} stays behind:`, error);
    }
  }
}

/** Groups of our own below the one that this process is in, as in a container of the older kind. */
const makeGroups: Holder = ({ processors, memoryGb }, command, cpuShare) => {
  const own = readFileSync("/proc/self/cgroup", "utf8").split("\n");
  const name = `tarnwick-${randomUUID()}`;
  const make = (controller: string, limits: Record<string, number>) => {
    const line = own
      .map((text) => text.split(":"))
      .find(([, names]) => names?.split(",").includes(controller));
    if (!line) throw new Error(`There is no control group for ${controller}.`);
    const group = path.join("/sys/fs/cgroup", controller, line[2] ?? "", name);
    mkdirSync(group);
    for (const [file, value] of Object.entries(limits)) writeFileSync(path.join(group, file), String(value));
    return group;
  };
  const groups = [
    make("memory", { "memory.limit_in_bytes": memoryGb * GB }),
    make("cpu", {
      "cpu.cfs_period_us": PERIOD_US,
      "cpu.cfs_quota_us": processors * PERIOD_US,
      "cpu.shares": Math.round((1024 * cpuShare) / 100),
    }),
    make("pids", { "pids.max": MOST_PROCESSES }),
  ];
  return {
    command: ["/bin/sh", "-c", ENTER, "sh", ...groups, "--", ...command],
    async remove() {
      for (const group of groups) await removeGroup(group);
    },
  };
};

let known: Holder | null | undefined;

function findHolder(): Holder | null {
  if (process.platform !== "linux") return null;
  for (const hold of [askSystemd, makeGroups]) {
    try {
      const { command, remove } = hold(MACHINES.small, ["true"], CPU_SHARE);
      const [program = "", ...args] = command;
      execFileSync(program, args, { stdio: "ignore", timeout: 5000 });
      void remove();
      return hold;
    } catch {
      // Not on this computer.
    }
  }
  return null;
}

/** Whether sizes of machines mean anything here. */
export function canLimit(): boolean {
  known ??= findHolder();
  return known !== null;
}

/** The command as it is where nothing can be held. */
export const limitCommand = (
  size: MachineSize | undefined,
  command: readonly string[],
  cpuShare = CPU_SHARE,
): LimitedCommand =>
  size && canLimit() && known
    ? known(MACHINES[size], command, cpuShare)
    : { command: [...command], remove: async () => {} };
