// @vitest-environment jsdom
import { cleanup, configure, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterAll, afterEach, beforeAll, expect, it } from "vitest";
import { openGitHubRemote, setGitHubHost, storeGitHubToken } from "../../services/github/index.ts";
import { writeFile } from "../../services/orchestrator/workspace.ts";
import { type FakeGitHub, startFakeGitHub } from "../../services/testing/fakeGitHub.ts";
import { VirtualScmPanel } from "./VirtualScmPanel.tsx";

configure({ asyncUtilTimeout: 10_000 });
let github: FakeGitHub;
beforeAll(async () => {
  github = await startFakeGitHub();
  github.tokens = { good: "ada" };
  setGitHubHost(github.host);
  await storeGitHubToken("good", "ada");
});
afterAll(() => github.close());
afterEach(cleanup);

it("commits edits to GitHub, but not over a colleague's before the user has looked", async () => {
  const user = userEvent.setup();
  const files: Record<string, string | Buffer> = { "a.txt": "one" };
  github.repos = { "ada/engine": { branches: { main: files } } };
  const root = openGitHubRemote("ada", "engine");
  render(<VirtualScmPanel root={root} shown />);
  await waitFor(() => expect(github.requests.some(({ url }) => url.endsWith("/branches/main"))).toBe(true));
  await new Promise((resolve) => setTimeout(resolve, 100));
  await writeFile("a.txt", "mine", root);
  files["b.txt"] = "by a colleague";

  await user.type(screen.getByRole("textbox", { name: "Commit message" }), "Two");
  await user.click(await screen.findByRole("button", { name: "Commit (1)" }));
  await screen.findByText(/The branch has new commits/);
  expect([String(files["a.txt"]), screen.getByText("a.txt").textContent]).toEqual(["one", "a.txt"]);
  await user.click(await screen.findByRole("button", { name: "Reload" }));
  await waitFor(() => expect(screen.queryByRole("button", { name: "Reload" })).toBeNull());
  await user.click(screen.getByRole("button", { name: "Commit (1)" }));
  await screen.findByText(/^Committed \w{7}\.$/);
  expect(String(files["a.txt"])).toBe("mine");
  expect(screen.getByText("No staged changes.")).toBeTruthy();
});
