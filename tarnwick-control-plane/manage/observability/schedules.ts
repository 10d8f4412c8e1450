/** Rotations: who is on call, and when the next person takes over. */
import { Temporal } from "temporal-polyfill";
import type { NewRotation, OnCallSchedule, OnCallShift } from "../../../src/lib/manage/alerts.ts";
import { type Account, listMembers } from "../../accounts/accounts.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import { deleteForNow } from "../../shared/takeBack.ts";
import { zoned } from "../../shared/timeZones.ts";

/**
 * The two lists, member_ids and overrides, are stored as JSON text, so no foreign key guards the
 * user ids in them. The columns that later steps add may be null: a null time_zone makes
 * startOfShift use the machine's own zone, and a null deleted_at means that the rotation is still
 * there.
 */
export const scheduleMigrations: Migrations = {
  group: "observability-schedules",
  steps: [
    `CREATE TABLE obs_schedules (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       name TEXT NOT NULL,
       member_ids TEXT NOT NULL,
       rotation_hours INTEGER NOT NULL,
       escalate_after_minutes INTEGER NOT NULL,
       handoff_at TEXT NOT NULL,
       overrides TEXT NOT NULL
     );
     CREATE INDEX obs_schedules_by_tenant ON obs_schedules (tenant_id);`,
    "ALTER TABLE obs_schedules ADD COLUMN time_zone TEXT;",
    "ALTER TABLE obs_schedules ADD COLUMN deleted_at INTEGER;",
  ],
};

export interface Rotation extends NewRotation {
  id: string;
  /** Everybody for whom shifts were planned, also who has left since: the others keep theirs. */
  planned_ids?: readonly string[];
}

/**
 * As stored, with both lists still JSON text; toRotation parses them.
 */
type Row = Omit<Rotation, "member_ids" | "overrides"> & { member_ids: string; overrides: string };
/**
 * Ends in an open WHERE clause, so that callers can append a further condition or an order. The
 * tenant id must be the first parameter.
 */
const ROTATION = `SELECT id, name, member_ids, rotation_hours, escalate_after_minutes, handoff_at, time_zone,
    overrides
  FROM obs_schedules WHERE deleted_at IS NULL AND tenant_id = ?`;

/** Whoever has left the workspace has no shifts any more. */
function toRotation(row: Row, members: readonly Account[]): Rotation {
  const isHere = (id: string) => members.some((member) => member.id === id);
  const overrides: Rotation["overrides"] = JSON.parse(row.overrides);
  const planned: string[] = JSON.parse(row.member_ids);
  return {
    ...row,
    planned_ids: planned,
    member_ids: planned.filter(isHere),
    overrides: overrides.filter(({ user_id }) => isHere(user_id)),
  };
}

const HOUR = 60 * 60 * 1000;

/** What divides the day, or is made of whole ones, begins at the same hours also when the clocks change. */
function startOfShift({ handoff_at, rotation_hours, time_zone }: Rotation, index: number): number {
  const start = Date.parse(handoff_at);
  const hours = index * rotation_hours;
  // Lengths such as 10 or 36 hours wander through the day anyway, so they are counted in real
  // elapsed hours. Lengths such as 8, 12, 24 or 168 go on to the calculation by wall clock.
  if (rotation_hours % 24 !== 0 && 24 % rotation_hours !== 0) return start + hours * HOUR;
  const zone = time_zone ?? Temporal.Now.timeZoneId();
  // The hours are added to a date without a zone, which knows no clock changes, and only the
  // result is placed in the zone again. A daily handoff at 09:00 stays at 09:00, even if the shift
  // lasts 23 or 25 real hours.
  return zoned(start, zone).toPlainDateTime().add({ hours }).toZonedDateTime(zone).epochMilliseconds;
}

/**
 * Finds the index whose shift starts at or before this moment while the next one starts after it.
 * Before the first handoff the index is negative, which callers have to handle.
 */
function shiftAt(rotation: Rotation, at: number): number {
  // Only an estimate, as it takes all shifts to be equally long. A clock change can put it off
  // near a handoff, and the two loops then move it to the right shift.
  let index = Math.floor((at - Date.parse(rotation.handoff_at)) / (rotation.rotation_hours * HOUR));
  while (startOfShift(rotation, index) > at) index--;
  while (startOfShift(rotation, index + 1) <= at) index++;
  return index;
}

/** Whoever has left is passed over, and all others keep their place. */
function firstFrom(turn: number, { member_ids, planned_ids = member_ids }: Rotation): string | null {
  // With a, b and c planned and b gone, turn 4 starts at place 1, the order becomes b, c, a, and c
  // is chosen. Counting among the present members instead would shift everybody's turns whenever
  // one leaves. The turn must not be negative.
  const start = turn % planned_ids.length;
  const next = [...planned_ids.slice(start), ...planned_ids.slice(0, start)];
  // Null if nobody who was planned is still a member, or nobody was planned at all.
  return next.find((id) => member_ids.includes(id)) ?? null;
}

