/** Workflows as files of the workspace, so that a team can review them like code. */
import { confirmAction } from "../../../app/notices/notices.ts";
import type { Workflow, WorkflowContent } from "../../../lib/agentTeam/records.ts";
import { isRecord } from "../../../lib/isRecord.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import { sameValue } from "../../../lib/sameValue.ts";
import { slug } from "../../../lib/slug.ts";
import { conflictIn } from "../../../services/controlPlane/client.ts";
import { createLocalStore } from "../../../services/localStore.ts";
import { isNotFound, listTree, readFile, writeFile } from "../../../services/orchestrator/workspace.ts";
import { getWorkspaceRoot } from "../../../services/workspace/root.ts";
import { listWorkflows, saveWorkflow } from "../client.ts";

export const WORKFLOW_FOLDER = ".tarnwick/workflows";
/**
 * Written into each file and compared exactly on reading; a file with any other value is refused.
 */
const WORKFLOW_FILE_FORMAT = "tarnwick-workflow/1";
const SUFFIX = ".workflow.json";
/**
 * An import takes at most this many files, in the order in which the folder lists them.
 */
const WORKFLOW_IMPORT_LIMIT = 100;
const MAX_NAME = 120;

/** "Café" gives "cafe". */
export const workflowSlug = (name: string): string =>
  slug(name.toLowerCase().normalize("NFKD"), "workflow", 60);

export function serializeWorkflowFile({
  name,
  description,
  definition,
}: Pick<Workflow, "name" | "description" | "definition">): string {
  // Fixed key order, indentation and a final line break keep the text the same for the same
  // content, so a diff shows only real changes. A description that is undefined is left out.
  return `${JSON.stringify({ format: WORKFLOW_FILE_FORMAT, name, description, definition }, null, 2)}\n`;
}

/**
 * Besides checking, this brings content into one form: the name trimmed and cut, a missing
 * description as "". changeDraft relies on that when it compares. The messages are short because
 * the import shows them behind the path of the file.
 */
export function parseWorkflowFile(text: string): Required<WorkflowContent> {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    throw new Error("not valid JSON");
  }
  // A file holding just null is valid JSON; the fallback makes it fail with the message about the
  // format instead of a TypeError.
  const { format, name, description, definition } = (value ?? {}) as Record<string, unknown>;
  if (format !== WORKFLOW_FILE_FORMAT) throw new Error(`missing "format": "${WORKFLOW_FILE_FORMAT}"`);
  if (typeof name !== "string" || !name.trim()) throw new Error("missing a name");
  const { trigger, steps } = (definition ?? {}) as Partial<WorkflowContent["definition"]>;
  if (!trigger || !Array.isArray(steps)) throw new Error("definition needs a trigger and a list of steps");
  return {
    name: name.trim().slice(0, MAX_NAME),
    description: typeof description === "string" ? description : "",
    definition: definition as WorkflowContent["definition"],
  };
}

/** Each active workflow with the file that it is written to. */
function filesOf(workflows: readonly Workflow[]): Map<string, Workflow> {
  const files = new Map<string, Workflow>();
  // Numbers go by the order of the list: of two workflows with the slug "weekly-report", the first
  // gets the plain name and the second "weekly-report-2". If the order changes, so may the paths,
  // which is why matchDrafts checks the name as well.
  for (const workflow of workflows.filter(({ status }) => status === "active")) {
    const base = workflowSlug(workflow.name);
    const pathOf = (name: string) => `${WORKFLOW_FOLDER}/${name}${SUFFIX}`;
    let path = pathOf(base);
    for (let number = 2; files.has(path); number++) path = pathOf(`${base}-${number}`);
    files.set(path, workflow);
  }
  return files;
}

function requireFolder(): void {
  if (!getWorkspaceRoot())
    throw new Error(`Open a folder first: workflows are kept in its ${WORKFLOW_FOLDER}.`);
}

/** What each file said when it was last written or loaded here: what it says otherwise since, was changed in it. */
const knownFiles = createLocalStore<Readonly<Record<string, string>>>({
  key: "tarnwick.workflowFiles",
  // Anything stored that isn't a record is dropped. Each file then counts as never seen, and the
  // user is asked wherever a matching draft differs from it.
  read: (stored) => (isRecord(stored) ? (stored as Record<string, string>) : {}),
});
/**
 * The root is part of the key, because each workspace has the same relative paths.
 */
const knownKey = (path: string) => `${getWorkspaceRoot()}/${path}`;
const noteFile = (path: string, text: string) =>
  knownFiles.set((known) => ({ ...known, [knownKey(path)]: text }));

/** Answers the files that were written. */
export async function exportWorkflowFiles(workflows: readonly Workflow[]): Promise<string[]> {
  requireFolder();
  const files = filesOf(workflows);
  for (const [path, workflow] of files) {
    const text = serializeWorkflowFile(workflow);
    await writeFile(path, text);
    // Noted only once the file is written. If a write fails, the export ends there; the files
    // before it stay written and noted.
    noteFile(path, text);
  }
  return [...files.keys()];
}

export interface WorkflowImportResult {
  created: string[];
  updated: string[];
  failed: { path: string; error: string }[];
}

interface ReadWorkflow {
  path: string;
  /**
   * The text exactly as read, kept beside the parsed content because noteFile stores it for the
   * next import.
   */
  text: string;
  content: Required<WorkflowContent>;
}

