import { z } from "zod";
import type { ItProject } from "../../../../src/lib/manage/it.ts";
import type { Services } from "../../../group.ts";
import type { Database, Migrations } from "../../../shared/database.ts";
import { failure } from "../../../shared/errors.ts";
import { workingHours } from "./workingHours.ts";

export const deskMigrations: Migrations = {
  group: "it-desks",
  steps: [
    `CREATE TABLE it_desks (
       project_id TEXT PRIMARY KEY REFERENCES it_projects (id) ON DELETE CASCADE,
       -- The part of its mail address that is its own
       name TEXT NOT NULL UNIQUE,
       settings TEXT NOT NULL,
       -- Why the last mail that nobody took stayed in the mailbox
       unread TEXT
     );`,
  ],
};

/** Hours to the first reply and to the solution. */
const target = z.tuple([
  z.number().min(1, "A target takes 1 hour at least.").max(2160, "A target takes 2160 hours at most."),
  z.number().min(1, "A target takes 1 hour at least.").max(2160, "A target takes 2160 hours at most."),
]);

export const deskSettings = z.object({
  enabled: z.boolean(),
  allowed_domains: z
    .array(
      z
        .string()
        .toLowerCase()
        .regex(/^([a-z0-9-]+\.)+[a-z0-9-]{2,}$/, "Write domains such as example.com."),
    )
    .max(200),
  first_responder_agent_id: z.string().nullable(),
  /** In the order in which the page shows them. */
  sla: z.object({ urgent: target, high: target, medium: target, low: target }),
  hours: workingHours.nullable(),
  portal: z.boolean(),
});
export type DeskSettings = z.infer<typeof deskSettings>;

const AT_FIRST: DeskSettings = {
  enabled: false,
  allowed_domains: [],
  first_responder_agent_id: null,
  sla: { urgent: [1, 8], high: [4, 24], medium: [8, 72], low: [24, 168] },
  hours: null,
  portal: false,
};

export interface Desk extends DeskSettings {
  projectId: string;
  /** "" until the settings were saved first. */
  name: string;
  /** Why the last mail that nobody took stayed in the mailbox. */
  unread: string | null;
}

interface Row {
  project_id: string;
  name: string;
  settings: string;
  unread: string | null;
}

const toDesk = ({ project_id, name, settings, unread }: Row): Desk => ({
  ...AT_FIRST,
  ...(JSON.parse(settings) as DeskSettings),
  projectId: project_id,
  name,
  unread,
});

export function readDesk(db: Database, projectId: string): Desk {
  const row = db.get<Row>("SELECT * FROM it_desks WHERE project_id = ?", projectId);
  return row ? toDesk(row) : { ...AT_FIRST, projectId, name: "", unread: null };
}

/** One that takes requests, by the name in its address. */
export function findOpenDesk(db: Database, name: string): Desk | undefined {
  const row = db.get<Row>(
    `SELECT d.* FROM it_desks d JOIN it_projects p ON p.id = d.project_id
     WHERE d.name = ? AND p.archived = 0`,
    name.toLowerCase(),
  );
  const desk = row && toDesk(row);
  return desk?.enabled ? desk : undefined;
}

export const saveDesk = (db: Database, { id, key }: ItProject, settings: DeskSettings): void =>
  db.transaction(() => {
    const name = readDesk(db, id).name || freeName(db, key.toLowerCase());
    db.run("INSERT OR REPLACE INTO it_desks VALUES (?, ?, ?, NULL)", id, name, JSON.stringify(settings));
  });

export const noteUnread = (db: Database, { projectId }: Desk, reason: string) =>
  db.run("UPDATE it_desks SET unread = ? WHERE project_id = ?", reason, projectId);

/** Keys are unique in a workspace only, and all of them share one mailbox. */
function freeName(db: Database, key: string): string {
  for (let number = 1; ; number++) {
    const name = number === 1 ? key : `${key}-${number}`;
    if (!db.get("SELECT 1 FROM it_desks WHERE name = ?", name)) return name;
  }
}

/**
 * The desks are told apart by what follows a plus in the address of the one mailbox: mail to
 * "support+ops@example.com" arrives at "support@example.com". `thread` leads an answer to its issue.
 */
export function addressOf({ mail, settings }: Services, { name }: Desk, thread?: string): string {
  if (!mail.ready || !settings.mail) return "";
  const [user, domain] = splitAddress(settings.mail.address);
  return `${user}+${name}${thread ? `.${thread}` : ""}@${domain}`;
}

export function splitAddress(address: string): [user: string, domain: string] {
  const at = address.lastIndexOf("@");
  return [address.slice(0, at), address.slice(at + 1)];
}

export function requireMailbox({ mail, address }: Services): void {
  if (mail.ready) return;
  throw failure(
    409,
    `This needs a mailbox, and the control plane has none yet. ${address()}/docs/team#mail says how to add one.`,
  );
}

/** Where people without an account read articles and ask for help; null while the page is off. */
export function helpPageOf(services: Services, desk: Desk): string | null {
  const [user] = splitAddress(addressOf(services, desk));
  return desk.enabled && desk.portal && user
    ? `${services.address()}/v1/help/${encodeURIComponent(user)}`
    : null;
}
