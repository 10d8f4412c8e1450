/** Links through which people write to an agent from the chat apps that they use anyway. */

import type { ConnectorKind, NewConnector, RunConnector } from "../../../src/lib/agentTeam/records.ts";
import { messageOf } from "../../../src/lib/messageOf.ts";
import type { Account } from "../../accounts/accounts.ts";
import { findAccount } from "../../accounts/accounts.ts";
import type { Services } from "../../group.ts";
import { RETRY_SOON, sendInTurn } from "../../jobs/jobs.ts";
import { notifyRole } from "../../notifications/notifications.ts";
import { can } from "../../rights/roles.ts";
import { isReachable } from "../../settings.ts";
import { changeWhole } from "../../shared/answerOnce.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import { findAgent, keepsAgent, requireActive, requireOwnAgent } from "../agents.ts";
import { handOff } from "../tasks/handOff.ts";
import { findTask } from "../tasks/tasks.ts";
import type { ChatApp, HookRequest, IncomingMessage } from "./chatApp.ts";
import { slack } from "./slack.ts";
import { sms } from "./sms.ts";
import { telegram } from "./telegram.ts";

/**
 * The primary key on connector and message key is what makes a repeated message count once: assign
 * inserts there first and goes on only if the row is new. Remembered messages are declared to go
 * with their connector, and connectors with their tenant, agent or account.
 */
export const connectorMigrations: Migrations = {
  group: "run-connectors",
  steps: [
    `CREATE TABLE run_connectors (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       agent_id TEXT NOT NULL REFERENCES run_agents (id) ON DELETE CASCADE,
       -- Who connected it and pays for the work
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       kind TEXT NOT NULL,
       label TEXT NOT NULL,
       credentials TEXT NOT NULL,
       allowed_senders TEXT NOT NULL,
       enabled INTEGER NOT NULL DEFAULT 1,
       last_error TEXT,
       created_at TEXT NOT NULL
     );
     CREATE INDEX run_connectors_by_agent ON run_connectors (agent_id);
     CREATE TABLE run_connector_messages (
       connector_id TEXT NOT NULL REFERENCES run_connectors (id) ON DELETE CASCADE,
       key TEXT NOT NULL,
       created_at TEXT NOT NULL,
       PRIMARY KEY (connector_id, key)
     );`,
  ],
};

/** A table, so that tests can put their own servers in the place of the real ones. */
export const CHAT_APPS: Record<ConnectorKind, ChatApp> = { slack: slack(), telegram: telegram(), sms: sms() };

/**
 * A row as it is stored. It never leaves as it is: describe picks what users may see.
 */
interface Connector {
  id: string;
  tenant_id: string;
  agent_id: string;
  /**
   * The work is handed off in the name of this account. switchConnector can pass it to somebody
   * else.
   */
  account_id: string;
  kind: ConnectorKind;
  label: string;
  /**
   * JSON sealed by the vault; it has to be opened before it is parsed.
   */
  credentials: string;
  /**
   * A JSON list of senders in the words of the service. An empty list lets everybody write.
   */
  allowed_senders: string;
  enabled: number;
  /**
   * Null once an answer has gone out or somebody has switched the connector on or off.
   */
  last_error: string | null;
}

/**
 * Doesn't look at the tenant. Callers that act for a user go through requireOwnConnector instead.
 */
const findConnector = (db: Database, id: string) =>
  db.get<Connector>("SELECT * FROM run_connectors WHERE id = ?", id);

/**
 * Leaves out the credentials, the senders and the account, and drops last_error when there is
 * none.
 */
const describe = ({ id, kind, label, enabled, last_error }: Connector): RunConnector => ({
  id,
  kind,
  label,
  enabled: enabled === 1,
  ...(last_error !== null && { last_error }),
});

/**
 * Checks no rights, so the caller has to make sure that the account may see the agent. The rowid
 * settles the order of connectors made in the same millisecond.
 */
export const listConnectors = (db: Database, agentId: string) =>
  db
    .all<Connector>("SELECT * FROM run_connectors WHERE agent_id = ? ORDER BY created_at, rowid", agentId)
    .map(describe);

/**
 * Address and secret follow from the id and aren't stored, so receiveMessage can work them out
 * again for every request. Changing the text that is signed would invalidate the secrets that apps
 * already hold.
 */
const hookOf = ({ settings, vault }: Services, id: string) => ({
  url: `${settings.publicUrl}/hooks/chat/${id}`,
  secret: vault.sign(`run-connector ${id}`),
});

/**
 * Checks first, then lets the app try the credentials, and stores the connector only when that
 * worked. The wait for the app lies outside the transaction, so the rights are checked again
 * before the insert.
 */
