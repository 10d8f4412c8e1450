/** The record of a run as its work sees it. */
import type { CloudRunStep } from "../../src/lib/cloudRuns/records.ts";
import { secretHider } from "../../tarnwick-orchestrator/secretForms.ts";
import type { Job } from "../jobs/jobs.ts";
import type { Database } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import type { RunSecret } from "../workplace/secrets.ts";
import type { Tell } from "../workplace/workspace.ts";
import { keepCanvases } from "./canvases.ts";
import type { Listener, Messages } from "./messages.ts";
import { findRun, type Progress, type Run } from "./records.ts";

/** How the work tells what became of it, and hears what its user wants. */
export interface RunDesk {
  run(): Run;
  /** All credentials that the run was ever given: they may still stand in its files. */
  secrets: readonly RunSecret[];
  /** The text without the secrets. */
  hide(text: string): string;
  tell: Tell;
  /** Changes the record, unless the run was stopped. */
  keep(changes: Partial<Pick<Run, "state" | "branch" | "prUrl" | "changes" | "artifacts">>): void;
  progress(changes: Progress): void;
  /** The agent's last words on its task, whose canvases are kept. */
  answered(text: string): void;
  /** The next follow-up; it is shown as a step with that. */
  nextMessage(): string | null;
  /** While an agent listens. */
  listen(say: Listener["say"]): Promise<void>;
  /** While the files can be looked at. */
  show(readFiles: (() => Promise<Run["changes"]>) | null): void;
  /** A desk for the last work after a stop. It ends once somebody has set the run going again. */
  outlive(): RunDesk;
}

/** What others can ask of a run while it is at work. */
export interface AtWork extends Listener {
  readFiles: (() => Promise<Run["changes"]>) | null;
  /** The value without the run's credentials. */
  hidden<T>(value: T): T;
  ended: Promise<unknown>;
}

interface DeskOptions {
  db: Database;
  messages: Messages;
  tellStep(runId: string, step: CloudRunStep): void;
  job: Job<string, null>;
  place: AtWork;
  secrets: readonly RunSecret[];
}

export function createDesk(options: DeskOptions, isOver = false): RunDesk {
  const { db, messages, tellStep, job, place, secrets } = options;
  const id = job.input;
  const hide = secretHider(secrets);
  const run = () => {
    const found = findRun(db, id);
    if (!found) throw failure(404, "This run was deleted.");
    return found;
  };
  /** Throws when the run was stopped, before anything is written. */
  const write = (change: () => void) =>
    db.transaction(() => {
      if (!isOver) job.save(null);
      else if (run().jobId !== job.id) throw failure(409, "This run goes on already.");
      change();
    });
  const hidden = <T>(value: T): T =>
    JSON.parse(JSON.stringify(value), (_, part) => (typeof part === "string" ? hide(part) : part));
  place.hidden = hidden;
  return {
    run,
    secrets,
    hide,
    tell: (step, payload = {}, content) =>
      write(() =>
        tellStep(id, { step, payload: payload as Record<string, unknown>, ...(content && { content }) }),
      ),
    keep: (changes) =>
      write(() => {
        const { state, branch, prUrl, changes: files, artifacts } = { ...run(), ...changes };
        db.run(
          "UPDATE agent_runs SET state = ?, branch = ?, pr_url = ?, changes = ?, artifacts = ? WHERE id = ?",
          state,
          branch,
          prUrl,
          files && JSON.stringify(hidden(files)),
          JSON.stringify(artifacts),
          id,
        );
      }),
    // Nothing is hidden in this: nobody is shown it, and the work needs the true names of branches and files.
    progress: (changes) =>
      write(() => {
        const progress = JSON.stringify({ ...run().progress, ...changes });
        db.run("UPDATE agent_runs SET progress = ? WHERE id = ?", progress, id);
      }),
    answered: (text) =>
      write(() => {
        db.run(
          "UPDATE agent_runs SET progress = json_set(progress, '$.isAtTask', json('false')) WHERE id = ?",
          id,
        );
        for (const title of keepCanvases(db, id, text))
          tellStep(id, { step: "canvas_created", payload: { title } });
      }),
    nextMessage() {
      const message = messages.next(id);
      if (message) write(() => messages.heard(run(), message));
      return message?.text ?? null;
    },
    async listen(say) {
      place.say = say;
      await (say ? messages.deliver(id, place) : place.delivered);
    },
    show(readFiles) {
      place.readFiles = readFiles && (async () => hidden(await readFiles()));
    },
    outlive: () => createDesk(options, true),
  };
}
