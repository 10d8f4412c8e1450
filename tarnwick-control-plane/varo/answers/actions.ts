/*
 * Keeps what VARO offers to do as rows in `varo_actions` and carries it out once the person
 * confirms. A proposal is stored as pending together with everything it needs, as JSON, so that
 * confirming takes no more than its id. Confirming and canceling both go through one conditional
 * update that only a pending row passes, and that settles which call came first. The first
 * confirmation then checks the sources, does the deed, writes the audit entry and stores what came
 * of it, all in one transaction.
 */
import type { Target } from "../../../src/lib/target.ts";
import type { VaroAction } from "../../../src/lib/varo/records.ts";
import type { Account } from "../../accounts/accounts.ts";
import { handOff } from "../../agent-team/tasks/handOff.ts";
import type { Services } from "../../group.ts";
import { audit } from "../../shared/audit.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import { requireChannel } from "../../spaces/channels.ts";
import { tellMessage } from "../../spaces/liveSpaces.ts";
import { postMessage } from "../../spaces/writing.ts";
import { requireAllOpen } from "./answer.ts";
import type { Proposal } from "./proposals.ts";

export const actionMigrations: Migrations = {
  group: "varo-actions",
  steps: [
    `CREATE TABLE varo_actions (
       id TEXT PRIMARY KEY,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       kind TEXT NOT NULL,
       summary TEXT NOT NULL,
       -- What is needed to do it, as JSON
       input TEXT NOT NULL,
       status TEXT NOT NULL,
       created_at TEXT NOT NULL
     );`,
  ],
};

interface Input {
  /** Of the agent or the channel. */
  to: string;
  /**
   * Empty for a message, which has no title.
   */
  title: string;
  text: string;
  /** What the text is made of, where it is VARO's: closed since, it isn't told to others. */
  sources?: readonly Target[];
  /** What has come of it. */
  target?: Target;
}

/** A message takes no more. */
const MOST_TEXT = 8000;

/** `answered`: what is posted when the person left the words to VARO. */
export function proposeAction(
  db: Database,
  account: Account,
  proposal: Proposal,
  answered: Pick<Input, "text" | "sources"> = { text: "" },
): VaroAction {
  const id = newId("action");
  const { kind } = proposal;
  let summary: string;
  let input: Input;
  if (kind === "run_task") {
    const { agent, title, brief: text } = proposal;
    summary = `Hand ${agent.name} the task “${title}”`;
    input = { to: agent.id, title, text };
  } else {
    const { channel } = proposal;
    // The person's own words win and bring no sources. With an empty text, the answer's words and
    // its sources are taken together, so the two can't be mixed.
    const { text, sources }: typeof answered = proposal.text ? { text: proposal.text } : answered;
    // An empty list counts as sources too, so an answer gets this summary even when it has no
    // target to check.
    summary = sources
      ? `Post this answer in #${channel.name}, without its sources`
      : `Post in #${channel.name}: “${text}”`;
    // Words of the person's own are held to 8000 characters when the proposal is read, so the cut
    // shortens answers alone.
    input = { to: channel.id, title: "", text: text.slice(0, MOST_TEXT), ...(sources && { sources }) };
  }
  // The values follow the order of the columns in the table, so a new column has to be added here
  // as well.
  db.run(
    "INSERT INTO varo_actions VALUES (?, ?, ?, ?, ?, 'pending', ?)",
    id,
    account.id,
    kind,
    summary,
    JSON.stringify(input),
    new Date().toISOString(),
  );
  return { id, kind, summary, status: "pending" };
}

/** Does it once, however often it is confirmed. What fails leaves it to be tried again. */
export function confirmAction(services: Services, account: Account, id: string): VaroAction {
  const { db } = services;
  return db.transaction(() => {
    // Claims the row before anything is done, so that a second confirmation finds it no longer
    // pending. A throw further down undoes the claim with the transaction.
    const isFirst = decide(db, account, id, "done");
    // Read after the claim, so the returned status is already "done". An unknown id, or one of
    // another account, changed nothing above and ends here with a 404.
    const { input, ...action } = requireAction(db, account, id);
    const { to, title, text, sources = [], target: done } = JSON.parse(input) as Input;
    // Confirming again returns the target that the first time stored. A canceled action comes back
    // as canceled, without a target, and nothing is done.
    if (!isFirst) return { ...action, ...(done && { target: done }) };
    // A text may have been closed between the proposal and its confirmation. Tasks and the
    // person's own words have no sources, and an empty list passes.
    requireAllOpen(services, account, sources);
    // The person has confirmed the title; the rest may come out of what VARO has read.
    let target: Target;
    if (action.kind === "run_task") {
      const task = handOff(services, account, { agentId: to, title, brief: text, ownWords: title });
      target = { module: "run", kind: "task", id: task.id };
    } else {
      // Looked up anew with the person's account, since just the id was kept with the proposal.
      const channel = requireChannel(db, account, to);
      const message = postMessage(services, account, channel, {
        body: text,
        thread_root_id: null,
        file_ids: [],
      });
      tellMessage(services, account.tenantId, message);
      target = { module: "spaces", kind: "message", id: String(message.id) };
    }
    // For a message the entry leaves out the words and the channel; for a task it quotes up to 300
    // characters of the summary.
    const did = action.kind === "run_task" ? action.summary.slice(0, 300) : "post a message";
    audit(db, account, "let VARO act:", did);
    // The sources are dropped here, as they have been checked and the words are posted. The target
    // is what later confirmations read.
    db.run("UPDATE varo_actions SET input = ? WHERE id = ?", JSON.stringify({ to, title, text, target }), id);
    return { ...action, target };
  });
}

export function cancelAction(db: Database, account: Account, id: string): VaroAction {
  // Whether it changed anything doesn't matter here: an action that is already done stays so and
  // is returned with the status "done".
  decide(db, account, id, "canceled");
  const { input: _input, ...action } = requireAction(db, account, id);
  return action;
}

/**
 * True for the one call that takes the row out of pending. The account is part of the condition,
 * so somebody else's id matches no row.
 */
const decide = (db: Database, account: Account, id: string, status: VaroAction["status"]): boolean =>
  db.run(
    "UPDATE varo_actions SET status = ? WHERE id = ? AND account_id = ? AND status = 'pending'",
    status,
    id,
    account.id,
  ) === 1;

function requireAction(db: Database, account: Account, id: string): VaroAction & { input: string } {
  const action = db.get<VaroAction & { input: string }>(
    "SELECT id, kind, summary, status, input FROM varo_actions WHERE id = ? AND account_id = ?",
    id,
    account.id,
  );
  if (!action) throw failure(404, "This proposal doesn't exist any more.");
  return action;
}
