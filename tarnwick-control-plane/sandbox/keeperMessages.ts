/** Names of the doors and the sockets that they lead to. */
export const DOORS_VARIABLE = "TARNWICK_SANDBOX_DOORS";
/** Carried by every program of one sandbox. */
export const MARK_VARIABLE = "TARNWICK_SANDBOX";

export type ToKeeper =
  | { id: number; program: string; args: readonly string[]; cwd: string; environment: Record<string, string> }
  /** Null: there is no more. */
  | { id: number; input: string | null }
  | { id: number; end: true };

export type FromKeeper =
  | { ports: Record<string, number> }
  | { id: number; stream: "stdout" | "stderr"; text: string }
  | { id: number; code: number; reason?: string };
