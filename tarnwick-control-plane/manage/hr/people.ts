/** What the workspace knows about its members besides their accounts. */
import type { HrPerson } from "../../../src/lib/manage/hr.ts";
import { type Account, findAccount, listMembers } from "../../accounts/accounts.ts";
import { membersWith } from "../../rights/roles.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";

/**
 * The profile goes with its account. If the manager's account is deleted, the profile stays and
 * loses its manager.
 */
export const peopleMigrations: Migrations = {
  group: "hr-people",
  steps: [
    `CREATE TABLE hr_profiles (
       account_id TEXT PRIMARY KEY REFERENCES accounts (id) ON DELETE CASCADE,
       title TEXT NOT NULL,
       department TEXT NOT NULL,
       location TEXT NOT NULL,
       manager_id TEXT REFERENCES accounts (id) ON DELETE SET NULL,
       vacation_days REAL NOT NULL
     );`,
  ],
};

/**
 * As read by profileOf, manager_id is null both when none was entered and when the manager has
 * left, so callers need no check of their own.
 */
export interface Profile {
  title: string;
  department: string;
  location: string;
  manager_id: string | null;
  /** For each year. */
  vacation_days: number;
}

/** Until HR has entered something. */
const NEW_PROFILE: Profile = {
  title: "",
  department: "",
  location: "",
  manager_id: null,
  vacation_days: 25,
};

/** Whoever has left manages nobody. */
export const profileOf = (db: Database, accountId: string): Profile =>
  db.get<Profile>(
    `SELECT p.title, p.department, p.location, m.id AS manager_id, p.vacation_days
     FROM hr_profiles p LEFT JOIN accounts m ON m.id = p.manager_id AND m.ended_at IS NULL WHERE p.account_id = ?`,
    accountId,
  ) ?? NEW_PROFILE;

/**
 * Replaces the whole row, so the caller has to pass each field, including unchanged ones. Both the
 * person and the manager are looked up among the tenant's members.
 */
export function saveProfile(db: Database, { tenantId }: Account, accountId: string, profile: Profile): void {
  const members = listMembers(db, tenantId).map(({ id }) => id);
  if (!members.includes(accountId)) throw failure(404, "This person isn't in the workspace any more.");
  if (profile.manager_id === accountId) throw failure(422, "Nobody is their own manager.");
  // A manager who isn't a member is dropped without an error, and the rest of the profile is still
  // saved.
  const managerId = profile.manager_id && members.includes(profile.manager_id) ? profile.manager_id : null;
  db.run(
    "INSERT OR REPLACE INTO hr_profiles VALUES (?, ?, ?, ?, ?, ?)",
    accountId,
    profile.title,
    profile.department,
    profile.location,
    managerId,
    profile.vacation_days,
  );
}

/**
 * Looks for the text in name, email, title and department, ignoring case. An empty search matches
 * everybody, since each string includes the empty one. The filter comes after the profiles are
 * read because title and department come from there.
 */
export function listHrPeople(db: Database, { tenantId }: Account, search = ""): HrPerson[] {
  const searched = search.trim().toLowerCase();
  return listMembers(db, tenantId)
    .map(({ id, name, email }) => {
      const { title, department, location, manager_id } = profileOf(db, id);
      return { user_id: id, name, email, title, department, location, manager_user_id: manager_id };
    })
    .filter(({ name, email, title, department }) =>
      [name, email, title, department].join(" ").toLowerCase().includes(searched),
    );
}

/** Who decides about somebody's time off: their manager and HR. */
export function listDeciders(db: Database, tenantId: string, accountId: string): Account[] {
  // Null for a manager who has left, so that HR alone decides then.
  const { manager_id } = profileOf(db, accountId);
  const hr = membersWith(db, tenantId, "hr");
  // A manager who is also in HR is already in that list and isn't added again; otherwise they
  // would get each notice twice. The result can include the person themselves if they are in HR.
  const manager = hr.some(({ id }) => id === manager_id) ? null : manager_id && findAccount(db, manager_id);
  return manager ? [manager, ...hr] : hr;
}
