import { z } from "zod";
import type {
  RemoteAgentSnapshot,
  RemoteCommand,
  RemoteDevice,
  RemotePairing,
  RemoteWork,
} from "../../src/lib/phone/records.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { newHumanCode, newId } from "../shared/ids.ts";

/**
 * Watching and steering the agents of a computer from a phone. The computer sends what its agents do every few
 * seconds and takes its orders home in the reply. A phone is a browser session; the computer's user has to let it in.
 */
export const remoteMigrations: Migrations = {
  group: "remote",
  steps: [
    `CREATE TABLE remote_devices (
       id TEXT PRIMARY KEY,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       device_key TEXT NOT NULL,
       name TEXT NOT NULL,
       platform TEXT NOT NULL,
       app_version TEXT NOT NULL,
       UNIQUE (account_id, device_key)
     );
     CREATE TABLE remote_pairings (
       id TEXT PRIMARY KEY,
       device_id TEXT NOT NULL REFERENCES remote_devices (id) ON DELETE CASCADE,
       session_id TEXT NOT NULL,
       client_name TEXT NOT NULL,
       code TEXT NOT NULL,
       state TEXT NOT NULL,
       created_at INTEGER NOT NULL,
       UNIQUE (device_id, session_id)
     );
     CREATE TABLE remote_commands (
       id TEXT PRIMARY KEY,
       device_id TEXT NOT NULL REFERENCES remote_devices (id) ON DELETE CASCADE,
       agent_id TEXT NOT NULL,
       kind TEXT NOT NULL,
       text TEXT NOT NULL,
       state TEXT NOT NULL,
       error TEXT NOT NULL DEFAULT '',
       created_at INTEGER NOT NULL
     );
     CREATE INDEX remote_commands_by_device ON remote_commands (device_id, state);`,
    "ALTER TABLE remote_devices ADD COLUMN sign_in_id TEXT NOT NULL DEFAULT ''",
    // The phone's; null: sent before this was kept
    "ALTER TABLE remote_commands ADD COLUMN session_id TEXT",
    "ALTER TABLE remote_commands ADD COLUMN question_id TEXT",
  ],
};

export const agentSnapshot = z.object({
  id: z.string().max(80),
  title: z.string().max(200),
  status: z.string().max(40),
  workspace: z.string().max(200),
  updated_at: z.string().max(40),
  lines: z.array(z.object({ kind: z.string().max(20), text: z.string().max(2000) })).max(60),
  question_id: z.string().max(200).optional(),
}) satisfies z.ZodType<RemoteAgentSnapshot>;

export const newDevice = z.object({
  device_key: z.string().regex(/^[0-9a-f]{48}$/),
  name: z.string().max(120),
  platform: z.string().max(20),
  app_version: z.string().max(40),
}) satisfies z.ZodType<RemoteDevice>;

const PAIRING_MS = 10 * 60_000;
/** What the phone said longer ago may no longer be wanted when the computer comes back. */
const COMMAND_MS = 10 * 60_000;
/** For that long the phone can read what became of none. */
const FAILED_MS = 24 * 60 * 60_000;
const ONLINE_MS = 15_000;
/** A computer that was switched off could not take back what its agents did. */
const SNAPSHOT_MS = 10 * 60_000;

/** 404 makes the computer register again. */
const unknownComputer = () => failure(404, "This computer isn't known.");

