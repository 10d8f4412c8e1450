/** What has to be done when somebody comes or goes. */
import type { ChecklistItem, ChecklistKind, OnboardingChecklist } from "../../../src/lib/manage/hr.ts";
import { type Account, listMembers } from "../../accounts/accounts.ts";
import { notify } from "../../notifications/notifications.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import { fileItItems } from "../it/checklistItems.ts";
import { readHolidays } from "./leave.ts";
import { profileOf } from "./people.ts";
import { addDays, nearestWorkingDay } from "./workingDays.ts";

/**
 * A deleted checklist takes its items along, and a deleted tenant its checklists. A deleted IT
 * issue only empties it_issue_id, so the item stays on the list. assignee_user_id has no foreign
 * key, so it can name an account that is gone.
 */
export const checklistMigrations: Migrations = {
  group: "hr-checklists",
  steps: [
    `CREATE TABLE hr_checklists (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       kind TEXT NOT NULL,
       subject_name TEXT NOT NULL,
       starts_on TEXT
     );
     CREATE TABLE hr_checklist_items (
       id TEXT PRIMARY KEY,
       checklist_id TEXT NOT NULL REFERENCES hr_checklists (id) ON DELETE CASCADE,
       title TEXT NOT NULL,
       done INTEGER NOT NULL DEFAULT 0,
       owner TEXT NOT NULL,
       it_issue_id TEXT REFERENCES it_issues (id) ON DELETE SET NULL,
       assignee_user_id TEXT,
       due_on TEXT
     );
     CREATE INDEX hr_checklist_items_by_checklist ON hr_checklist_items (checklist_id);`,
  ],
};

/** Whose it is, what, and how many days after the first or last day it is due. */
type Step = readonly [owner: "it" | "hr" | "manager", title: string, due: number];

/**
 * Negative numbers lie before the first or last day. The order here is also the order shown, since
 * items are inserted in turn and read back by rowid. `satisfies` makes the compiler demand a
 * template for each ChecklistKind.
 */
const TEMPLATES = {
  onboarding: [
    ["hr", "Have the contract signed", -7],
    ["it", "Prepare a computer", -2],
    ["it", "Create the accounts", -1],
    ["manager", "Plan the first week", -1],
    ["manager", "Introduce them to the team", 0],
    ["hr", "Go through time off and expenses", 1],
    ["manager", "Talk about the first month", 30],
  ],
  offboarding: [
    ["hr", "Confirm the last day in writing", -14],
    ["manager", "Hand their work over", -3],
    ["it", "Take back the computer and other devices", 0],
    ["it", "Close the accounts", 0],
    ["manager", "Talk about how it went", 0],
    ["hr", "Send the last papers", 7],
  ],
} satisfies Record<ChecklistKind, readonly Step[]>;

/**
 * Either the id or the name has to be there; with both, the member's own name is used. Without
 * starts_on the items get no due date.
 */
interface NewChecklist {
  kind: ChecklistKind;
  subject_user_id?: string | undefined;
  subject_name?: string | undefined;
  starts_on?: string | null | undefined;
}