export async function addConnector(
  services: Services,
  account: Account,
  agentId: string,
  { kind, credentials: entered, allowed_senders }: NewConnector,
) {
  const { db, settings, vault } = services;
  const agent = requireOwnAgent(db, account, agentId);
  requireActive(agent);
  const app = CHAT_APPS[kind];
  if (!isReachable(settings)) {
    throw failure(409, `${app.name} can't reach this control plane: it has no public address.`);
  }
  if (app.needsSenders && allowed_senders.length === 0) {
    throw failure(422, `Say who may write to ${agent.name}. Otherwise anybody could, at your cost.`);
  }
  // Keeps only the fields that the app names. A missing one becomes empty and is refused on the
  // next line, just like one with nothing but spaces.
  const credentials = Object.fromEntries(app.fields.map((name) => [name, entered[name]?.trim() ?? ""]));
  if (Object.values(credentials).includes("")) throw failure(422, "Fill in all the fields.");
  // Made before the row exists, because the app has to be told an address that contains it.
  const id = newId("link");
  const hook = hookOf(services, id);
  const { label, setup } = await app.connect(credentials, hook);
  try {
    changeWhole(db, () => {
      // The agent may have been archived or taken over meanwhile.
      requireActive(requireOwnAgent(db, account, agentId));
      db.run(
        `INSERT INTO run_connectors (id, tenant_id, agent_id, account_id, kind, label, credentials, allowed_senders, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        id,
        account.tenantId,
        agentId,
        account.id,
        kind,
        label,
        vault.seal(JSON.stringify(credentials)),
        JSON.stringify(allowed_senders),
        new Date().toISOString(),
      );
    });
  } catch (error) {
    // The app may already send its messages here, so that is undone. An error in doing so is
    // swallowed, since the caller has to see the first one. Apps without disconnect skip the whole
    // chain.
    await app.disconnect?.(credentials).catch(() => {});
    throw error;
  }
  return { ...describe(findConnector(db, id) as Connector), setup, webhook_url: hook.url };
}

/** Whoever connected an app decides about it, and so do managers. */
function requireOwnConnector(db: Database, account: Account, id: string): Connector {
  const connector = findConnector(db, id);
  // A missing connector gives undefined here, so it gets the same answer as one of another tenant,
  // and nobody learns which ids exist.
  if (connector?.tenant_id !== account.tenantId) throw failure(410, "This connection no longer exists.");
  if (connector.account_id !== account.id && !can(db, account, "manager")) {
    throw failure(403, "Only managers and whoever connected this can change it.");
  }
  return connector;
}

/** Whose agent does the work, as long as they may connect it. */
function keeperOf(db: Database, { account_id, agent_id }: Connector): Account | undefined {
  // Undefined when the account is gone or may no longer keep the agent. Asked for each message, so
  // a lost right counts from the next one on.
  const account = findAccount(db, account_id);
  return account && keepsAgent(db, account, agent_id) ? account : undefined;
}

/** A connector whose owner can't answer for it any more becomes that of whoever switches it on. */
export function switchConnector(db: Database, account: Account, id: string, enabled: boolean) {
  const connector = requireOwnConnector(db, account, id);
  // Switching off needs no right to the agent, so somebody who lost it can still stop their own
  // connector.
  if (enabled) requireOwnAgent(db, account, connector.agent_id);
  db.run(
    "UPDATE run_connectors SET enabled = ?, account_id = ?, last_error = NULL WHERE id = ?",
    Number(enabled),
    enabled && !keeperOf(db, connector) ? account.id : connector.account_id,
    id,
  );
  return describe(requireOwnConnector(db, account, id));
}

export async function removeConnector({ db, vault }: Services, account: Account, id: string): Promise<void> {
  // Read before the row is deleted, as the app can be told to stop only with these credentials.
  const { kind, credentials } = requireOwnConnector(db, account, id);
  db.run("DELETE FROM run_connectors WHERE id = ?", id);
  const app = CHAT_APPS[kind];
  // The service may be gone; here it is disconnected all the same.
  await app.disconnect?.(JSON.parse(vault.open(credentials))).catch(() => {});
}

/**
 * Also stored with each task as its next job, and assign counts open tasks by it.
 */
const REPLY = "run-connector-reply";
/** Services repeat what wasn't answered for some hours. */
const REMEMBERED_MS = 3 * 24 * 3600_000;
/** Somebody who writes without pause would spend without limit. */
const MOST_OPEN = 50;

/**
 * Null clears the error. If the connector has been removed meanwhile, nothing is changed.
 */
const noteError = (db: Database, id: string, error: string | null) =>
  db.run("UPDATE run_connectors SET last_error = ? WHERE id = ?", error, id);

/** Answers what the service wants to hear at once; the agent's answer comes later. */
export function receiveMessage(
  services: Services,
  id: string,
  request: Omit<HookRequest, "url">,
): object | null {
  const { db, vault } = services;
  const connector = findConnector(db, id);
  if (!connector) throw failure(404, "There is nothing at this address.");
  const { url, secret } = hookOf(services, id);
  const credentials = JSON.parse(vault.open(connector.credentials));
  // Throws unless the service itself sent the request, so this has to come before anything is
  // stored or answered. The address comes from the settings and not from the request, because
  // Twilio's signature covers the public one.
  const message = CHAT_APPS[connector.kind].read({ ...request, url }, credentials, secret);
  if (!message) return null;
  // Answered even while the connector is switched off, such as the challenge with which Slack
  // checks the address.
  if ("reply" in message) return message.reply;
  const allowed: string[] = JSON.parse(connector.allowed_senders);
  const isAllowed = allowed.length === 0 || allowed.includes(message.sender);
  // Whatever fails here is dropped without a word, and the service still gets its 200.
  if (connector.enabled && isAllowed && message.text) {
    const keeper = keeperOf(db, connector);
    try {
      // The remembered key and the task are written together: if handing off fails, the key goes
      // too. The error is noted outside the transaction, so that it survives the rollback.
      if (keeper) db.transaction(() => assign(services, keeper, connector, message));
      else switchOff(db, connector);
    } catch (error) {
      noteError(db, id, messageOf(error));
    }
  }
  return null;
}

/** People write and nobody answers: somebody who can change that has to know. */
const switchOff = (db: Database, { id, tenant_id, agent_id, kind, label }: Connector): void =>
  db.transaction(() => {
    const reason = "Whoever connected this has left or may not change the team member any more.";
    // From now on receiveMessage drops messages before it gets here, so managers are told once and
    // not for every message.
    db.run("UPDATE run_connectors SET enabled = 0, last_error = ? WHERE id = ?", reason, id);
    notifyRole(db, tenant_id, "manager", {
      title: `${findAgent(db, agent_id)?.name} doesn't answer over ${CHAT_APPS[kind].name} any more`,
      body: `${label}: ${reason} Resume it to pay for its work yourself, or remove it.`,
      target: { module: "run", kind: "member", id: agent_id },
    });
  });

function assign(
  services: Services,
  account: Account,
  connector: Connector,
  { key, text, replyTo }: IncomingMessage,
): void {
  const { db } = services;
  const now = Date.now();
  // Clears the old keys of all connectors with each new message, so no separate job is needed.
  db.run(
    "DELETE FROM run_connector_messages WHERE created_at < ?",
    new Date(now - REMEMBERED_MS).toISOString(),
  );
  const isNew = db.run(
    "INSERT INTO run_connector_messages VALUES (?, ?, ?) ON CONFLICT DO NOTHING",
    connector.id,
    key,
    new Date(now).toISOString(),
  );
  // A repeat ends here without an error, and the service hears that all is well.
  if (!isNew) return;
  // Counts across all connectors of the agent. With 50 open tasks the next message is refused,
  // until one of them has ended.
  const open = db.get<{ n: number }>(
    "SELECT count(*) AS n FROM run_tasks WHERE agent_id = ? AND next_job = ? AND ended_at IS NULL",
    connector.agent_id,
    REPLY,
  );
  if ((open?.n ?? 0) >= MOST_OPEN) throw failure(429, "Too many messages came at once; some had no answer.");
  const { name } = CHAT_APPS[connector.kind];
  // The message goes into the data and not into the brief, which keeps the words of outsiders
  // apart from the instructions. The task's id isn't given here, though the reply job reads it
  // from its input.
  handOff(services, account, {
    agentId: connector.agent_id,
    title: text.split("\n")[0] ?? text,
    brief: `Answer the message in the data.

(Somebody wrote it to you over ${name} and gets your answer there: do what the message asks for, keep it short, and use no headings.)`,
    forOutsiders: true,
    data: [{ title: `Message over ${name}`, text }],
    next: { job: REPLY, input: { connector_id: connector.id, reply_to: replyTo } },
  });
}

export function defineReplies(services: Services): void {
  const { db, jobs, vault } = services;
  interface Reply {
    connector_id: string;
    reply_to: string;
    task_id: string;
  }
  jobs.define<Reply, number>(
    REPLY,
    async ({ input: { connector_id, reply_to, task_id }, state, save }) => {
      // Looked up anew, since both may have been deleted while the agent worked; then there is
      // nobody to answer and the job just ends. Whether the connector is enabled isn't asked, so
      // messages already accepted still get their answer.
      const [connector, task] = [findConnector(db, connector_id), findTask(db, task_id)];
      if (!connector || !task) return;
      // The sender reads only this general sentence; the real error goes to last_error for the
      // team.
      const text = task.status === "done" ? task.result : "I couldn't answer this. Please try again later.";
      const app = CHAT_APPS[connector.kind];
      const credentials = JSON.parse(vault.open(connector.credentials));
      await sendInTurn(app.split(text ?? ""), { state, save }, (part) =>
        app.send(credentials, reply_to, part),
      );
      // Reached only when every part was sent, so a finished task clears an earlier error.
      noteError(db, connector_id, task.status === "done" ? null : task.error);
    },
    {
      retryAfter: RETRY_SOON,
      onFailure: ({ connector_id }, reason) => noteError(db, connector_id, reason),
    },
  );
}
