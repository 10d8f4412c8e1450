// @vitest-environment jsdom
import { render, screen } from "@testing-library/react";
import { afterAll, beforeAll, test } from "vitest";
import {
  createRepository,
  git,
  startTestWorkspace,
  type TestWorkspace,
} from "../../services/testing/localService.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { setWorkspaceRoot } from "../../services/workspace/root.ts";
import { RunFooter } from "./RunFooter.tsx";

let workspace: TestWorkspace;
beforeAll(async () => {
  workspace = await startTestWorkspace();
});
afterAll(() => workspace.close());

test("names the branch that is checked out now, also where no list of sessions is shown", async () => {
  const root = createRepository(workspace, "shop", { "a.txt": "a\n" });
  setWorkspaceRoot(root);
  const usage = { used: 0, cap: 1, reserved: 0, pct: 0, estimated: false, parts: [] };
  render(<RunFooter usage={usage} folder={root} />);
  // Seeing the first branch before switching makes the later match an update of a mounted footer,
  // not its first reading.
  await screen.findByText("main");
  // The switch happens in the repository, behind the component's back. Nothing renders the footer
  // again from here, so the new name has to reach it through the change notice that follows.
  git(root, "switch", "-q", "-c", "fix");
  notifyWorkspaceChanged();
  // Gives the update far longer than the library's usual one second.
  await screen.findByText("fix", {}, { timeout: 60_000 });
});
