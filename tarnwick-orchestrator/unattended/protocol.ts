import type { ContinueRequest, SessionSpec } from "../../src/lib/orchestratorApi.ts";
import type { SessionEvent } from "../../src/lib/sessionEvents.ts";

/** Lines of standard input: the first says what to do, later ones are for the agent while it works. */
export type ToAgent =
  | { start: SessionSpec }
  /** A session of an earlier process, which left its files in the same data folder. */
  | { continue: ContinueRequest; session: string }
  | { say: string; id: number };

/** Lines of standard output. */
export type FromAgent =
  | { session: string }
  | { event: SessionEvent }
  /** Whether the agent got what was said; it may have finished just before. */
  | { said: number; isHeard: boolean };
