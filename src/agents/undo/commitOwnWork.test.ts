/*
 * Checks what gets committed of a session's work when its files have been moved. The tests make a
 * repository, let `eventsOfCommand` run shell commands there and record their events, change the
 * folder or undo in between, and hand the events to `commitOwnWork`. What was committed is read
 * back from git, and what was left out from `rest`. No user is passed, so files in doubt wait
 * without a question.
 */
import { renameSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { DEFAULT_SETTINGS, saveSettings } from "../../services/settings/appSettings.ts";
import { createRepository, git } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import type { AgentSession } from "../types.ts";
import { undoneEvents } from "./agentEdits.ts";
import { commitOwnWork } from "./commitOwnWork.ts";
import { eventsOfCommand } from "./testing/agentCommand.ts";
import { undoEdits } from "./undoEdits.ts";

const workspace = await openTestWorkspace();

it("doesn't commit that a file is gone without the place to which the agent has moved it", async () => {
  saveSettings({ ...DEFAULT_SETTINGS, commitMessageSource: "files" });
  const root = createRepository(workspace, "moved", { "logo.png": "\0first", "a.txt": "a\n" });
  const file = (name: string) => path.join(root, name);
  const command = "mv logo.png icon.png; echo agent > a.txt";
  const events = await eventsOfCommand(workspace, root, command);
  // The NUL byte makes git take the file for binary. As `icon.png` no longer holds what the agent
  // moved there, it is left out, and `logo.png` has to wait with it: else the commit would hold
  // the picture in neither place.
  writeFileSync(file("icon.png"), "\0mine");
  const session = { id: "a", title: "Agent", events } as unknown as AgentSession;
  const done = await commitOwnWork(session, events, root, "commit");
  for (const name of ["icon.png", "logo.png"]) expect(done?.rest).toContain(name);
  // Without `--no-renames`, git could fold a deletion and an addition into one renamed entry and
  // hide the old name.
  expect(git(root, "show", "--format=", "--name-only", "--no-renames")).toBe("a.txt\n");
});

it("doesn't commit that a file is gone when somebody has moved it on", async () => {
  const root = createRepository(workspace, "on", { "a.txt": "a\n" });
  const events = await eventsOfCommand(workspace, root, "mv a.txt b.txt");
  // Git now lists `c.txt`, which no event names, and not `b.txt`, so the move's new place can't be
  // committed.
  renameSync(path.join(root, "b.txt"), path.join(root, "c.txt"));
  const done = await commitOwnWork(
    { id: "a", title: "Agent", events } as AgentSession,
    events,
    root,
    "commit",
  );
  expect(done?.result).toBeNull();
  // In the order in which the command's changes were read.
  for (const name of ["a.txt", "b.txt"]) expect(done?.rest).toContain(name);
});

it("knows a moved file that was committed there, and came back by an undo", async () => {
  saveSettings({ ...DEFAULT_SETTINGS, commitMessageSource: "files" });
  const lines = (changed: Record<number, string> = {}) =>
    [1, 2, 3, 4, 5, 6, 7, 8, 9].map((line) => `${changed[line] ?? line}\n`).join("");
  const root = createRepository(workspace, "back", { "a.txt": lines() });
  const session = { id: "a", title: "Agent" } as AgentSession;
  const run = (command: string) => eventsOfCommand(workspace, root, command);
  const commit = () => commitOwnWork(session, session.events, root, "commit");
  session.events = await run("git mv a.txt b.txt; sed -i s/2/two/ b.txt");
  // Appended, not replaced: only both commands together lead from `a.txt` by way of `b.txt` to
  // `c.txt`.
  session.events = [...session.events, ...(await run("mv b.txt c.txt"))];
  await commit();
  expect(git(root, "ls-tree", "--name-only", "HEAD")).toBe("c.txt\n");
  const { events } = session;
  const undone = await undoEdits({ root, snapshot: null, events, title: "Before" });
  // The undo's own events have to follow, or the history would still end at `c.txt`.
  session.events = [...events, ...undoneEvents(events, undone?.undone ?? [])];
  session.events = [...session.events, ...(await run("sed -i s/8/eight/ a.txt"))];
  const done = await commit();
  expect(done?.rest).toBe("");
  // One commit has to add `a.txt` and remove `c.txt`, or the tree would list both.
  expect(git(root, "ls-tree", "--name-only", "HEAD")).toBe("a.txt\n");
  expect(git(root, "show", "HEAD:a.txt")).toBe(lines({ 8: "eight" }));
});
