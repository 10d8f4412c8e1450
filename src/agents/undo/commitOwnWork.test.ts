// @vitest-environment jsdom
import { renameSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { ChangeRecorder } from "../../../tarnwick-orchestrator/changes/changeRecorder.ts";
import { KeptFiles } from "../../../tarnwick-orchestrator/changes/keptFiles.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { DEFAULT_SETTINGS, saveSettings } from "../../services/settings/appSettings.ts";
import { createRepository, git } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import type { AgentSession } from "../types.ts";
import { commitOwnWork } from "./commitOwnWork.ts";

const workspace = await openTestWorkspace();

it("doesn't commit that a file is gone without the place to which the agent has moved it", async () => {
  saveSettings({ ...DEFAULT_SETTINGS, commitMessageSource: "files" });
  const root = createRepository(workspace, "moved", { "logo.png": "\0first", "a.txt": "a\n" });
  const file = (name: string) => path.join(root, name);
  const home = path.join(workspace.folder, "home");
  const recorder = new ChangeRecorder(new KeptFiles(`${home}/kept-files`), `${home}/indexes`);
  const events: SessionEvent[] = [];
  const listener = {
    nameOf: (place: string) => path.relative(root, place),
    onDiff: (diff: object) => void events.push({ type: "diff", ...diff } as SessionEvent),
    onConflictEnded() {},
    onUnclear() {},
  };
  await recorder.during(root, {}, listener, async () => {
    renameSync(file("logo.png"), file("icon.png"));
    writeFileSync(file("a.txt"), "agent\n");
  });
  writeFileSync(file("icon.png"), "\0mine");
  const session = { id: "a", title: "Agent", events } as unknown as AgentSession;
  const done = await commitOwnWork(session, events, root, "commit");
  for (const name of ["icon.png", "logo.png"]) expect(done?.rest).toContain(name);
  expect(git(root, "show", "--format=", "--name-only", "--no-renames")).toBe("a.txt\n");
});
