/** What the user runs in a shell, in front or behind: all that a hangup of its terminal would end. */
import { execFile } from "node:child_process";
import { lstatSync, readdirSync, readlinkSync } from "node:fs";
import { constants } from "node:os";
import path from "node:path";
import { promisify } from "node:util";
import { withFixedPlaces } from "../../system/childEnv.ts";

interface Process {
  id: number;
  parent: number;
  group: number;
  groupInFront: number;
  terminal: string;
  outlivesHangup: boolean;
  /** A shell at work with the user may write to its terminal whatever runs in front. Its copies may not. */
  hasPrompt: boolean;
  command: string;
}

const FIELDS = ["pid", "ppid", "pgid", "tpgid", "tty", "sigignore", "args"];
const MOST_OUTPUT = 64 * 2 ** 20;

/**
 * `shell` was started as `program`; `hasEntered`: the user has given it a line. Null where the system doesn't tell.
 */
export async function readJobs(
  shell: number,
  program: string,
  hasEntered: boolean,
): Promise<string[] | null> {
  const all = await listProcesses();
  if (!all) return null;
  const top = all.find(({ id }) => id === shell);
  if (!top) return [];
  // Before the first line it reads its own files.
  const atWork = hasEntered ? await findAtWork(top, all) : undefined;
  const jobs = jobsOf(top, all, atWork);
  if (hasGivenWay(top, program)) return top.outlivesHangup ? jobs : [top.command, ...jobs];
  return jobs.length === 0 && atWork && editsLines(atWork) ? [atWork.command] : jobs;
}

/** The groups of all that a hangup should end. */
export async function groupsOf(shell: number): Promise<number[]> {
  const all = (await listProcesses()) ?? [];
  const terminal = all.find(({ id }) => id === shell)?.terminal;
  const ended = all.filter((one) => one.terminal === terminal && !one.outlivesHangup);
  return [...new Set(ended.map(({ group }) => group))];
}

async function listProcesses(): Promise<Process[] | undefined> {
  const fields = FIELDS.flatMap((field) => ["-o", `${field}=`]);
  const listed = await ask("ps", "-A", "-ww", ...fields);
  return listed?.split("\n").flatMap((line) => parseProcess(line) ?? []);
}

async function ask(program: string, ...args: string[]): Promise<string | null> {
  const options = { env: withFixedPlaces(process.env), maxBuffer: MOST_OUTPUT };
  const answer = await promisify(execFile)(program, args, options).catch(() => null);
  return answer?.stdout ?? null;
}

/**
 * The shell in front while it runs something itself, be it a loop or `$(…)`: at its prompt it reads each key and shows
 * it, and gives the terminal back its own way of doing so before it runs a line.
 */
async function findAtWork({ terminal, groupInFront }: Process, all: readonly Process[]) {
  const shell = all.find(({ id, hasPrompt }) => id === groupInFront && hasPrompt);
  if (!shell) return undefined;
  const device = process.platform === "linux" ? "-F" : "-f";
  const settings = await ask("stty", device, `/dev/${terminal}`, "-a");
  return settings && /\sicanon\b|\secho\b/.test(settings) ? shell : undefined;
}

/** Others may leave that to the terminal, and look the same at their prompt as at work. */
const editsLines = ({ command }: Process) =>
  /^-?(bash|zsh|fish)$/.test(path.basename(command.split(" ")[0] ?? ""));

/** After `exec npm start` no shell is left. One that has only just started has no prompt either, but its name. */
function hasGivenWay({ hasPrompt, command }: Process, program: string): boolean {
  const isNamed = command.split(" ").some((word) => path.basename(word) === path.basename(program));
  return !hasPrompt && !isNamed;
}

function parseProcess(line: string): Process | null {
  const found = /^((?:\s*-?\d+){4})\s+(\S+)\s+(\S+)\s+(.*)$/.exec(line);
  if (!found) return null;
  const [, numbers = "", terminal = "", ignored = "", command = ""] = found;
  const [id = 0, parent = 0, group = 0, groupInFront = 0] = numbers.trim().split(/\s+/).map(Number);
  // A bit for each signal.
  const ignores = (signal: number) => Boolean(Number.parseInt(ignored.slice(-8), 16) & (1 << (signal - 1)));
  const outlivesHangup = ignores(constants.signals.SIGHUP);
  const hasPrompt = ignores(constants.signals.SIGTTOU);
  return { id, parent, group, groupInFront, terminal, outlivesHangup, hasPrompt, command };
}

/** A shell gives each job a process group of its own, and keeps in its own what it waits for itself. */
function jobsOf(shell: Process, all: readonly Process[], atWork: Process | undefined): string[] {
  const jobs = new Map<number, Process>();
  for (const child of all) {
    const { parent, terminal, group, groupInFront, outlivesHangup } = child;
    const isOwn = group === shell.group;
    if (parent !== shell.id || terminal !== shell.terminal || (isOwn && shell !== atWork)) continue;
    // Programs that its prompt keeps there were started before.
    if (outlivesHangup || (jobs.has(group) && !isOwn)) continue;
    if (group !== groupInFront && tells(child, shell)) continue;
    jobs.set(group, child);
  }
  return [...jobs.values()].flatMap((job) => {
    const inner = jobsOf(job, all, atWork);
    return inner.length > 0 ? inner : commandOf(job, shell, all);
  });
}

const READS = 0o400;
const WRITES = 0o200;

/** Whether the shell itself reads what it writes: many prompts keep a program that knows the folder's state. */
function tells(child: Process, shell: Process): boolean {
  const pipes = pipesOf(shell.id);
  return [...pipesOf(child.id)].some(([pipe, ends]) => ends === WRITES && pipes.get(pipe) === READS);
}

/** Which ends of its pipes a process holds. Only Linux tells. */
function pipesOf(id: number): Map<string, number> {
  const pipes = new Map<string, number>();
  try {
    for (const name of readdirSync(`/proc/${id}/fd`)) {
      const file = `/proc/${id}/fd/${name}`;
      const pipe = readlinkSync(file);
      if (pipe.startsWith("pipe:")) pipes.set(pipe, (pipes.get(pipe) ?? 0) | (lstatSync(file).mode & 0o600));
    }
  } catch {
    // The process has ended, or belongs to another user.
  }
  return pipes;
}

/** `cd web && npm start &` runs in a copy of the shell, which says nothing of what it has come to. */
function commandOf(job: Process, shell: Process, all: readonly Process[]): string {
  const isStep = (each: Process) => each.parent === job.id && each.group === job.group && !tells(each, job);
  const step = job.command === shell.command && !job.hasPrompt && all.find(isStep);
  return step ? commandOf(step, shell, all) : job.command;
}
