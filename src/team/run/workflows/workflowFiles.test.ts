/*
 * Runs the export and import of workflow files against a test control plane and a real folder on
 * disk. The control plane and its account last for all tests, while each test gets a new
 * workspace. Most tests save workflows through the client, write or change files, import, and then
 * compare what the cloud holds. The last one checks naming and parsing alone.
 */
import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../../../../tarnwick-control-plane/testing/testControlPlane.ts";
import { questions } from "../../../app/notices/notices.ts";
import { buildSettings } from "../../../lib/buildSettings.ts";
import { accountFromLogin } from "../../../services/account.ts";
import {
  startTestWorkspace,
  type TestWorkspace,
  writeFiles,
} from "../../../services/testing/localService.ts";
import { setWorkspaceRoot } from "../../../services/workspace/root.ts";
import { listWorkflows, patchWorkflow, saveWorkflow } from "../client.ts";
import {
  exportWorkflowFiles,
  importWorkflowFiles,
  parseWorkflowFile,
  serializeWorkflowFile,
  workflowSlug,
} from "./workflowFiles.ts";

let cloud: TestControlPlane;
let workspace: TestWorkspace;
let ada: TestAccount;
// The base address is set before the login is taken over, so that the client functions reach this
// control plane as the account just made.
beforeAll(async () => {
  cloud = await startTestControlPlane();
  buildSettings.controlPlaneBase = cloud.url;
  ada = await cloud.signUp("Ada");
  accountFromLogin({ access_token: ada.apiToken }, { email: ada.account.email });
});
beforeEach(async () => {
  workspace = await startTestWorkspace();
  setWorkspaceRoot(workspace.folder);
  // The control plane outlives the test, so workflows left by an earlier one are archived; they
  // would otherwise get files of their own and show up in minutesOf.
  for (const { id } of await listWorkflows()) await patchWorkflow(id, { status: "archived" });
  // Vitest runs a function returned from beforeEach as the cleanup after the test.
  return () => workspace.close();
});
afterAll(() => cloud.close());

/**
 * The smallest useful definition; the minutes serve as a mark that tells one version of a workflow
 * from another.
 */
const wait = (minutes: number) => ({
  trigger: { kind: "manual" as const },
  steps: [{ id: "wait_1", type: "wait" as const, minutes }],
});
/**
 * Keyed by the exact name, so two names that differ only in capitals stay apart. A first step
 * without minutes gives false.
 */
const minutesOf = async () =>
  Object.fromEntries(
    (await listWorkflows()).map(({ name, definition: { steps } }) => [
      name,
      "minutes" in (steps[0] ?? {}) && (steps[0] as { minutes: number }).minutes,
    ]),
  );

// Both names give the slug "weekly-report", so the second file gets "-2". On import the match must
// go by path and capitals, or the two would swap their steps.
test("saving and loading leaves each of two alike workflows its own steps", async () => {
  await saveWorkflow(null, { name: "Weekly report", definition: wait(1) });
  await saveWorkflow(null, { name: "weekly report", definition: wait(2) });
  await exportWorkflowFiles(await listWorkflows());
  const folder = path.join(workspace.folder, ".tarnwick/workflows");
  expect(readdirSync(folder).sort()).toEqual([
    "weekly-report-2.workflow.json",
    "weekly-report.workflow.json",
  ]);
  const text = readFileSync(path.join(folder, "weekly-report.workflow.json"), "utf8");
  expect(text).toMatch(
    /^{\n {2}"format": "tarnwick-workflow\/1",\n {2}"name": "Weekly report",\n {2}"definition"[\s\S]*}\n$/,
  );

  // The updated names follow the order of the files, where "weekly-report-2" comes ahead of
  // "weekly-report.workflow.json", hence the small letters first.
  const result = await importWorkflowFiles();
  expect(result).toMatchObject({ created: [], updated: ["weekly report", "Weekly report"], failed: [] });
  expect(await minutesOf()).toEqual({ "Weekly report": 1, "weekly report": 2 });
});

