/*
 * Gives the list its two file actions along with their shared busy, error and info state. Both go
 * through one useAction, and each work function answers the sentence to show when it is done.
 */
import { useState } from "react";
import { useAction } from "../../../app/useAction.ts";
import type { CloudQuery } from "../../../app/useCloudQuery.ts";
import type { Workflow } from "../../../lib/agentTeam/records.ts";
import {
  exportWorkflowFiles,
  importWorkflowFiles,
  WORKFLOW_FOLDER,
  type WorkflowImportResult,
} from "./workflowFiles.ts";

/** Brings the workflows into the open folder and back. */
export function useWorkflowFiles({ data, reload }: CloudQuery<Workflow[]>) {
  const { busy, error, run: attempt } = useAction();
  const [info, setInfo] = useState("");
  // Clears the last message first, so it can't stand beside a new error. When the work throws,
  // setInfo isn't reached and info stays empty.
  const run = (work: () => Promise<string>) => {
    setInfo("");
    return attempt(async () => setInfo(await work()));
  };
  return {
    busy,
    info,
    error,
    save: () =>
      void run(async () => {
        const { length } = await exportWorkflowFiles(data ?? []);
        return length > 0
          ? `Saved ${length} workflow file(s) to ${WORKFLOW_FOLDER}. Commit them to review changes like code.`
          : "No workflows to save.";
      }),
    load: () =>
      void run(async () => {
        const result = await importWorkflowFiles();
        // Reloads before the message appears, so the list already shows the workflows that it
        // names.
        await reload();
        return importText(result);
      }),
  };
}

/**
 * Failures stand in the same sentence as successes, since one broken file doesn't stop the others.
 * Each file read ends up in one of the three lists, so no parts means that no file was found.
 */
function importText({ created, updated, failed }: WorkflowImportResult): string {
  const parts = [
    created.length > 0 && `created ${created.join(", ")}`,
    updated.length > 0 && `updated drafts of ${updated.join(", ")}`,
    ...failed.map(({ path, error }) => `${path}: ${error}`),
  ].filter(Boolean);
  return parts.length > 0
    ? `${parts.join("; ")}. Publish to put changes live.`
    : `No workflow files in ${WORKFLOW_FOLDER}.`;
}
