/*
 * Keeps meetings, their guests and the changes to single occurrences in SQLite and decides who may
 * see or change them. One SELECT gathers a meeting with its guests and changes as JSON, and
 * toMeeting parses that row into the object that the other functions take. Repeated times aren't
 * stored: they are worked out from the series for the range asked for. A loaded meeting is a
 * snapshot, so after a change it has to be read again.
 */
import type { EventResponse } from "../../src/lib/calendar/records.ts";
import { type Account, findAccount } from "../accounts/accounts.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";
import { type Occurrence, occurrencesIn, type Period, type Series } from "./occurrences.ts";

/**
 * The order of the steps matters, as later ones alter tables that the first creates. createMeeting
 * and changeOccurrence insert into their tables by position, so a new column there also needs a
 * new value in those statements. NOCASE on the guests' addresses makes comparisons with that
 * column ignore the case of ASCII letters.
 */
export const meetingMigrations: Migrations = {
  group: "calendar",
  steps: [
    `CREATE TABLE meetings (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       title TEXT NOT NULL,
       location TEXT NOT NULL,
       description TEXT NOT NULL,
       time_zone TEXT NOT NULL,
       starts_at INTEGER NOT NULL,
       ends_at INTEGER NOT NULL,
       recurrence TEXT,
       -- Counts changes, so that a calendar program knows which of two files is newer:
       revision INTEGER NOT NULL DEFAULT 0
     );
     CREATE INDEX meetings_by_tenant ON meetings (tenant_id, starts_at);
     CREATE TABLE meeting_guests (
       meeting_id TEXT NOT NULL REFERENCES meetings (id) ON DELETE CASCADE,
       email TEXT NOT NULL COLLATE NOCASE,
       response TEXT,
       PRIMARY KEY (meeting_id, email)
     );
     CREATE TABLE meeting_changes (
       meeting_id TEXT NOT NULL REFERENCES meetings (id) ON DELETE CASCADE,
       occurrence TEXT NOT NULL,
       -- Both null: skipped.
       starts_at INTEGER,
       ends_at INTEGER,
       PRIMARY KEY (meeting_id, occurrence)
     );`,
    `-- A member whose access has ended since the invitation
     ALTER TABLE meeting_guests ADD COLUMN has_left INTEGER NOT NULL DEFAULT 0;
     UPDATE meeting_guests SET has_left = 1 FROM meetings m JOIN accounts a ON a.tenant_id = m.tenant_id
       WHERE m.id = meeting_guests.meeting_id AND a.email = meeting_guests.email AND a.ended_at IS NOT NULL;`,
    `CREATE INDEX meetings_by_end ON meetings (tenant_id, ends_at, starts_at) WHERE recurrence IS NULL;
     CREATE INDEX meetings_repeated ON meetings (tenant_id) WHERE recurrence IS NOT NULL;`,
    "CREATE INDEX meeting_guests_by_email ON meeting_guests (email)",
  ],
};

export interface Guest {
  email: string;
  /**
   * Null until the guest has answered.
   */
  response: EventResponse | null;
}

export interface MeetingFields extends Omit<Series, "changes"> {
  title: string;
  location: string;
  description: string;
}

/** Everything about a meeting, whoever asks. */
export interface Meeting extends MeetingFields, Series {
  id: string;
  accountId: string;
  tenantId: string;
  organizer: { name: string; email: string };
  guests: Guest[];
  /**
   * Starts at 0 and grows with each changed occurrence. The calendar file uses it as its sequence
   * number, and a cancellation adds one more.
   */
  revision: number;
}

/**
 * A meeting as SQLite returns it: recurrence, guests and changes are still JSON text, and name and
 * email belong to the organizer.
 */
interface Row extends Omit<Meeting, "recurrence" | "guests" | "changes" | "organizer"> {
  recurrence: string | null;
  guests: string;
  changes: string;
  name: string;
  email: string;
}

/**
 * Without guests or changes, the JSON functions give "[]" and "{}", so toMeeting needs no check
 * for null there. A skipped occurrence becomes a key with the value null, which differs from a
 * missing key: that one takes place as usual. Guests who have left are not in the list.
 */
const MEETING = `SELECT m.id, m.account_id AS accountId, m.tenant_id AS tenantId, m.title, m.location, m.description,
  m.time_zone AS timeZone, m.starts_at AS startsAt, m.ends_at AS endsAt, m.recurrence, m.revision, o.name, o.email,
  (SELECT json_group_array(json_object('email', email, 'response', response) ORDER BY rowid) FROM meeting_guests
   WHERE meeting_id = m.id AND has_left = 0) AS guests,
  (SELECT json_group_object(occurrence, json(iif(starts_at IS NULL, 'null',
     json_object('startsAt', starts_at, 'endsAt', ends_at)))) FROM meeting_changes
   WHERE meeting_id = m.id) AS changes
  FROM meetings m JOIN accounts o ON o.id = m.account_id`;

