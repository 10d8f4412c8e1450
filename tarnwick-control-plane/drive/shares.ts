import type { Account } from "../accounts/accounts.ts";
import { endGiven, type Level, shareItem } from "../rights/items.ts";
import type { Database } from "../shared/database.ts";
import { endLinksInside } from "./links.ts";
import { endGivenInTrash } from "./trash.ts";

/**
 * Changes what a person may do with the item; null: nothing any more. What somebody gives others, by name or as a link,
 * ends with their own right to it. It doesn't come back with that.
 */
export function share(
  db: Database,
  giver: Account,
  itemId: string,
  personId: string,
  level: Level | null,
): void {
  const { tenantId } = giver;
  db.transaction(() => {
    shareItem(db, itemId, personId, level, giver.id);
    // Whoever loses such a right may have passed it on, too.
    while (endGiven(db, tenantId, itemId) || endGivenInTrash(db, tenantId));
    endLinksInside(db, tenantId, itemId);
  });
}