export function createRemoteControl(db: Database) {
  /** Sent anew every few seconds and gone with the process: not worth the disk. */
  const snapshots = new Map<string, { at: number; agents: RemoteAgentSnapshot[] }>();

  const requireDevice = (accountId: string, id: string) => {
    if (!db.get("SELECT 1 FROM remote_devices WHERE id = ? AND account_id = ?", id, accountId))
      throw unknownComputer();
  };

  /** A refused phone could sign in as a computer too, and speak for the one that refused it. */
  const requireOwnDevice = (signInId: string, id: string) => {
    if (!db.get("SELECT 1 FROM remote_devices WHERE id = ? AND sign_in_id = ?", id, signInId))
      throw unknownComputer();
  };

  const requirePairing = (accountId: string, deviceId: string, sessionId: string) => {
    requireDevice(accountId, deviceId);
    const paired = db.get(
      "SELECT 1 FROM remote_pairings WHERE device_id = ? AND session_id = ? AND state = 'approved'",
      deviceId,
      sessionId,
    );
    if (!paired) throw failure(403, "Pair this phone with the computer first.");
  };

  /** Whoever sent it is told: without a word, they would take it for done. */
  const giveUpOldCommands = () => {
    const now = Date.now();
    db.run(
      `UPDATE remote_commands SET state = 'failed', error = CASE
         WHEN state = 'delivered' THEN 'The computer didn''t say whether it has done this'
         ELSE 'The computer couldn''t be reached for ten minutes, so it wasn''t told this'
         END || CASE kind WHEN 'stop' THEN ': stop.' ELSE ': “' || text || '”' END
       WHERE state IN ('queued', 'delivered') AND created_at < ?`,
      now - COMMAND_MS,
    );
    db.run(
      "DELETE FROM remote_commands WHERE created_at < CASE state WHEN 'failed' THEN ? ELSE ? END",
      now - FAILED_MS,
      now - COMMAND_MS,
    );
  };

  return {
    /** The device's key, which nobody else has, lets a computer that signed in anew go on as the same one. */
    registerDevice(accountId: string, signInId: string, device: RemoteDevice): string {
      const row = db.get<{ id: string }>(
        `INSERT INTO remote_devices VALUES (?, ?, ?, ?, ?, ?, ?)
         ON CONFLICT (account_id, device_key) DO UPDATE SET
           name = excluded.name, platform = excluded.platform, app_version = excluded.app_version,
           sign_in_id = excluded.sign_in_id
         RETURNING id`,
        newId("dev"),
        accountId,
        device.device_key,
        device.name || "This computer",
        device.platform,
        device.app_version,
        signInId,
      );
      return row?.id ?? "";
    },

    /** Each command is handed out once: a computer that lost the reply must not run it later by surprise. */
    exchange(signInId: string, deviceId: string, agents: RemoteAgentSnapshot[]): RemoteWork {
      requireOwnDevice(signInId, deviceId);
      snapshots.set(deviceId, { at: Date.now(), agents });
      return db.transaction(() => {
        giveUpOldCommands();
        // Somebody else may have sent it from a phone that was signed out since.
        db.run(
          `DELETE FROM remote_commands WHERE device_id = ? AND state = 'queued'
             AND session_id NOT IN (SELECT grant_id FROM tokens)`,
          deviceId,
        );
        const commands = db.all<RemoteCommand>(
          `SELECT id, agent_id, kind, text, question_id FROM remote_commands WHERE device_id = ? AND state = 'queued' ORDER BY created_at, rowid`,
          deviceId,
        );
        db.run(
          "UPDATE remote_commands SET state = 'delivered' WHERE device_id = ? AND state = 'queued'",
          deviceId,
        );
        const pairings = db.all<RemotePairing>(
          "SELECT id, client_name, code FROM remote_pairings WHERE device_id = ? AND state = 'pending' AND created_at > ?",
          deviceId,
          Date.now() - PAIRING_MS,
        );
        return { pairings, commands };
      });
    },

    decidePairing(signInId: string, deviceId: string, pairingId: string, approve: boolean): void {
      requireOwnDevice(signInId, deviceId);
      const decided = db.run(
        "UPDATE remote_pairings SET state = ? WHERE id = ? AND device_id = ? AND state = 'pending' AND created_at > ?",
        approve ? "approved" : "refused",
        pairingId,
        deviceId,
        Date.now() - PAIRING_MS,
      );
      if (!decided) throw failure(404, "This request has expired.");
    },

    /** The first report counts: a second one only says that the first couldn't be sent. */
    reportCommand(signInId: string, deviceId: string, commandId: string, ok: boolean, error: string): void {
      requireOwnDevice(signInId, deviceId);
      db.run(
        "UPDATE remote_commands SET state = ?, error = ? WHERE id = ? AND device_id = ? AND state = 'delivered'",
        ok ? "done" : "failed",
        error,
        commandId,
        deviceId,
      );
    },

    listDevices(accountId: string, sessionId: string) {
      const devices = db.all<{
        id: string;
        name: string;
        platform: string;
        state: string | null;
        code: string | null;
      }>(
        `SELECT d.id, d.name, d.platform, p.state, p.code FROM remote_devices d
         LEFT JOIN remote_pairings p ON p.device_id = d.id AND p.session_id = ?1
           AND (p.state != 'pending' OR p.created_at > ?2)
         WHERE d.account_id = ?3 ORDER BY d.name`,
        sessionId,
        Date.now() - PAIRING_MS,
        accountId,
      );
      return devices.map(({ state, code, ...device }) => ({
        ...device,
        pairing: state ?? "none",
        code: state === "pending" ? code : null,
        online: Date.now() - (snapshots.get(device.id)?.at ?? 0) < ONLINE_MS,
      }));
    },

    requestPairing(accountId: string, deviceId: string, session: { id: string; name: string }): string {
      requireDevice(accountId, deviceId);
      const code = newHumanCode(1, 6);
      db.run("DELETE FROM remote_pairings WHERE device_id = ? AND session_id = ?", deviceId, session.id);
      db.run(
        "INSERT INTO remote_pairings VALUES (?, ?, ?, ?, ?, 'pending', ?)",
        newId("pair"),
        deviceId,
        session.id,
        session.name,
        code,
        Date.now(),
      );
      return code;
    },

    readAgents(accountId: string, deviceId: string, sessionId: string) {
      requirePairing(accountId, deviceId, sessionId);
      giveUpOldCommands();
      const commands = db.all(
        `SELECT id, agent_id, kind, text, state, error FROM remote_commands
         WHERE device_id = ? ORDER BY created_at DESC, rowid DESC LIMIT 20`,
        deviceId,
      );
      const snapshot = snapshots.get(deviceId);
      const isFresh = snapshot && Date.now() - snapshot.at < SNAPSHOT_MS;
      return { agents: isFresh ? snapshot.agents : [], commands };
    },

    sendCommand(
      accountId: string,
      deviceId: string,
      sessionId: string,
      command: {
        agent_id: string;
        kind: "stop" | "follow_up";
        text: string;
        question_id?: string | undefined;
      },
    ): string {
      requirePairing(accountId, deviceId, sessionId);
      const id = newId("cmd");
      db.run(
        `INSERT INTO remote_commands (id, device_id, agent_id, kind, text, state, created_at, session_id, question_id)
         VALUES (?, ?, ?, ?, ?, 'queued', ?, ?, ?)`,
        id,
        deviceId,
        command.agent_id,
        command.kind,
        command.text,
        Date.now(),
        sessionId,
        command.question_id ?? null,
      );
      return id;
    },
  };
}
