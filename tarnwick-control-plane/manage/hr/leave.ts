/** Time off: asked for, decided by somebody else, and counted against the year's vacation. */
import { z } from "zod";
import { formatDay } from "../../../src/lib/format/time.ts";
import type { LeaveBalance, LeaveRequest, NewLeave } from "../../../src/lib/manage/hr.ts";
import type { Target } from "../../../src/lib/target.ts";
import type { Account } from "../../accounts/accounts.ts";
import { notify } from "../../notifications/notifications.ts";
import { can, mayDecide } from "../../rights/roles.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import { tenantSetting } from "../../shared/tenantSettings.ts";
import { listDeciders, profileOf } from "./people.ts";
import { addDays, countWorkingDays, listDays, type Period } from "./workingDays.ts";

/**
 * The second step gives rows that are already there a 0, which makes them ordinary requests.
 */
export const leaveMigrations: Migrations = {
  group: "hr-leave",
  steps: [
    `CREATE TABLE hr_leave (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       type TEXT NOT NULL,
       starts_on TEXT NOT NULL,
       ends_on TEXT NOT NULL,
       half_day TEXT,
       note TEXT NOT NULL,
       status TEXT NOT NULL,
       decision_note TEXT NOT NULL DEFAULT ''
     );
     CREATE INDEX hr_leave_by_account ON hr_leave (account_id, starts_on);
     CREATE INDEX hr_leave_by_tenant ON hr_leave (tenant_id, starts_on);`,
    "ALTER TABLE hr_leave ADD COLUMN is_cancelling INTEGER NOT NULL DEFAULT 0;",
  ],
};

/** Days on which nobody works anyway. */
export const holidays = z.object({
  holidays: z
    .array(
      z.object({
        date: z.iso.date("Write the date as 2026-12-31."),
        name: z.string().trim().min(1, "Give the holiday a name.").max(80, "The name is too long."),
      }),
    )
    .max(1000, "These are too many holidays.")
    .default([]),
});
export const holidaysOf = tenantSetting("hr", holidays);

/**
 * `days` is left out because it is worked out on reading. A changed holiday therefore changes the
 * length of requests made earlier.
 */
interface Row extends Omit<LeaveRequest, "days"> {
  account_id: string;
  /** 1: approved and begun; whether it counts as taken is up to HR. */
  is_cancelling: number;
}

/**
 * Ends inside the WHERE clause so that callers can append further AND conditions. The tenant id
 * has to be the first value bound.
 */
const LEAVE = `SELECT l.id, l.account_id, a.name, l.type, l.starts_on, l.ends_on, l.half_day, l.note, l.status,
    l.decision_note, l.is_cancelling
  FROM hr_leave l JOIN accounts a ON a.id = l.account_id WHERE l.tenant_id = ?`;

/**
 * Holds ISO day strings, so a day is looked up by its text.
 */
export const readHolidays = (db: Database, { tenantId }: Account) =>
  new Set(holidaysOf.read(db, tenantId).holidays.map(({ date }) => date));

/**
 * Newest first. `team`: of those whose manager the account is; `all`: what HR decides about. `status`: only those that
 * have it.
 */
export function listLeave(
  db: Database,
  account: Account,
  scope: "mine" | "team" | "all",
  status: LeaveRequest["status"] | null = null,
): LeaveRequest[] {
  // Read once for the whole list, so the number of queries doesn't grow with the rows.
  const free = readHolidays(db, account);
  // Each entry is an SQL condition followed by the values it needs. The team scope leaves out
  // cancellations of time off that has begun, as those are for HR.
  const [condition, ...values] = {
    mine: ["AND l.account_id = ?", account.id],
    team: [
      "AND l.is_cancelling = 0 AND l.account_id IN (SELECT account_id FROM hr_profiles WHERE manager_id = ?)",
      account.id,
    ],
    all: [""],
  }[scope];
  // SQLite numbers a bare ? one above the highest so far: the tenant is 1, the status 2, and the
  // account id of the condition 3. The order of the arguments has to match. A null status switches
  // its filter off. In the `all` scope, one's own requests stay in only if one may decide them.
  return db
    .all<Row>(
      `${LEAVE} AND (?2 IS NULL OR l.status = ?2) ${condition} ORDER BY l.starts_on DESC, l.rowid DESC`,
      account.tenantId,
      status,
      ...values,
    )
    .filter((leave) => scope !== "all" || leave.account_id !== account.id || canDecide(db, account, leave))
    .map(({ is_cancelling, ...leave }) => ({
      ...leave,
      note: is_cancelling
        ? ["Wants to cancel this, though it has begun", leave.note].filter(Boolean).join(" · ")
        : leave.note,
      days: countWorkingDays(leave, free),
    }));
}

/**
 * Needs is_cancelling on the row, because the deciders differ between a request and its
 * cancellation.
 */