/** What IT has to do becomes issues of its first project. */
export const startChecklist = (db: Database, account: Account, checklist: NewChecklist): string =>
  db.transaction(() => {
    const { kind, subject_user_id, starts_on = null } = checklist;
    // The search covers members of the caller's own tenant, so an id from another workspace ends
    // in the 404 below. Without an id nothing matches, and the typed name is used.
    const subject = listMembers(db, account.tenantId).find(({ id }) => id === subject_user_id);
    if (subject_user_id && !subject) throw failure(404, "This person isn't in the workspace any more.");
    // An empty name counts as missing, because the check below is for falsy values.
    const name = subject?.name ?? checklist.subject_name;
    if (!name) throw failure(422, "Say whom the checklist is for.");

    const id = newId("checklist");
    // The values are positional and have to follow the column order of hr_checklists.
    db.run("INSERT INTO hr_checklists VALUES (?, ?, ?, ?, ?)", id, account.tenantId, kind, name, starts_on);
    const free = readHolidays(db, account);
    // Falls back to whoever starts the checklist when the subject isn't a member, has no manager,
    // or has one who left, as profileOf gives null for the last two.
    const managerId = (subject && profileOf(db, subject.id).manager_id) ?? account.id;
    for (const [owner, title, due] of TEMPLATES[kind]) {
      // Tasks due up to the day itself move back to a working day, later ones move on, so that
      // neither slips to the wrong side. With a last day of Sunday 2026-03-01, offset 0 gives
      // Friday 2026-02-27, and offset 7 goes from Sunday 2026-03-08 to Monday 2026-03-09 if no
      // holiday is in the way. A null starts_on stays null.
      const dueOn = starts_on && nearestWorkingDay(addDays(starts_on, due), due > 0 ? 1 : -1, free);
      // IT items have no assignee; their link to a person runs through the issue.
      const assigneeId = { it: null, hr: account.id, manager: managerId }[owner];
      db.run(
        `INSERT INTO hr_checklist_items (id, checklist_id, title, owner, assignee_user_id, due_on)
         VALUES (?, ?, ?, ?, ?, ?)`,
        newId("item"),
        id,
        title,
        owner,
        assigneeId,
        dueOn,
      );
    }
    // Gets no checklist id and so has to find the items in the table, which is why it runs after
    // the inserts. Being in the same transaction, a failure here also takes back the checklist.
    fileItItems(db, account);
    // What HR has to do is assigned to the one who starts the checklist.
    if (managerId !== account.id) {
      // One notice covers the whole checklist, however many items the manager has in it.
      const title = `${account.name} gave you items of a checklist`;
      notify(db, managerId, {
        title,
        body: `${kind === "onboarding" ? "Onboarding" : "Offboarding"}: ${name}`,
        target: { module: "manage", kind: "checklist", id },
      });
    }
    return id;
  });

/** Newest first. Open is what has something left to do. */
export const listChecklists = (
  db: Database,
  { tenantId }: Account,
  onlyOpen: boolean,
): OnboardingChecklist[] =>
  db
    .all<{ id: string; kind: ChecklistKind; subject_name: string; starts_on: string | null }>(
      "SELECT id, kind, subject_name, starts_on FROM hr_checklists WHERE tenant_id = ? ORDER BY rowid DESC",
      tenantId,
    )
    .map((checklist) => ({
      ...checklist,
      items: db
        .all<Omit<ChecklistItem, "done"> & { done: number }>(
          `SELECT id, title, done, owner, it_issue_id, assignee_user_id, due_on FROM hr_checklist_items
           WHERE checklist_id = ? ORDER BY rowid`,
          checklist.id,
        )
        .map((item) => ({ ...item, done: item.done === 1 })),
    }))
    .filter(({ items }) => !onlyOpen || items.some(({ done }) => !done));

/**
 * An unknown id and one of another tenant give the same 404, so the answer doesn't reveal that the
 * checklist exists elsewhere.
 */
export function requireChecklist(db: Database, { tenantId }: Account, id: string): void {
  if (!db.get("SELECT 1 FROM hr_checklists WHERE id = ? AND tenant_id = ?", id, tenantId)) {
    throw failure(404, "This checklist doesn't exist any more.");
  }
}

/** `done`: what the item is to be, as somebody else may have ticked it already. */
export function toggleItem(
  db: Database,
  { tenantId }: Account,
  checklistId: string,
  itemId: string,
  done?: boolean,
): void {
  // With null, coalesce falls through to 1 - done and flips the item; with 0 or 1 it sets that
  // value, so sending true twice leaves it ticked. The subquery ties the item to both the
  // checklist and the tenant.
  const changed = db.run(
    `UPDATE hr_checklist_items SET done = coalesce(?, 1 - done) WHERE id = ? AND checklist_id =
       (SELECT id FROM hr_checklists WHERE id = ? AND tenant_id = ?)`,
    done === undefined ? null : Number(done),
    itemId,
    checklistId,
    tenantId,
  );
  // SQLite counts a matched row even if its value stays the same, so ticking a ticked item is no
  // error. Zero means that the item, checklist and tenant don't belong together.
  if (changed === 0) throw failure(404, "This checklist doesn't exist any more.");
}
