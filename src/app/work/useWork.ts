import { useCallback, useState } from "react";
import { messageOf } from "../../lib/messageOf.ts";
import type { GitActionResult } from "../../services/git/run.ts";
import { useAction } from "../useAction.ts";
import { failureNote, type Note } from "./failureNote.ts";

/** One piece of work at a time, and what it came to. */
export interface Work {
  busy: boolean;
  note: Note | null;
  setNote(note: Note | null): void;
  /** Answers whether it worked. */
  run(
    action: () => Promise<GitActionResult>,
    /** What to say when it has worked. Default: nothing. */
    done?: string | ((output: string) => string),
    working?: string,
  ): Promise<boolean>;
}

export function useWork(): Work {
  const { busy, run: attempt } = useAction();
  const [note, setNote] = useState<Note | null>(null);
  const run = useCallback<Work["run"]>(
    (action, done, working) =>
      attempt(async () => {
        setNote(working ? { kind: "info", text: working } : null);
        const { ok, output } = await action().catch((error: unknown) => ({
          ok: false,
          output: messageOf(error),
        }));
        const text = typeof done === "function" ? done(output) : done;
        setNote(ok ? (text ? { kind: "info", text } : null) : failureNote(output));
        if (!ok) throw new Error(output);
      }),
    [attempt],
  );
  return { busy, note, setNote, run };
}
