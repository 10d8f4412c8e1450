/** Who has a part in a pull request hears what others do with it. */
import { type Account, listMembers } from "../accounts/accounts.ts";
import { notify } from "../notifications/notifications.ts";
import type { Database } from "../shared/database.ts";
import { type Pull, pullCommentAuthors } from "./pulls.ts";
import { mayOpen, type Repository } from "./repositories.ts";

const SHOWN_LENGTH = 300;

/** `did` is what the account has done: "merged", "commented on". */
export function tellInvolved(
  db: Database,
  repository: Repository,
  pull: Pull,
  account: Account,
  did: string,
  text = "",
): void {
  const involved = new Set([pull.author_id, ...pullCommentAuthors(db, pull).values()]);
  for (const person of listMembers(db, account.tenantId)) {
    if (person.id === account.id || !involved.has(person.id) || !mayOpen(db, person.id, repository.id))
      continue;
    notify(db, person.id, {
      title: `${account.name} ${did} “${pull.title}”`,
      body: text.slice(0, SHOWN_LENGTH),
      target: { module: "core", kind: "pull", id: `${repository.id}/${pull.number}` },
    });
  }
}
