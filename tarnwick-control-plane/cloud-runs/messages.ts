/** What users say to a run, until its agent has heard it. */
import type { CloudRunStep } from "../../src/lib/cloudRuns/records.ts";
import { findAccount } from "../accounts/accounts.ts";
import type { Database } from "../shared/database.ts";
import { findRun, hasOpenRepositories, type Progress, type Run } from "./records.ts";

interface Message {
  id: number;
  text: string;
}

/** An agent at work. */
export interface Listener {
  /** Answers whether the agent has heard it; null while it can't. */
  say: ((text: string) => Promise<boolean>) | null;
  /** Settled when all that was said before is delivered. */
  delivered: Promise<void>;
}

export interface Messages {
  /** `accountId`: who says it; null: the control plane itself. */
  add(runId: string, text: string, accountId: string | null): void;
  /** The oldest that nobody has heard yet; of those who have left or may not open the run's repositories now, none. */
  next(runId: string): Message | undefined;
  /** An agent that is interrupted is told again all that it was at. */
  heard(run: Run, message: Message): void;
  /** One after the other, so that the agent hears them in order and once. */
  deliver(runId: string, listener: Listener): Promise<void>;
  forget(runId: string): void;
}

export function createMessages(
  db: Database,
  tellStep: (runId: string, step: CloudRunStep) => void,
): Messages {
  const messages: Messages = {
    add: (runId, text, accountId) =>
      void db.run(
        "INSERT INTO agent_run_messages (run_id, text, account_id) VALUES (?, ?, ?)",
        runId,
        text,
        accountId,
      ),
    next: (id) =>
      db
        .all<Message & { accountId: string | null }>(
          "SELECT id, text, account_id AS accountId FROM agent_run_messages WHERE run_id = ? ORDER BY id",
          id,
        )
        .find(
          ({ accountId }) =>
            !accountId || (findAccount(db, accountId) && hasOpenRepositories(db, { id, accountId })),
        ),
    heard(run, { id, text }) {
      const { isAtTask, task: before = run.request.prompt } = run.progress;
      const task = isAtTask ? `${before}\n\n${text}` : text;
      const progress: Progress = { ...run.progress, task, isAtTask: true };
      db.run("UPDATE agent_runs SET progress = ? WHERE id = ?", JSON.stringify(progress), run.id);
      db.run("DELETE FROM agent_run_messages WHERE id = ?", id);
      tellStep(run.id, { step: "follow_up", content: text });
    },
    deliver(runId, listener) {
      listener.delivered = listener.delivered.then(async () => {
        for (let message = messages.next(runId); message; message = messages.next(runId)) {
          if (!(await listener.say?.(message.text))) return;
          const said = message;
          db.transaction(() => {
            const run = findRun(db, runId);
            if (run) messages.heard(run, said);
          });
        }
      });
      return listener.delivered;
    },
    forget: (runId) => void db.run("DELETE FROM agent_run_messages WHERE run_id = ?", runId),
  };
  return messages;
}
