/** What the control plane and the keeper tell each other: records, each on a line. */
import type { Socket } from "node:net";

/** Names of the doors and the sockets that they lead to. */
export const DOORS_VARIABLE = "TARNWICK_SANDBOX_DOORS";
/** Carried by every program of one sandbox. */
export const MARK_VARIABLE = "TARNWICK_SANDBOX";
/** Where the keeper finds its connection with the control plane. */
export const CHANNEL_FD = 3;

export type ToKeeper =
  | { id: number; program: string; args: readonly string[]; cwd: string; environment: Record<string, string> }
  /** Null: there is no more. */
  | { id: number; input: string | null }
  | { id: number; end: true };

export type FromKeeper =
  | { ports: Record<string, number> }
  | { id: number; stream: "stdout" | "stderr"; text: string }
  | { id: number; code: number; reason?: string };

export function sendRecord(channel: Socket, record: ToKeeper | FromKeeper, sent?: () => void): void {
  if (channel.writable) channel.write(`${JSON.stringify(record)}\n`, sent);
}

const LONGEST_LINE = 32 * 1024 * 1024;

/** Hands over whole lines of what arrives in pieces. Throws where one has no end. */
export function lineReader(take: (line: string) => void): (text: string) => void {
  let begun = "";
  return (text) => {
    const [first = "", ...lines] = text.split("\n");
    begun += first;
    if (begun.length > LONGEST_LINE) throw new Error("A line is too long.");
    for (const line of lines) {
      const whole = begun;
      begun = line;
      take(whole);
    }
  };
}