test("loading takes over what has changed in the files, and asks about what has changed in both", async () => {
  const { id } = await saveWorkflow(null, { name: "Launch", definition: wait(1) });
  await exportWorkflowFiles(await listWorkflows());
  // Only the draft changes here: the file still says 1 minute, as it did when it was noted. The
  // import therefore has nothing to take over, and 2 stays.
  await saveWorkflow(id, { name: "Launch", definition: wait(2) });
  await importWorkflowFiles();
  expect(await minutesOf()).toEqual({ Launch: 2 });

  // Now all three differ: 1 minute was noted at the export, the draft says 2 and the file 3. Only
  // the user can settle that.
  const file = { "launch.workflow.json": serializeWorkflowFile({ name: "Launch", definition: wait(3) }) };
  writeFiles(path.join(workspace.folder, ".tarnwick/workflows"), file);
  // The import can't be awaited at once, because it doesn't finish before its question is
  // answered. So the question is polled for, answered, and only then is the import handed back to
  // wait for.
  const answer = async (isSure: boolean) => {
    const loading = importWorkflowFiles();
    await expect.poll(() => questions.get()[0]?.title).toBe("Replace the draft of “Launch”?");
    questions.get()[0]?.answer(isSure || null);
    return loading;
  };
  expect((await answer(false)).failed).toMatchObject([{ error: "not loaded, the draft stays as it is" }]);
  expect(await minutesOf()).toEqual({ Launch: 2 });
  // On a computer that has never seen the file, nothing tells which of them is newer.
  setWorkspaceRoot(`${workspace.folder}/`);
  // The added slash names the same folder but gives another key for the noted text, so the file
  // counts as never seen. Under the old key the refusal has noted its text, and no question would
  // come.
  expect((await answer(true)).updated).toEqual(["Launch"]);
  expect(await minutesOf()).toEqual({ Launch: 3 });
});

test("a broken file fails alone; other files and folders don't count", async () => {
  const good = JSON.stringify({ format: "tarnwick-workflow/1", name: " New ", definition: wait(3) });
  // The broken file comes first to show that the next is still loaded. "notes.json" lacks the
  // ending, and "x.workflow.json" is a folder in spite of it.
  writeFiles(path.join(workspace.folder, ".tarnwick/workflows"), {
    "a.workflow.json": "{",
    "b.workflow.json": good,
    "notes.json": good,
    "x.workflow.json/y.txt": "",
  });
  expect(await importWorkflowFiles()).toEqual({
    created: ["New"],
    updated: [],
    failed: [{ path: ".tarnwick/workflows/a.workflow.json", error: "not valid JSON" }],
  });
});

// A workspace that has no workflow folder yet is a normal case and gives an empty result. A
// listing that fails for another reason must reach the caller, or it would look as if there were
// no files.
test("only a missing folder is an empty one", async () => {
  expect(await importWorkflowFiles()).toEqual({ created: [], updated: [], failed: [] });
  setWorkspaceRoot("/gone");
  await expect(importWorkflowFiles()).rejects.toThrow(/listTree failed/);
  setWorkspaceRoot("");
  await expect(exportWorkflowFiles([])).rejects.toThrow(/Open a folder first/);
});

test("names of files, and what a file must hold", () => {
  // Decomposing turns "é" into "e" and a separate accent, which becomes a hyphen inside a word and
  // drops off at its end. Names with nothing usable left become "workflow", and long ones are cut
  // at 60.
  expect(["Café", "Réunion", "日本", "a".repeat(70)].map(workflowSlug)).toEqual([
    "cafe",
    "re-union",
    "workflow",
    "a".repeat(60),
  ]);
  // Gives back a function, since expect can catch the error only when it makes the call itself.
  const read = (file: object) => () => parseWorkflowFile(JSON.stringify(file));
  const format = "tarnwick-workflow/1";
  expect(read({ format: "x" })).toThrow('missing "format": "tarnwick-workflow/1"');
  expect(read({ format, name: " " })).toThrow("missing a name");
  expect(read({ format, name: "a", definition: { trigger: {} } })).toThrow(/a trigger and a list of steps/);
});