const canDecide = (db: Database, account: Account, leave: Row): boolean =>
  mayDecide(account, leave.account_id, decidersOf(db, account, leave));
/**
 * For a cancellation, a manager without the hr right drops out of the list.
 */
const decidersOf = (db: Database, { tenantId }: Account, { account_id, is_cancelling }: Row): Account[] =>
  listDeciders(db, tenantId, account_id).filter((member) => !is_cancelling || can(db, member, "hr"));

/** What was neither declined nor cancelled. */
const listValid = (db: Database, account: Account) =>
  db.all<Row>(
    `${LEAVE} AND l.account_id = ? AND l.status IN ('pending', 'approved')`,
    account.tenantId,
    account.id,
  );

/**
 * Pending requests count like approved ones, so days are reserved from the moment they are asked
 * for. A period that crosses New Year counts here with its part in `year`.
 */
export function leaveBalance(
  db: Database,
  account: Account,
  year = new Date().getUTCFullYear(),
): LeaveBalance {
  const free = readHolidays(db, account);
  const leave = listValid(db, account);
  // `notCounted` differs by type: sick days are measured against holidays, vacation against
  // holidays and days of illness.
  const used = (wanted: string, notCounted: ReadonlySet<string>) =>
    leave
      .filter(({ type }) => type === wanted)
      .reduce((days, period) => days + countWorkingDays(period, notCounted, year), 0);
  const allowance = profileOf(db, account.id).vacation_days;
  // Who falls ill on vacation gets these days back.
  const ill = leave.filter(
    ({ type, status, half_day }) => type === "sick" && status === "approved" && !half_day,
  );
  // Holidays and sick days go into one set, so a day that is both is left out once. Vacation from
  // Monday to Wednesday with approved sickness from Tuesday to Thursday uses 1 vacation day and 3
  // sick days. Half sick days and undecided ones give nothing back.
  return {
    year,
    vacation_left: allowance - used("vacation", new Set([...free, ...ill.flatMap(listDays)])),
    vacation_allowance: allowance,
    sick_used: used("sick", free),
  };
}

/**
 * 1098 days, enough for three years whatever leap days fall in them. It also bounds the loop over
 * years in checkLeave.
 */
const MAX_DAYS = 3 * 366;

/**
 * Throws at the first rule broken and returns nothing otherwise. The length is checked before days
 * are counted, so a huge range is turned away early. It has to run before the new row is inserted,
 * or the request would collide with itself.
 */
function checkLeave(db: Database, account: Account, leave: NewLeave): void {
  const { starts_on, ends_on, half_day, type } = leave;
  // Dates are YYYY-MM-DD text, for which alphabetical order is also the order in time.
  if (ends_on < starts_on) throw failure(422, "The last day lies before the first one.");
  if (ends_on > addDays(starts_on, MAX_DAYS)) throw failure(422, "This is longer than three years.");
  if (half_day && starts_on !== ends_on) throw failure(422, "Only a single day can be halved.");
  const free = readHolidays(db, account);
  if (countWorkingDays(leave, free) === 0) throw failure(422, "Nobody works on these days anyway.");

  // Two periods meet when each starts no later than the other ends; sharing one day is enough.
  // Sickness may lie over vacation, but not over other sickness. Two halves pass only if they
  // differ: "am" against "am", or a half against a whole day, is a conflict.
  const other = listValid(db, account).find(
    (known) =>
      known.starts_on <= ends_on &&
      known.ends_on >= starts_on &&
      // Nobody plans an illness.
      !(type === "sick" && known.type !== "sick") &&
      // A morning and an afternoon don't meet.
      !(half_day && known.half_day && known.half_day !== half_day),
  );
  if (other) {
    throw failure(409, `You have asked for ${periodOf(other)} already.`);
  }
  if (type !== "vacation") return;
  // Each year is checked against its own allowance. Vacation from 2026-12-28 to 2027-01-05 needs 4
  // days of 2026 and, with New Year a holiday, 2 of 2027. The request isn't stored yet, so `left`
  // doesn't include it.
  for (let year = Number(starts_on.slice(0, 4)); year <= Number(ends_on.slice(0, 4)); year++) {
    const left = leaveBalance(db, account, year).vacation_left;
    if (countWorkingDays(leave, free, year) > left) {
      throw failure(422, `Of your vacation in ${year}, ${left} ${left === 1 ? "day is" : "days are"} left.`);
    }
  }
}

/**
 * The set merges equal days, so a single day is written once and without "to".
 */
const periodOf = ({ starts_on, ends_on }: Period) =>
  [...new Set([starts_on, ends_on])].map((day) => formatDay(day, "en-US")).join(" to ");

const targetOf = ({ id }: { id: string }): Target => ({ module: "manage", kind: "leave", id });

/**
 * By default tells the manager and HR of the account. Someone who is their own decider, such as a
 * member of HR, gets no notice about themselves.
 */