/**
 * Invited by address: somebody who joins the workspace later finds the meeting as well. With the "+", SQLite doesn't
 * begin with all meetings that the workspace ever had.
 */
const TAKES_PART = `+m.tenant_id = ?1 AND (m.account_id = ?2 OR EXISTS
  (SELECT 1 FROM meeting_guests g WHERE g.meeting_id = m.id AND g.email = ?3))`;

/**
 * The spread comes first, so that the parsed values replace the JSON text of the same name.
 */
function toMeeting({ name, email, ...row }: Row): Meeting {
  return {
    ...row,
    organizer: { name, email },
    recurrence: JSON.parse(row.recurrence ?? "null") as Meeting["recurrence"],
    guests: JSON.parse(row.guests) as Guest[],
    changes: JSON.parse(row.changes) as Meeting["changes"],
  };
}

export type Participant = Pick<Account, "id" | "tenantId" | "email">;

/**
 * All occurrences of a series share the same meeting object, so changing it through one would
 * change it for the others.
 */
export interface MeetingTime extends Occurrence {
  meeting: Meeting;
}

/** What a person organizes or is invited to, each time that it takes place, earliest first. */
export function listMeetingTimes(db: Database, person: Participant, range: Period): MeetingTime[] {
  // Single meetings are picked by overlap: they start before the range ends and end after it
  // starts, so one that ends exactly at its start is left out. Series are all loaded whatever
  // their dates, because their first start says little about later times or moved ones;
  // occurrencesIn narrows them down.
  const rows = db.all<Row>(
    `${MEETING} WHERE ${TAKES_PART} AND m.rowid IN (
       SELECT rowid FROM meetings WHERE tenant_id = ?1 AND recurrence IS NOT NULL
       UNION ALL SELECT rowid FROM meetings
         WHERE tenant_id = ?1 AND recurrence IS NULL AND starts_at < ?4 AND ends_at > ?5)`,
    person.tenantId,
    person.id,
    person.email,
    range.endsAt,
    range.startsAt,
  );
  // Sorted only after all series are expanded, since their times interleave. For the same start,
  // the shorter one comes first.
  return rows
    .map(toMeeting)
    .flatMap((meeting) => occurrencesIn(meeting, range).map((occurrence) => ({ ...occurrence, meeting })))
    .sort((one, other) => one.startsAt - other.startsAt || one.endsAt - other.endsAt);
}

const YEAR_MS = 366 * 24 * 3600_000;

/** Of one that repeats, the time that comes next. */
export function nextStart(meeting: Meeting): number {
  // Looks 366 days ahead. The smallest start is taken rather than the first, so the result doesn't
  // depend on the order in which moved occurrences come. A series with a longer gap, such as every
  // 24 months, may have nothing in that time; then its very first start is the answer.
  if (!meeting.recurrence) return meeting.startsAt;
  const range = { startsAt: Date.now(), endsAt: Date.now() + YEAR_MS };
  const starts = occurrencesIn(meeting, range).map(({ startsAt }) => startsAt);
  return starts.length > 0 ? Math.min(...starts) : meeting.startsAt;
}

/**
 * Null has two meanings: a guest who hasn't answered yet, and somebody who isn't on the list, such
 * as the organizer.
 */
export const responseOf = ({ guests }: Meeting, { email }: Pick<Account, "email">): EventResponse | null =>
  guests.find((guest) => guest.email.toLowerCase() === email.toLowerCase())?.response ?? null;

/** Without titles, so that it can be told to others. */
export const busyTimes = (db: Database, person: Participant, range: Period): Period[] =>
  listMeetingTimes(db, person, range)
    .filter(({ meeting }) => responseOf(meeting, person) !== "declined")
    .map(({ startsAt, endsAt }) => ({ startsAt, endsAt }));

export function createMeeting(
  db: Database,
  organizer: Account,
  fields: MeetingFields,
  emails: string[],
): Meeting {
  const id = newId("mtg");
  // The meeting and its guests are stored together or not at all.
  db.transaction(() => {
    db.run(
      "INSERT INTO meetings VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 0)",
      id,
      organizer.tenantId,
      organizer.id,
      fields.title,
      fields.location,
      fields.description,
      fields.timeZone,
      fields.startsAt,
      fields.endsAt,
      fields.recurrence && JSON.stringify(fields.recurrence),
    );
    for (const email of emails) {
      // Organizers who invite themselves would otherwise get their own invitation and be asked for
      // an answer.
      if (email.toLowerCase() === organizer.email.toLowerCase()) continue;
      db.run("INSERT OR IGNORE INTO meeting_guests (meeting_id, email) VALUES (?, ?)", id, email);
    }
  });
  // Read back rather than put together from the fields, as the organizer and the guests without
  // duplicates come from the database. The row was just written, so it is there.
  return getMeeting(db, id) as Meeting;
}

