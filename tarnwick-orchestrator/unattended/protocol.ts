import type { ContinueRequest, SessionSpec } from "../../src/lib/orchestratorApi.ts";
import type { SessionEvent } from "../../src/lib/sessionEvents.ts";

/** The first line of standard input. */
export type Task = (
  | { start: SessionSpec }
  /** A session of an earlier process, which left its files in the same data folder. */
  | { continue: ContinueRequest; session: string }
) & {
  /** How the secrets of its commands are written: neither the model nor the agent's own files get these. */
  hidden?: readonly string[];
};

/** Further ones, for the agent while it works. */
export interface Said {
  say: string;
  id: number;
}

/** Lines of standard output. */
export type FromAgent =
  | { session: string }
  | { event: SessionEvent }
  /** Whether the agent got what was said; it may have finished just before. */
  | { said: number; isHeard: boolean };