function tellDeciders(
  db: Database,
  account: Account,
  title: string,
  leave: NewLeave & { id: string },
  deciders = listDeciders(db, account.tenantId, account.id),
): void {
  const notice = { title, body: `${leave.type}, ${periodOf(leave)}`, target: targetOf(leave) };
  for (const { id } of deciders) if (id !== account.id) notify(db, id, notice);
}

export const requestLeave = (db: Database, account: Account, leave: NewLeave): string =>
  db.transaction(() => {
    // Check and insert share a transaction, so the balance that was checked is the one the row is
    // added to.
    checkLeave(db, account, leave);
    const id = newId("leave");
    db.run(
      `INSERT INTO hr_leave (id, tenant_id, account_id, type, starts_on, ends_on, half_day, note, status)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, 'pending')`,
      id,
      account.tenantId,
      account.id,
      leave.type,
      leave.starts_on,
      leave.ends_on,
      leave.half_day,
      leave.note,
    );
    tellDeciders(db, account, `${account.name} asks for time off`, { ...leave, id });
    return id;
  });

/**
 * Gives the row to its owner and its deciders. Others get the same 404 as for an unknown id. Being
 * let through here is no right to decide, so callers check that themselves.
 */
export function requireLeave(db: Database, account: Account, id: string): Row {
  const leave = db.get<Row>(`${LEAVE} AND l.id = ?`, account.tenantId, id);
  if (leave && (leave.account_id === account.id || canDecide(db, account, leave))) return leave;
  throw failure(404, "This request doesn't exist any more.");
}

export const decideLeave = (db: Database, account: Account, id: string, approve: boolean, note: string) =>
  db.transaction(() => {
    const leave = requireLeave(db, account, id);
    // Whoever gets past requireLeave without being a decider is the owner, which is why the
    // message speaks of your own time off.
    if (!canDecide(db, account, leave)) {
      throw failure(403, "Somebody else has to decide about your own time off.");
    }
    if (leave.status !== "pending") throw failure(409, `This request is ${leave.status} already.`);
    // Pairs of the status to store and the verb for the notice. Agreeing to a cancellation cancels
    // the time off; refusing it restores "approved", since it had been approved before.
    const [yes, no] = leave.is_cancelling
      ? ([
          ["cancelled", "cancelled"],
          ["approved", "didn't cancel"],
        ] as const)
      : ([
          ["approved", "approved"],
          ["declined", "declined"],
        ] as const);
    const [status, did] = approve ? yes : no;
    // The flag is cleared whichever way it goes, so a restored request can be put up for
    // cancelling again.
    db.run(
      "UPDATE hr_leave SET status = ?, decision_note = ?, is_cancelling = 0 WHERE id = ?",
      status,
      note,
      id,
    );
    // Who decides about their own request needs no notice of it.
    if (leave.account_id === account.id) return;
    const title = `${account.name} ${did} your time off, ${periodOf(leave)}`;
    notify(db, leave.account_id, { title, body: note, target: targetOf(leave) });
  });

export const cancelLeave = (db: Database, account: Account, id: string) =>
  db.transaction(() => {
    const leave = requireLeave(db, account, id);
    // requireLeave also lets deciders through, so ownership is checked separately.
    if (leave.account_id !== account.id) throw failure(403, "Only who asked for time off can cancel it.");
    if (leave.status !== "pending" && leave.status !== "approved") {
      throw failure(409, `This request is ${leave.status} already.`);
    }
    // Such a request is pending, so without this line it would reach the last update and be
    // cancelled without HR.
    if (leave.is_cancelling) throw failure(409, "HR has been asked to cancel this already.");
    // Today is taken in UTC, and the first day itself doesn't count as begun: time off from
    // 2026-06-01 can be cancelled outright on that day, and goes to HR from 2026-06-02.
    if (leave.status === "approved" && leave.starts_on < new Date().toISOString().slice(0, 10)) {
      // Pending still counts in the balance, so the days stay used until HR agrees.
      db.run(
        "UPDATE hr_leave SET status = 'pending', is_cancelling = 1, decision_note = ? WHERE id = ?",
        "It has begun: HR decides whether it is cancelled",
        id,
      );
      const title = `${account.name} wants to cancel time off that has begun`;
      // `leave` was read before the update and still has the old flag, so it is set here to pick
      // HR alone.
      const deciders = decidersOf(db, account, { ...leave, is_cancelling: 1 });
      tellDeciders(db, account, title, leave, deciders);
      return;
    }
    // Withdrawing a request that nobody has approved happens without a notice; the deciders hear
    // of it only when approved time off is dropped.
    db.run("UPDATE hr_leave SET status = 'cancelled' WHERE id = ?", id);
    if (leave.status === "approved")
      tellDeciders(db, account, `${account.name} doesn't take time off`, leave);
  });
