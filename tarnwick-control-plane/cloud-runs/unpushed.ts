/** The work of a run that ends without its agent's word: stopped, or failed. */

import { messageOf } from "../../src/lib/messageOf.ts";
import type { Account } from "../accounts/accounts.ts";
import {
  mendRepositories,
  openWorkplace,
  placeOf,
  type RunEnvironment,
  type Site,
} from "../workplace/workspace.ts";
import { listUnpushed, readChanges } from "./changes.ts";
import { push, type Sender } from "./delivery.ts";
import type { RunDesk } from "./desk.ts";
import { nameSome, tellLeft } from "./left.ts";
import { workplaceOf } from "./prepare.ts";
import { createSender, taskTitle } from "./sender.ts";
import { type RunServices, reasonOf } from "./work.ts";

const LONGEST_WORK_MS = 5 * 60_000;

/** Nobody is asked: what can't go to the branch as it is stays in the run's files, and is named. */
export async function leaveWork(sender: Sender, desk: RunDesk, site: Site): Promise<void> {
  const left = await tellLeft(site, sender, desk);
  if (left.length > 0) desk.tell("left_behind", {}, nameSome(left));
  const problem = await push(sender, taskTitle(desk), false)
    .then((found) => found && reasonOf(found))
    .catch((error: unknown) => {
      site.signal.throwIfAborted();
      return desk.hide(messageOf(error));
    });
  desk.keep({ changes: await readChanges(sender) });
  if (problem) desk.tell("kept_unpushed", {}, `${nameSome(await listUnpushed(sender))}. ${problem}`);
}

/** In a sandbox of its own, since that of the work is closed. Somebody may wait for it: an outage is left to the next message. */
export async function pushLeft(
  { settings, ...others }: RunServices,
  account: Account,
  desk: RunDesk,
  chosen: RunEnvironment | null,
  folder: string,
): Promise<void> {
  const run = desk.run();
  if (!run.progress.isPrepared || !run.progress.work || run.request.mode === "ask") return;
  const services = { ...others, settings: { ...settings, pauses: { moment: [], outage: [] } } };
  const workplace = workplaceOf(run, chosen, folder);
  const signal = AbortSignal.timeout(LONGEST_WORK_MS);
  const sandbox = await openWorkplace(services, account, workplace, {});
  try {
    await mendRepositories(sandbox, workplace, signal);
    const place = placeOf(sandbox, workplace.repos[0]);
    const site = { sandbox, place, folder, secrets: workplace.environment?.secrets ?? [], signal };
    await leaveWork(createSender(services, account, desk, site), desk, site);
  } finally {
    await sandbox.close();
  }
}
