/** Links under which anyone can book open time on somebody's calendar. */
import { type Account, findAccount } from "../accounts/accounts.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";
import { busyTimes, createMeeting, type Meeting } from "./meetings.ts";
import type { Period } from "./occurrences.ts";
import { freeSlots, type Offer } from "./slots.ts";

const HOUR_MS = 3600_000;

export const bookingMigrations: Migrations = {
  group: "calendar-bookings",
  steps: [
    `CREATE TABLE booking_pages (
       id TEXT PRIMARY KEY,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       title TEXT NOT NULL,
       duration_min INTEGER NOT NULL,
       hours TEXT NOT NULL,
       min_notice_min INTEGER NOT NULL,
       location TEXT NOT NULL,
       time_zone TEXT NOT NULL,
       active INTEGER NOT NULL DEFAULT 1,
       created_at INTEGER NOT NULL
     );
     CREATE INDEX booking_pages_by_account ON booking_pages (account_id, created_at);
     CREATE TABLE bookings (
       id TEXT PRIMARY KEY,
       page_id TEXT NOT NULL REFERENCES booking_pages (id) ON DELETE CASCADE,
       -- Null: the meeting was cancelled.
       meeting_id TEXT REFERENCES meetings (id) ON DELETE SET NULL,
       name TEXT NOT NULL,
       email TEXT NOT NULL COLLATE NOCASE,
       note TEXT NOT NULL,
       starts_at INTEGER NOT NULL,
       created_at INTEGER NOT NULL
     );
     CREATE INDEX bookings_by_page ON bookings (page_id, starts_at);
     CREATE INDEX bookings_by_email ON bookings (email, created_at);
     CREATE INDEX bookings_by_meeting ON bookings (meeting_id);`,
    `-- Where the visitor came from, for an hour
     ALTER TABLE bookings ADD COLUMN visitor_address TEXT;
     CREATE INDEX bookings_by_visitor ON bookings (visitor_address) WHERE visitor_address IS NOT NULL;`,
  ],
};

/**
 * What freeSlots needs comes from Offer, so a page can be passed to it as it is.
 */
export interface BookingPage extends Offer {
  id: string;
  accountId: string;
  title: string;
  location: string;
  active: boolean;
}
export type BookingPageFields = Omit<BookingPage, "id" | "accountId" | "active">;

/**
 * The form in the database, where the hours are JSON text and active is 0 or 1; toPage converts
 * both.
 */
interface Row extends Omit<BookingPage, "hours" | "active"> {
  hours: string;
  active: number;
}

/**
 * The aliases give the columns the names of the fields in Row. Callers append their own WHERE.
 */
const PAGE = `SELECT id, account_id AS accountId, title, duration_min AS durationMin, hours,
  min_notice_min AS minNoticeMin, location, time_zone AS timeZone, active FROM booking_pages`;

const toPage = (row: Row): BookingPage => ({
  ...row,
  hours: JSON.parse(row.hours) as Offer["hours"],
  active: row.active === 1,
});

/**
 * The rowid decides between links created in the same millisecond, which keeps the order stable.
 */
export const listBookingPages = (db: Database, account: Account): BookingPage[] =>
  db.all<Row>(`${PAGE} WHERE account_id = ? ORDER BY created_at, rowid`, account.id).map(toPage);

/**
 * The values follow the order of the columns, and the literal 1 makes a new link active. Reading
 * it back returns what is really stored.
 */
export function createBookingPage(db: Database, account: Account, fields: BookingPageFields): BookingPage {
  const id = newId("book");
  db.run(
    "INSERT INTO booking_pages VALUES (?, ?, ?, ?, ?, ?, ?, ?, 1, ?)",
    id,
    account.id,
    fields.title,
    fields.durationMin,
    JSON.stringify(fields.hours),
    fields.minNoticeMin,
    fields.location,
    fields.timeZone,
    Date.now(),
  );
  return findBookingPage(db, account, id);
}

/**
 * Looks within the account, so someone else's link gives the same 404 as a missing one. Changing
 * or deleting a page goes by its id alone, so callers must get the page from here first.
 */
export function findBookingPage(db: Database, account: Account, id: string): BookingPage {
  const row = db.get<Row>(`${PAGE} WHERE id = ? AND account_id = ?`, id, account.id);
  if (!row) throw failure(404, "This booking link doesn't exist any more.");
  return toPage(row);
}

export const setBookingPageActive = (db: Database, { id }: BookingPage, active: boolean): void =>
  void db.run("UPDATE booking_pages SET active = ? WHERE id = ?", Number(active), id);

/** For whoever leaves: should they come back, they decide themselves whether strangers may book them again. */
export const pauseBookingPagesOf = (db: Database, accountId: string) =>
  db.run("UPDATE booking_pages SET active = 0 WHERE account_id = ?", accountId);

/** What was booked stays on the calendar. */
export const deleteBookingPage = (db: Database, { id }: BookingPage): void =>
  void db.run("DELETE FROM booking_pages WHERE id = ?", id);

export interface Booking {
  id: string;
  /**
   * Becomes null when the meeting is deleted, while the booking itself stays and can be listed as
   * cancelled.
   */
  meetingId: string | null;
  name: string;
  email: string;
  note: string;
  startsAt: number;
}

/**
 * Leaves out visitor_address, so lists for the host don't carry it.
 */
const BOOKING = `SELECT id, meeting_id AS meetingId, name, email, note, starts_at AS startsAt FROM bookings`;

export const listBookings = (db: Database, { id }: BookingPage): Booking[] =>
  db.all<Booking>(`${BOOKING} WHERE page_id = ? ORDER BY starts_at DESC`, id);

