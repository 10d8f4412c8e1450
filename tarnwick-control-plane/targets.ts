/** Where each thing lies that a notice or an address can name. */
import { HTTPException } from "hono/http-exception";
import { z } from "zod";
import {
  isLocalKind,
  type LocalKind,
  TARGET_KINDS,
  type Target,
  type TargetPlace,
} from "../src/lib/target.ts";
import type { Account } from "./accounts/accounts.ts";
import { requireAgent } from "./agent-team/agents.ts";
import { requireReadableWish } from "./agent-team/tasks/tasks.ts";
import { requireRun as requireWorkflowRun } from "./agent-team/workflows/runs.ts";
import { requireWorkflow } from "./agent-team/workflows/workflows.ts";
import { requireAutomation } from "./automations/records.ts";
import { findMeeting, nextStart } from "./calendar/meetings.ts";
import { requireRun as requireCloudRun } from "./cloud-runs/records.ts";
import { requireBoard } from "./design/boards/boards.ts";
import { requireFlow } from "./design/flows/flows.ts";
import { requireDocument } from "./documents/records.ts";
import { requireFile } from "./drive/files.ts";
import { requireFolder } from "./drive/folders.ts";
import type { Group } from "./group.ts";
import { requirePull } from "./hosted-git/pulls.ts";
import { requireAddressed, requireRepository } from "./hosted-git/repositories.ts";
import { requireDashboard } from "./manage/dashboards/dashboards.ts";
import { requireObject } from "./manage/data/objects/objects.ts";
import { requireSource } from "./manage/data/sources/sources.ts";
import { requireSpend } from "./manage/finance/spend.ts";
import { requireChecklist } from "./manage/hr/checklists.ts";
import { requireLeave } from "./manage/hr/leave.ts";
import { requireArticle } from "./manage/it/articles.ts";
import { requireIssue } from "./manage/it/issues.ts";
import { requireIncident } from "./manage/observability/incidents.ts";
import { requireRun as requireProcessRun } from "./manage/ops/runs.ts";
import { requireDeal } from "./manage/sales/deals.ts";
import { foldersUpFrom } from "./rights/items.ts";
import type { Database } from "./shared/database.ts";
import { failure } from "./shared/errors.ts";
import { valid } from "./shared/validation.ts";
import { requireChannel } from "./spaces/channels.ts";
import { requirePresent } from "./spaces/messages.ts";
import { requireCourse } from "./varo/courses/courses.ts";

/** Fails when the thing is gone or the account may not see it; answers what it lies in, where a page needs that. */
type Find = (db: Database, account: Account, id: string) => TargetPlace | undefined;

/** For things that a page finds by their own id. */
const alone =
  (require: (db: Database, account: Account, id: string) => unknown): Find =>
  (db, account, id) => {
    // The result is dropped, since only a throw matters here: it passes through to the caller as
    // the refusal.
    require(db, account, id);
    return undefined;
  };

/**
 * The `Record` type makes a new kind that isn't local fail to compile until it has an entry here.
 * Local kinds have none, so callers must rule them out with `isLocalKind` before they index the
 * table.
 */