/**
 * Doesn't check who is asking. It is for callers that have already established access, as the
 * occurrence route does with findOwnMeeting.
 */
export function getMeeting(db: Database, id: string): Meeting | undefined {
  const row = db.get<Row>(`${MEETING} WHERE m.id = ?`, id);
  return row && toMeeting(row);
}

/** What the account takes no part in doesn't exist for it. */
export function findMeeting(db: Database, account: Account, id: string): Meeting {
  const row = db.get<Row>(
    `${MEETING} WHERE ${TAKES_PART} AND m.id = ?4`,
    account.tenantId,
    account.id,
    account.email,
    id,
  );
  // An unknown id and a meeting of other people get the same answer, so the reply doesn't reveal
  // whether it exists.
  if (!row) throw failure(404, "This meeting isn't on your calendar any more.");
  return toMeeting(row);
}

/** Once its organizer has left, whoever takes part may move or cancel a meeting. */
export const mayChange = (db: Database, account: Account, { accountId }: Meeting): boolean =>
  accountId === account.id || findAccount(db, accountId) === undefined;

/**
 * Whoever takes no part gets 404 from findMeeting; only participants who may not change the
 * meeting reach the 403, which names the organizer.
 */
export function findOwnMeeting(db: Database, account: Account, id: string): Meeting {
  const meeting = findMeeting(db, account, id);
  if (!mayChange(db, account, meeting)) {
    throw failure(403, `Only ${meeting.organizer.name}, who organizes the meeting, can do this.`);
  }
  return meeting;
}

/**
 * Guests from outside still expect somebody. Answers the titles of these meetings; those with colleagues can be looked
 * after by whoever takes part.
 */
export const inheritMeetings = (db: Database, personId: string, heir: Account): string[] =>
  db
    .all<{ title: string }>(
      `UPDATE meetings SET account_id = ? WHERE account_id = ? AND (recurrence IS NOT NULL OR ends_at > ?)
         AND EXISTS (SELECT 1 FROM meeting_guests WHERE meeting_id = meetings.id AND has_left = 0)
         AND NOT EXISTS (SELECT 1 FROM meeting_guests g JOIN accounts a ON g.email = a.email
           WHERE g.meeting_id = meetings.id AND a.tenant_id = meetings.tenant_id AND a.ended_at IS NULL)
       RETURNING title`,
      heir.id,
      personId,
      Date.now(),
    )
    .map(({ title }) => title);

/**
 * Changes nothing for somebody who isn't a guest. The revision stays as it is, because an answer
 * doesn't change when the meeting takes place.
 */
export const respond = (db: Database, meeting: Meeting, { email }: Account, response: EventResponse): void =>
  void db.run(
    "UPDATE meeting_guests SET response = ? WHERE meeting_id = ? AND email = ?",
    response,
    meeting.id,
    email,
  );

/** `to`: another time, "skipped", or "regular" to undo either. */
export function changeOccurrence(
  db: Database,
  meeting: Meeting,
  key: string,
  to: Period | "skipped" | "regular",
): void {
  // Null for "skipped" as well as "regular"; the two are told apart below by whether a row is
  // written at all.
  const period = typeof to === "string" ? null : to;
  db.transaction(() => {
    // Clears an earlier change first, because the key allows one row per occurrence. For "regular"
    // this is already the whole undo.
    db.run("DELETE FROM meeting_changes WHERE meeting_id = ? AND occurrence = ?", meeting.id, key);
    if (to !== "regular") {
      db.run(
        "INSERT INTO meeting_changes VALUES (?, ?, ?, ?)",
        meeting.id,
        key,
        period?.startsAt ?? null,
        period?.endsAt ?? null,
      );
    }
    // Counts a reset too: cancelling a day and bringing it back leaves no row but raises the
    // revision by 2. Calendar programs that got the cancellation thus recognize the later file as
    // newer.
    db.run("UPDATE meetings SET revision = revision + 1 WHERE id = ?", meeting.id);
  });
}

/**
 * The rows of guests and changes depend on the meeting through ON DELETE CASCADE, so they aren't
 * deleted here. Whoever still has to tell the guests must load the meeting first.
 */
export const deleteMeeting = (db: Database, { id }: Meeting): void =>
  void db.run("DELETE FROM meetings WHERE id = ?", id);

/** Who has left the workspace hears nothing more of its meetings; who is invited after that is a guest from outside. */
export const setGuestLeft = (db: Database, { tenantId, email }: Account, hasLeft: boolean) =>
  db.run(
    `UPDATE meeting_guests SET has_left = ? WHERE email = ?
       AND (SELECT tenant_id FROM meetings WHERE id = meeting_id) = ?`,
    Number(hasLeft),
    email,
    tenantId,
  );