/** Whose turn it is after this person; the first one's after somebody from outside. */
export const nextInRotation = (rotation: Rotation, userId: string | null): string | null =>
  firstFrom((rotation.planned_ids ?? rotation.member_ids).indexOf(userId ?? "") + 1, rotation);

export function onCallAt(rotation: Rotation, at: number): string | null {
  // The end is exclusive, so one override can begin at the moment another ends. Where two overlap,
  // the earlier one in the list wins.
  const override = rotation.overrides.find(
    ({ starts_at, ends_at }) => Date.parse(starts_at) <= at && at < Date.parse(ends_at),
  );
  // Comes before the look at the shifts, so an override also holds before the first handoff.
  if (override) return override.user_id;
  const index = shiftAt(rotation, at);
  // Before the first shift nobody is on call.
  return index < 0 ? null : firstFrom(index, rotation);
}

/**
 * Collects the moments at which somebody else may take over, then asks onCallAt for each of them.
 * Thus shifts and overrides follow the same rules here as for paging at a single moment.
 */
export function listShifts(rotation: Rotation, from: number, days: number): OnCallShift[] {
  const until = from + days * 24 * HOUR;
  // The shift already running at the beginning is included with its real start, which may lie
  // before the window. Zero as the lower limit keeps out shifts before the first handoff.
  const first = Math.max(0, shiftAt(rotation, from));
  // A set, as an override may begin exactly at a handoff, and that moment should be listed once.
  const starts = new Set<number>();
  for (let index = first; startOfShift(rotation, index) < until; index++)
    starts.add(startOfShift(rotation, index));
  // The end of an override counts too: from there on the regular person is on call again, in the
  // middle of a shift.
  for (const { starts_at, ends_at } of rotation.overrides) {
    for (const at of [Date.parse(starts_at), Date.parse(ends_at)])
      if (at > from && at < until) starts.add(at);
  }
  return [...starts]
    .sort((a, b) => a - b)
    .flatMap((at) => {
      // Moments with nobody on call are dropped.
      const user_id = onCallAt(rotation, at);
      return user_id === null ? [] : { starts_at: new Date(at).toISOString(), user_id };
    });
}

export function listRotations(db: Database, tenantId: string): OnCallSchedule[] {
  const members = listMembers(db, tenantId);
  return db.all<Row>(`${ROTATION} ORDER BY name COLLATE NOCASE, id`, tenantId).map((row) => {
    const rotation = toRotation(row, members);
    const { planned_ids: _, ...shown } = rotation;
    // Those who have left are already filtered out by toRotation, so names covers just the people
    // that the result still refers to.
    const mentioned = [...rotation.member_ids, ...rotation.overrides.map(({ user_id }) => user_id)];
    return {
      ...shown,
      on_call: onCallAt(rotation, Date.now()),
      names: Object.fromEntries(
        members.filter(({ id }) => mentioned.includes(id)).map(({ id, name }) => [id, name]),
      ),
    };
  });
}

/**
 * Undefined for an unknown id, for a deleted rotation and for one of another tenant alike.
 */
export function findRotation(db: Database, tenantId: string, id: string): Rotation | undefined {
  const row = db.get<Row>(`${ROTATION} AND id = ?`, tenantId, id);
  return row && toRotation(row, listMembers(db, tenantId));
}

export function requireRotation(db: Database, { tenantId }: Account, id: string): Rotation {
  const rotation = findRotation(db, tenantId, id);
  if (!rotation) throw failure(404, "This rotation doesn't exist any more.");
  return rotation;
}

/**
 * Has to run before ids are stored, because the database can't check ids inside JSON text. An
 * empty list passes.
 */
export function requireMembers(db: Database, { tenantId }: Account, ids: string[]): void {
  const members = listMembers(db, tenantId);
  if (!ids.every((id) => members.some((member) => member.id === id))) {
    throw failure(422, "Choose people of this workspace.");
  }
}

export function createRotation(db: Database, account: Account, rotation: NewRotation): void {
  requireMembers(db, account, [...rotation.member_ids, ...rotation.overrides.map(({ user_id }) => user_id)]);
  db.run(
    `INSERT INTO obs_schedules (id, tenant_id, name, member_ids, rotation_hours, escalate_after_minutes, handoff_at,
       overrides, time_zone) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    newId("rota"),
    account.tenantId,
    rotation.name,
    JSON.stringify(rotation.member_ids),
    rotation.rotation_hours,
    rotation.escalate_after_minutes,
    rotation.handoff_at,
    JSON.stringify(rotation.overrides),
    rotation.time_zone,
  );
}

/** Deletes the rotation. Its alerts page their creators from now on. */
export function deleteRotation(db: Database, account: Account, id: string): void {
  // This checks that the rotation belongs to the account's tenant; the deletion below is given
  // only the table and the id.
  requireRotation(db, account, id);
  deleteForNow(db, "obs_schedules", id);
}