/**
 * The page is part of the condition, so a booking is found only under the link it was made with.
 */
export const findBooking = (db: Database, pageId: string, id: string) =>
  db.get<Booking>(`${BOOKING} WHERE page_id = ? AND id = ?`, pageId, id);

/**
 * Whatever looks for slots or books needs both: the hours of the page and the calendar of its
 * host.
 */
export interface OpenPage {
  page: BookingPage;
  host: Account;
}

/** For visitors; undefined when there is no such link. */
export function openBookingPage(db: Database, id: string): OpenPage | undefined {
  const row = db.get<Row>(`${PAGE} WHERE id = ?`, id);
  // A paused page is found as well; it is slotsOf that offers no times for it.
  const host = row && findAccount(db, row.accountId);
  return host && { page: toPage(row), host };
}

/** Calendars are hardly filled further ahead. */
export const BOOKABLE_DAYS = 84;

/**
 * Gives the free times of a page within a range. A paused page or a range that starts more than 84
 * days ahead gives none, without a look at the calendar. A range that crosses this end keeps only
 * the slots that start up to it.
 */
export function slotsOf(db: Database, { page, host }: OpenPage, range: Period): Period[] {
  const end = Date.now() + BOOKABLE_DAYS * 24 * HOUR_MS;
  if (!page.active || range.startsAt > end) return [];
  return freeSlots(page, busyTimes(db, host, range), range).filter(({ startsAt }) => startsAt <= end);
}

export interface Visitor {
  name: string;
  email: string;
  note: string;
  /** Of their computer. */
  address: string;
}

/** Finds the booking that the same form has made: sent twice, as after a lost answer, it is one booking. */
export const findSentBooking = (
  db: Database,
  { id }: BookingPage,
  startsAt: number,
  { name, email, note, address }: Visitor,
) =>
  db.get<Booking>(
    `${BOOKING} WHERE page_id = ? AND starts_at = ? AND name = ? AND email = ? AND note = ?
       AND visitor_address = ? AND meeting_id IS NOT NULL`,
    id,
    startsAt,
    name,
    email,
    note,
    address,
  );

/** Nobody is to fill a calendar, keep others from it, or send invitations to an address that isn't theirs. */
const MOST_PER_HOUR = { page: 20, email: 5, address: 5 };

/** Two visitors may want the same time: it is looked at again in the step that takes it. */
export function book(
  db: Database,
  open: OpenPage,
  startsAt: number,
  { name, email, note, address }: Visitor,
): { booking: Booking; meeting: Meeting } {
  const { page, host } = open;
  return db.transaction(() => {
    // Counted inside the transaction, together with the insert that raises the counts.
    checkLimits(db, page.id, email, address);
    const endsAt = startsAt + page.durationMin * 60_000;
    // The range is exactly one meeting long, such as 09:00 to 10:00 for 60 minutes. The start
    // comes from the visitor, so it counts only if freeSlots offers that very time; one that is
    // taken, outside the hours or too soon ends in the 409.
    const slot = slotsOf(db, open, { startsAt, endsAt }).find((other) => other.startsAt === startsAt);
    if (!slot) throw failure(409, "This time isn't free any more. Choose another one.");
    const { timeZone, location } = page;
    const title = `${page.title}: ${name} and ${host.name}`;
    // The slot brings startsAt and endsAt, so the meeting gets the times that were offered and not
    // those of the request.
    const fields = { title, location, description: note, timeZone, ...slot, recurrence: null };
    const meeting = createMeeting(db, host, fields, [email]);
    const id = newId("bkg");
    // The values follow the order of the columns. The address comes last because a later migration
    // step added its column.
    db.run(
      "INSERT INTO bookings VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)",
      id,
      page.id,
      meeting.id,
      name,
      email,
      note,
      startsAt,
      Date.now(),
      address,
    );
    return { booking: { id, meetingId: meeting.id, name, email, note, startsAt }, meeting };
  });
}

/**
 * Refuses with 429 when the page, the email address or the visitor's computer has reached its
 * number of bookings within the last hour. It first clears outdated visitor addresses, so it has
 * to run where writing is allowed.
 */
function checkLimits(db: Database, pageId: string, email: string, address: string): void {
  const since = Date.now() - HOUR_MS;
  // Covers all pages, not just this one. A booking exactly an hour old loses its address here and
  // is left out of the count below, so the two conditions don't overlap.
  db.run(
    "UPDATE bookings SET visitor_address = NULL WHERE visitor_address IS NOT NULL AND created_at <= ?",
    since,
  );
  // One pass gives three counts: iif yields null where a condition fails, and count skips nulls. A
  // booking can count in several of them. Email and computer are counted across all pages, and the
  // email without regard to case, as its column is NOCASE.
  const found = db.get<{ page: number; email: number; address: number }>(
    `SELECT count(iif(page_id = ?1, 1, NULL)) AS page, count(iif(email = ?2, 1, NULL)) AS email,
       count(iif(visitor_address = ?3, 1, NULL)) AS address
     FROM bookings WHERE created_at > ?4 AND (page_id = ?1 OR email = ?2 OR visitor_address = ?3)`,
    pageId,
    email,
    address,
    since,
  );
  const { page, email: perEmail, address: perAddress } = MOST_PER_HOUR;
  // Reaching the number is enough: with five bookings from one email address, the sixth is
  // refused. Cancelled ones count too, since their rows remain.
  if (found && (found.page >= page || found.email >= perEmail || found.address >= perAddress)) {
    throw failure(429, "Too many times were booked within the last hour. Try again later.");
  }
}
