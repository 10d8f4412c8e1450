/** What a search has found for a task is told in its result only as long as it is open to everybody. */
import type { Services } from "../../group.ts";
import { everybodyIn } from "../../rights/items.ts";
import { isClosed } from "../../search/search.ts";
import type { Database } from "../../shared/database.ts";
import { startWork } from "./handOff.ts";
import { changeTask, partsOf, type Task, withStage } from "./tasks.ts";

export const tellsClosed = (db: Database, { id, tenant_id, found, alone }: Task): boolean =>
  found.some((text) => isClosed(db, everybodyIn(tenant_id), text)) ||
  (!alone && partsOf(db, id).some((part) => tellsClosed(db, part)));

/** Without what was found before, and without the parts that colleagues did: they may tell of it, too. */
export function writeAnew(services: Pick<Services, "db" | "jobs">, task: Task): void {
  const progress = withStage(task, "anew");
  changeTask(services.db, task.id, { result: null, found: [], phase: null, alone: true, progress });
  startWork(services, task);
}
