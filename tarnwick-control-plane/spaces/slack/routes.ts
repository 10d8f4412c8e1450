/*
 * Lets owners start a Slack import from an uploaded file and see how far it is. The post answers
 * at once with the job's record, while the import itself runs as a job whose counts are read
 * through the list.
 */
import { z } from "zod";
import type { SlackImportJob } from "../../../src/lib/spaces/records.ts";
import type { App, Services } from "../../group.ts";
import type { JobRecord } from "../../jobs/jobs.ts";
import { requireOwner } from "../../rights/roles.ts";
import { audit } from "../../shared/audit.ts";
import { failure } from "../../shared/errors.ts";
import { valid } from "../../shared/validation.ts";
import { findUnsent, SPACES_FILES } from "../attachments.ts";
import { type ImportState, type ImportStats, importSlack, type SlackJob } from "./import.ts";

const NOTHING_YET: ImportStats = { messages: 0, channels: 0, matched_people: 0 };

/**
 * The result holds the final counts; until there is one, those saved last are shown, and zeros
 * before the first save.
 */
const toImport = ({ id, status, error, result, state }: JobRecord): SlackImportJob => ({
  id,
  status,
  stats: (result as ImportStats | null) ?? (state as ImportState | null)?.stats ?? NOTHING_YET,
  error,
});

export function mountSlackImport(app: App, services: Services): void {
  const { db, files, jobs } = services;
  // A failed import gives up its file as well, so another try needs a new upload.
  const run = async (job: SlackJob) => {
    try {
      return await importSlack(services, job);
    } finally {
      // Interrupted, it goes on with the file later.
      if (!job.signal.aborted) files.remove(job.input.fileId, SPACES_FILES);
    }
  };
  jobs.define("slack-import", run, { atOnce: 1 });

  app.get("/v1/spaces/imports", (c) => {
    requireOwner(c.var.account);
    return c.json({ imports: jobs.list("slack-import", c.var.account.tenantId).map(toImport) });
  });
  app.post("/v1/spaces/imports", valid("json", z.object({ file_id: z.string() })), (c) => {
    const { account } = c.var;
    // Looked up before the role is checked, because requireOwner throws and the upload of somebody
    // else would stay behind.
    const file = findUnsent(services, account, c.req.valid("json").file_id);
    // The export was uploaded for this alone.
    if (file && account.role !== "owner") files.remove(file.id, SPACES_FILES);
    requireOwner(account);
    // A file that wasn't found gets the same answer as one whose check isn't over.
    if (file?.status !== "clean") {
      throw failure(422, "Upload the export first, and wait until it was checked.");
    }
    audit(db, account, "imported", "a Slack workspace", file.name);
    const job = { accountId: account.id, tenantId: account.tenantId, input: { fileId: file.id } };
    return c.json(toImport(jobs.find(jobs.start("slack-import", job)) as JobRecord), 201);
  });
}