const FIND: Record<Exclude<Target["kind"], LocalKind>, Find> = {
  "cloud-run": alone(requireCloudRun),
  member: alone(requireAgent),
  task(db, account, id) {
    // Hands over the check for other things, so that reading a task can ask about them. Such a
    // question comes back through this same table.
    const reading = { db, mayOpen: (reader: Account, target: Target) => mayOpen(db, reader, target) };
    return { within: requireReadableWish(reading, account, id).agent_id };
  },
  workflow: alone(requireWorkflow),
  "workflow-run": (db, account, id) => ({ within: requireWorkflowRun(db, account, id).workflow_id }),
  board: alone(requireBoard),
  flow: alone(requireFlow),
  channel: alone(requireChannel),
  message(db, account, id) {
    // Ids arrive as text, but messages are looked up by number. Text such as `gone` becomes `NaN`
    // and has to end as a 404 like an unknown message.
    const { channel_id, thread_root_id } = requirePresent(db, account, Number(id));
    // A reply to message 7 answers thread "7". A message without a root counts as the start of its
    // own thread, so 9 answers "9".
    return { within: channel_id, thread: String(thread_root_id ?? id) };
  },
  event: (db, account, id) => ({ at: new Date(nextStart(findMeeting(db, account, id))).toISOString() }),
  folder: alone(requireFolder),
  file(db, account, id) {
    // Skips the first entry and takes the second as the folder. With no second entry the file has
    // no place to tell, and the route answers an empty object.
    const [, folder] = foldersUpFrom(db, requireFile(db, account, id));
    return folder ? { within: folder } : undefined;
  },
  document: alone(requireDocument),
  issue: (db, account, id) => ({ within: requireIssue(db, account, id).project_id }),
  article: (db, account, id) => ({ within: requireArticle(db, account, id).project_id }),
  deal: alone(requireDeal),
  "spend-request": (db, account, id) =>
    requireSpend(db, account, id).requester_id === account.id ? undefined : { within: "to_approve" },
  leave: alone(requireLeave),
  checklist: alone(requireChecklist),
  "process-run": alone(requireProcessRun),
  incident: alone(requireIncident),
  dashboard: alone(requireDashboard),
  "data-object": (db, account, id) => ({ within: requireObject(db, account, id).type.id }),
  "data-source": alone((db, { tenantId }, id) => requireSource(db, tenantId, id)),
  course: alone(requireCourse),
  /** Finds a repository by its id, or by the end of its address for cloning. */
  repository(db, account, id) {
    // `acme/site` gives a tenant and a slug, and is looked up by address. `r1` has no slash, so
    // `slug` is undefined and the whole text is taken as an id.
    const [tenant = "", slug] = id.split("/");
    const found = slug ? requireAddressed(db, account, tenant, slug) : requireRepository(db, account, id);
    // Answers the repository's own id, so that somebody who came by the address learns it.
    return { within: found.id };
  },
  pull(db, account, id) {
    const [repository = "", number] = id.split("/");
    // For `r1/12` the repository is required first, so an account that may not read it fails
    // before pull 12 is looked up.
    requirePull(db, requireRepository(db, account, repository), Number(number));
    return undefined;
  },
  automation: alone(requireAutomation),
};

/** Decides who may open a thing, and read a text that was copied out of it. What lies on somebody's computer isn't known here. */
export function mayOpen(db: Database, account: Account, { kind, id }: Target): boolean {
  if (isLocalKind(kind)) return true;
  try {
    // Runs the same lookup as the route and ignores the place, so the two can't disagree about who
    // may see a thing.
    FIND[kind](db, account, id);
    return true;
  } catch (error) {
    // A refusal such as 403 or 404 means no. Server errors and anything that isn't an
    // `HTTPException` are thrown on, so that a failing database isn't mistaken for a missing
    // right.
    if (error instanceof HTTPException && error.status < 500) return false;
    throw error;
  }
}

/**
 * Flattens the groups of kinds into one list for the query check. Local kinds are among them,
 * which is why the route still has to turn those away itself.
 */
const kinds = Object.values(TARGET_KINDS).flat() as Target["kind"][];
/**
 * The id is only limited in length, because its form depends on the kind: a number for a message,
 * `repository/number` for a pull, `tenant/slug` for a repository.
 */
const target = z.object({ kind: z.enum(kinds), id: z.string().max(200) });

export const targetsGroup: Group = {
  mount(app, { db }) {
    app.get("/v1/targets", valid("query", target), (c) => {
      const { kind, id } = c.req.valid("query");
      if (isLocalKind(kind))
        throw failure(404, "Conversations and the files of folders stay on their computer.");
      // Things without a place answer `{}`, so the client gets an object whenever the thing may be
      // seen. A refusal leaves as the exception that the lookup threw.
      return c.json(FIND[kind](db, c.var.account, id) ?? {});
    });
  },
};
