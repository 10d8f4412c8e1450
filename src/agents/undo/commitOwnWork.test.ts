// @vitest-environment jsdom
import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { DEFAULT_SETTINGS, saveSettings } from "../../services/settings/appSettings.ts";
import { createRepository, git } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import type { AgentSession } from "../types.ts";
import { commitOwnWork } from "./commitOwnWork.ts";
import { eventsOfCommand } from "./testing/agentCommand.ts";

const workspace = await openTestWorkspace();

it("doesn't commit that a file is gone without the place to which the agent has moved it", async () => {
  saveSettings({ ...DEFAULT_SETTINGS, commitMessageSource: "files" });
  const root = createRepository(workspace, "moved", { "logo.png": "\0first", "a.txt": "a\n" });
  const file = (name: string) => path.join(root, name);
  const command = "mv logo.png icon.png; echo agent > a.txt";
  const events = await eventsOfCommand(workspace, root, command);
  writeFileSync(file("icon.png"), "\0mine");
  const session = { id: "a", title: "Agent", events } as unknown as AgentSession;
  const done = await commitOwnWork(session, events, root, "commit");
  for (const name of ["icon.png", "logo.png"]) expect(done?.rest).toContain(name);
  expect(git(root, "show", "--format=", "--name-only", "--no-renames")).toBe("a.txt\n");
});
