/** What hooks have done since the window was opened, the latest first. */
import { createState } from "../../lib/createState.ts";

export interface HookRun {
  /** Milliseconds since the epoch. */
  at: number;
  event: string;
  /** The command or the instruction. */
  what: string;
  /** "exit 0", "timed out", "allow". */
  outcome: string;
  failed: boolean;
  output: string;
}

const MAX_RUNS = 50;
const MAX_OUTPUT = 2000;

const log = createState<{ runs: readonly HookRun[] }>({ runs: [] });

export const listHookRuns = () => log.get().runs;
export const onHookRun = log.subscribe;

export function noteHookRun(run: Omit<HookRun, "at">): void {
  const noted = { ...run, at: Date.now(), output: run.output.trim().slice(-MAX_OUTPUT) };
  log.set(({ runs }) => ({ runs: [noted, ...runs].slice(0, MAX_RUNS) }));
}