/** Takes over what has changed in the files. Changes drafts only; nothing is published. */
export async function importWorkflowFiles(): Promise<WorkflowImportResult> {
  requireFolder();
  const result: WorkflowImportResult = { created: [], updated: [], failed: [] };
  const paths = await listWorkflowFiles();
  if (paths.length === 0) return result;
  const files = filesOf(await listWorkflows());
  const read: ReadWorkflow[] = [];
  // Keeps a failure to its own file: it goes into the result, and the loop carries on with the
  // next one. Used for reading and again for saving.
  const attempt = async (path: string, work: () => Promise<void>) => {
    try {
      await work();
    } catch (error) {
      result.failed.push({ path, error: messageOf(error) });
    }
  };
  for (const path of paths) {
    await attempt(path, async () => {
      const text = (await readFile(path)).content;
      read.push({ path, text, content: parseWorkflowFile(text) });
    });
  }
  // Needs all files to be read first, since a file may only take a workflow that no other file has
  // a better claim to.
  const drafts = matchDrafts(read, files);
  for (const file of read) {
    const { path, text, content } = file;
    await attempt(path, async () => {
      const draft = drafts.get(path);
      if (draft) await changeDraft(draft, file);
      else await saveWorkflow(null, content);
      // Reached only when the save or changeDraft went through. Noting a file whose save failed
      // would make its change look already taken over next time.
      noteFile(path, text);
      // A draft that already agreed with its file is also listed as updated.
      (draft ? result.updated : result.created).push(content.name);
    });
  }
  return result;
}

/** What was changed in the window stays, unless the file says otherwise about the same: then the user decides. */
async function changeDraft(draft: Workflow, { path, text, content }: ReadWorkflow): Promise<void> {
  const known = knownFiles.get()[knownKey(path)];
  // Sent through the same form as the file, so that a missing description or spaces around the
  // name don't count as a difference.
  const now = parseWorkflowFile(serializeWorkflowFile(draft));
  if (sameValue(now, content)) return;
  // With a noted text, the save also gets what the file said before, and a conflict arises only
  // where both sides changed. Noted 1 minute, draft 2, file 1: the 2 stays. With 3 in the file it
  // is a conflict. Without a noted text any difference is one.
  const conflict =
    known === undefined ? { now, yours: content } : await joinDraft(draft, content, parseWorkflowFile(known));
  if (!conflict) return;
  const isSure = await confirmAction({
    title: `Replace the draft of “${draft.name}”?`,
    message: "It says something else than the file, and may have been changed here since.",
    confirmLabel: "Replace",
    cancelLabel: "Keep the draft",
  });
  // Passes on the draft's side of the conflict as the starting point, in the place where joinDraft
  // gives the noted text.
  if (isSure) return void (await saveWorkflow(draft.id, conflict.yours, conflict.now));
  // Noted although it was refused: the same text then counts as known, and the next import leaves
  // the draft alone without asking again, until the file changes.
  noteFile(path, text);
  // Thrown so that attempt lists the file under failed and the caller doesn't count it as updated.
  throw new Error("not loaded, the draft stays as it is");
}

/** Answers what the file and the draft say differently. */
const joinDraft = ({ id }: Workflow, content: WorkflowContent, read: WorkflowContent) =>
  saveWorkflow(id, content, read).then(
    () => undefined,
    (reason: unknown) => conflictIn<WorkflowContent>(reason) ?? Promise.reject(reason),
  );

async function listWorkflowFiles(): Promise<string[]> {
  try {
    const entries = await listTree(WORKFLOW_FOLDER);
    // A folder can carry the ending too, so the name alone isn't enough.
    const files = entries.filter(({ is_dir, name }) => !is_dir && name.endsWith(SUFFIX));
    return files.slice(0, WORKFLOW_IMPORT_LIMIT).map(({ path }) => path);
  } catch (error) {
    // Without the folder there is simply nothing to load; any other failure goes on to the caller.
    if (isNotFound(error)) return [];
    throw error;
  }
}

/**
 * Which workflow each file belongs to, by its name. Where several have it, the one that was written to this file
 * comes first, then the one with the same capital letters; no workflow belongs to two files.
 */
function matchDrafts(
  read: readonly ReadWorkflow[],
  files: ReadonlyMap<string, Workflow>,
): Map<string, Workflow> {
  const matches = new Map<string, Workflow>();
  // The workflows still free. Each match takes one out, which keeps two files from changing the
  // same draft.
  const left = new Set(files.values());
  const isNamed = (workflow: Workflow, name: string) => workflow.name.toLowerCase() === name.toLowerCase();
  const rules: ((file: ReadWorkflow, workflow: Workflow) => boolean)[] = [
    ({ path, content }, workflow) => files.get(path) === workflow && isNamed(workflow, content.name),
    ({ content }, workflow) => workflow.name === content.name,
    ({ content }, workflow) => isNamed(workflow, content.name),
  ];
  // Each rule goes over all the files before the next, weaker one starts. Taken file by file, a
  // loose match could claim a workflow that a later file names exactly. Files that no rule matches
  // are missing from the map and become new workflows.
  for (const rule of rules) {
    for (const file of read.filter(({ path }) => !matches.has(path))) {
      const workflow = [...left].find((one) => rule(file, one));
      if (!workflow) continue;
      matches.set(file.path, workflow);
      left.delete(workflow);
    }
  }
  return matches;
}
