// @vitest-environment jsdom
import path from "node:path";
import { render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterAll, beforeAll, expect, it } from "vitest";
import { setGitHubHost, storeGitHubToken } from "../../services/github/index.ts";
import { type FakeGitHub, startFakeGitHub } from "../../services/testing/fakeGitHub.ts";
import {
  createRepository,
  git,
  startTestWorkspace,
  type TestWorkspace,
} from "../../services/testing/localService.ts";
import { RepositoryPanel } from "../panel/RepositoryPanel.tsx";

let workspace: TestWorkspace;
let github: FakeGitHub;
// The stored token is one that the fake server knows, so the panel finds itself connected and
// offers to publish rather than to connect.
beforeAll(async () => {
  workspace = await startTestWorkspace();
  github = await startFakeGitHub();
  github.tokens = { good: "ada" };
  setGitHubHost(github.host);
  await storeGitHubToken("good", "ada");
});
afterAll(() => Promise.all([github.close(), workspace.close()]));

it("pushes at the next press when only the push was refused", async () => {
  const user = userEvent.setup();
  const root = createRepository(workspace, "fresh", { "a.txt": "1\n" });
  const served = path.join(workspace.folder, "served");
  // Sends pushes meant for the fake server to a local folder: “ada/fresh.git” there becomes
  // “served/ada/fresh.git”. Nothing exists at that place yet, so the first push is refused
  // although the repository was created.
  git(root, "config", "--global", `url.${served}/.pushInsteadOf`, `${github.url}/`);
  render(<RepositoryPanel root={root} shown onOpenFile={() => {}} />);
  await user.click(await screen.findByRole("button", { name: "Publish to GitHub" }));
  await user.click(await screen.findByRole("button", { name: "Publish" }));
  await screen.findAllByRole("alert");
  // The panel knows of the new remote.
  await screen.findByRole("button", { name: /^Remotes\s*1/ });

  // Now the push has somewhere to go. The dialog is still open, and its button should push without
  // creating the repository again.
  git(workspace.folder, "init", "-q", "--bare", path.join(served, "ada/fresh.git"));
  await user.click(screen.getByRole("button", { name: "Publish" }));
  await screen.findByText(/^Published:/);
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  // Asks the receiving repository itself, since the message and the closed dialog alone wouldn't
  // prove that the commit arrived.
  expect(git(path.join(served, "ada/fresh.git"), "ls-tree", "--name-only", "main")).toBe("a.txt\n");
});
