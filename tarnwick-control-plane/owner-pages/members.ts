/** Who belongs to the workspace, as its owner decides. */
import { type Account, listFormerMembers, listMembers } from "../accounts/accounts.ts";
import { listAutomations } from "../automations/records.ts";
import { pauseBookingPagesOf } from "../calendar/bookingPages.ts";
import { inheritMeetings, setGuestLeft } from "../calendar/meetings.ts";
import { inheritLibrary } from "../chat-library/items.ts";
import { unshareCanvasesOf } from "../cloud-runs/canvases.ts";
import { inheritAssets } from "../design/library/assets.ts";
import { removeLinksOf } from "../drive/links.ts";
import { inheritTrash } from "../drive/trash.ts";
import { environmentsLeftBy } from "../environments/records.ts";
import type { Services } from "../group.ts";
import { inheritRepositories } from "../hosted-git/repositories.ts";
import { removeSshKeysOf } from "../hosted-git/transfer/sshKeys.ts";
import { inheritDashboards } from "../manage/dashboards/dashboards.ts";
import { notify } from "../notifications/notifications.ts";
import { inheritItems } from "../rights/items.ts";
import { requireOwner, setRoles } from "../rights/roles.ts";
import { audit } from "../shared/audit.ts";
import type { Database } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";

/**
 * The narrow pick of services that ending an access needs: the database, the running jobs and the
 * live connections.
 */
type MemberServices = Pick<Services, "db" | "jobs" | "live">;

/**
 * Checks the caller first, then looks the id up among the members of the caller's own workspace.
 * An id from another workspace therefore ends in the same 404 as one that doesn't exist. The
 * owner's own account is refused too, so none of the callers can end it or make a password link
 * for it.
 */
export function requireMember({ db }: Pick<Services, "db">, owner: Account, id: string): Account {
  requireOwner(owner);
  const member = listMembers(db, owner.tenantId).find((one) => one.id === id);
  if (!member || member.role === "owner") throw failure(404, "There is no such member any more.");
  return member;
}

/**
 * Nothing that this person holds opens the workspace from now on. What they made stays; the owner looks after what they
 * had shared.
 */
export function endAccess(services: MemberServices, owner: Account, id: string): void {
  const { db, jobs, live } = services;
  const member = requireMember(services, owner, id);
  // One transaction for all steps, so that an account isn't left ended while part of its items
  // still belong to it.
  db.transaction(() => {
    // While the account still counts: what ends here is paid and told in its name.
    jobs.endWorkOf(id, `This ended with ${member.name}'s access.`);
    db.run("UPDATE accounts SET ended_at = ? WHERE id = ?", new Date().toISOString(), id);
    // The table names are fixed here, since SQL can't bind a table name as a parameter; the id is
    // bound.
    for (const table of ["tokens", "device_tickets", "password_links"])
      db.run(`DELETE FROM ${table} WHERE account_id = ?`, id);
    removeSshKeysOf(db, id);
    setGuestLeft(db, member, true);
    removeLinksOf(db, id);
    unshareCanvasesOf(db, id);
    pauseBookingPagesOf(db, id);
    // From here on, what the person owned goes over to the owner, who is passed along as the heir.
    inheritItems(db, id, owner);
    inheritTrash(db, id, owner);
    inheritDashboards(db, id, owner);
    inheritRepositories(db, id, owner);
    inheritLibrary(db, id, owner);
    inheritAssets(db, id, owner);
    tellWhatIsLeft(db, owner, member);
    setRoles(db, id, []);
    audit(db, owner, "ended", `the access of ${member.name}`);
  });
  // After the transaction, so that the recheck meets the tokens as already deleted.
  live.recheckAll();
}

/** What somebody outside waits for, and what nobody else sees end. */
function tellWhatIsLeft(db: Database, owner: Account, member: Account): void {
  const meetings = inheritMeetings(db, member.id, owner);
  // Read before the update below, which switches them off: afterwards the filter would find none
  // to name in the notice.
  const automations = listAutomations(db, member).filter(({ enabled }) => enabled);
  // Should they come back, they decide themselves which of them go on.
  db.run("UPDATE automations SET enabled = 0 WHERE account_id = ?", member.id);
  const environments = environmentsLeftBy(db, member.id);
  // An empty list yields false, which the filter drops. With no meetings, two automations and no
  // environments, the body is the one sentence about automations.
  const parts = [
    meetings.length > 0 && `Meetings with guests, now on your calendar: ${meetings.join(", ")}.`,
    automations.length > 0 &&
      `Automations that don't run any more: ${automations.map(({ name }) => name).join(", ")}.`,
    environments.length > 0 &&
      `Cloud environments that get no credentials until you have looked at their commands and saved them: ${environments.join(", ")}.`,
  ].filter(Boolean);
  // Whoever leaves nothing of this kind behind causes no notice.
  if (parts.length > 0) notify(db, owner.id, { title: `${member.name} has left`, body: parts.join(" ") });
}

/** With their old password; roles are given anew. */
export function restoreAccess({ db }: Pick<Services, "db">, owner: Account, id: string): void {
  requireOwner(owner);
  const person = listFormerMembers(db, owner.tenantId).find((one) => one.id === id);
  if (!person) throw failure(404, "This person isn't among those who have left.");
  db.transaction(() => {
    // Clears the end date and nothing else: the tokens, device tickets and password links that
    // were deleted don't come back, and automations stay off.
    db.run("UPDATE accounts SET ended_at = NULL WHERE id = ?", id);
    // Undoes the mark that endAccess set with true.
    setGuestLeft(db, person, false);
  });
  audit(db, owner, "let", `${person.name} back in`);
}
