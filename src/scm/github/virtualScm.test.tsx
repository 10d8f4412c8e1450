// @vitest-environment jsdom
import { configure, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterAll, beforeAll, expect, it } from "vitest";
import { WindowNotices } from "../../app/notices/WindowNotices.tsx";
import { openGitHubRemote, setGitHubHost, storeGitHubToken } from "../../services/github/index.ts";
import { readFile, writeFile } from "../../services/orchestrator/workspace.ts";
import { type FakeGitHub, startFakeGitHub } from "../../services/testing/fakeGitHub.ts";
import { sendJson } from "../../services/testing/httpServer.ts";
import { startTestWorkspace, type TestWorkspace } from "../../services/testing/localService.ts";
import { getWorkspaceRoot } from "../../services/workspace/root.ts";
import { OpenRemoteRepoModal } from "./OpenRemoteRepoModal.tsx";
import { VirtualScmPanel } from "./VirtualScmPanel.tsx";

// Gives the findBy queries and waitFor up to ten seconds, because what they wait for depends on
// requests to local servers.
configure({ asyncUtilTimeout: 10_000 });
let github: FakeGitHub;
let workspace: TestWorkspace;
// The tests share this server, workspace and stored token, and set the repositories they need
// themselves. The last test swaps the accepted tokens, so a test that relies on "good" has to
// stand before it.
beforeAll(async () => {
  workspace = await startTestWorkspace();
  github = await startFakeGitHub();
  github.tokens = { good: "ada" };
  setGitHubHost(github.host);
  await storeGitHubToken("good", "ada");
});
afterAll(() => Promise.all([github.close(), workspace.close()]));

it("commits edits to GitHub, but a colleague's commit comes in first", async () => {
  const user = userEvent.setup();
  // The test holds on to this object: changing it later plays the colleague's commit, and the last
  // check of the text reads the user's commit back out of it.
  const files: Record<string, string | Buffer> = { "a.txt": "one\ntwo\nthree\n" };
  github.repos = { "ada/engine": { branches: { main: files } } };
  const root = openGitHubRemote("ada", "engine");
  await readFile("a.txt", root);
  await writeFile("a.txt", "one\ntwo\ndrei\n", root);
  // Line one changes upstream after the user's edit to line three, but before the panel is
  // rendered. useUpstreamHead takes the first head it finds as the known one, so here only the
  // base of the pending change can show that the branch has moved.
  files["a.txt"] = "eins\ntwo\nthree\n";

  // Only now does the user look at source control.
  render(<VirtualScmPanel root={root} shown onOpenFile={() => {}} />);
  await screen.findByText("This branch has new commits upstream.");
  await user.type(screen.getByRole("textbox", { name: "Commit message" }), "Three");
  await user.click(screen.getByRole("button", { name: "Commit (1)" }));
  await screen.findByText(/The branch has new commits/);
  // The refused commit must leave the colleague's text untouched. The edit itself stays pending,
  // which is why the button still reads "Commit (1)" further down.
  expect(String(files["a.txt"])).toBe("eins\ntwo\nthree\n");
  await user.click(await screen.findByRole("button", { name: "Reload" }));
  // The button's disappearance is the sign that the reload has gone through, so the second commit
  // waits for it.
  await waitFor(() => expect(screen.queryByRole("button", { name: "Reload" })).toBeNull());
  await user.click(screen.getByRole("button", { name: "Commit (1)" }));
  await screen.findByText(/^Committed \w{7}\.$/);
  // Both changes survive: "eins" in line one from the colleague, "drei" in line three from the
  // user.
  expect(String(files["a.txt"])).toBe("eins\ntwo\ndrei\n");
  expect(screen.getByText("No staged changes.")).toBeTruthy();
});

it("brings a discarded change back, but not over a newer one", async () => {
  const user = userEvent.setup();
  github.repos = { "ada/loom": { branches: { main: { "a.txt": "one\n" } } } };
  const root = openGitHubRemote("ada", "loom");
  render(
    <>
      <VirtualScmPanel root={root} shown onOpenFile={() => {}} />
      <WindowNotices />
    </>,
  );
  // Reads through the workspace, so a pending edit counts: after the write this gives "two", and
  // after the discard the branch's own "one".
  const text = async () => (await readFile("a.txt", root)).content;
  // In the first round nothing is written after the discard, so Undo brings "two" back. In the
  // second, "three" is written in between, and Undo has to leave it alone. The second round reuses
  // the file and panel of the first.
  for (const [newer, expected] of [
    [null, "two\n"],
    ["three\n", "three\n"],
  ] as const) {
    await writeFile("a.txt", "two\n", root);
    await user.click(await screen.findByRole("button", { name: "Discard" }));
    expect(await text()).toBe("one\n");
    if (newer) await writeFile("a.txt", newer, root);
    await user.click(screen.getByRole("button", { name: "Undo" }));
    expect(await text()).toBe(expected);
  }
});

it("names the branch that it commits to", async () => {
  // As GitHub lists them.
  github.repos = {
    "ada/engine": { branches: { develop: { a: "" }, trunk: { a: "" } }, defaultBranch: "trunk" },
  };
  // No branch is given, so the panel has to find the default one. Since develop comes first in the
  // list and trunk is the default, a panel that just took the first entry would fail here.
  render(<VirtualScmPanel root={openGitHubRemote("ada", "engine")} shown onOpenFile={() => {}} />);
  await waitFor(() => expect(screen.getByRole("button", { name: /^Branch/ }).textContent).toBe("trunk"));
});

it("says so where GitHub has more branches than it lists, and switches to one of these by name", async () => {
  const user = userEvent.setup();
  // That makes 101 branches, b0 to b99 and then zoe, one more than a page of 100 can hold.
  const names = [...Array.from({ length: 100 }, (_, index) => `b${index}`), "zoe"];
  github.repos = {
    "ada/engine": {
      branches: Object.fromEntries(names.map((name) => [name, { a: "" }])),
      defaultBranch: "b0",
    },
  };
  render(
    <>
      <VirtualScmPanel root={openGitHubRemote("ada", "engine")} shown onOpenFile={() => {}} />
      <WindowNotices />
    </>,
  );
  await waitFor(() => expect(screen.getByRole("button", { name: /^Branch/ }).textContent).toBe("b0"));
  await user.click(screen.getByRole("button", { name: /^Branch/ }));
  await user.click(await screen.findByText("Another branch…"));
  await user.type(await screen.findByRole("textbox", { name: "Name of the branch" }), "zoe{Enter}");
  // The switch shows in the workspace root, which carries the branch after the @.
  await waitFor(() => expect(getWorkspaceRoot()).toBe("github://ada/engine@zoe"));
});

it("leads to the sign-in that an organization wants first", async () => {
  const user = userEvent.setup();
  const address = "https://github.com/orgs/acme/sso?authorization_request=A1";
  github.override = (request, response) => {
    // Only requests that concern this repository get the refusal; for others the override returns
    // undefined.
    if (!request.url.includes("/acme/secret")) return undefined;
    // The address travels only in this header. The body's message doesn't contain it, so a button
    // with that name proves that the header was read.
    response.setHeader("x-github-sso", `required; url=${address}`);
    return sendJson(response, 403, { message: "Resource protected by organization SAML enforcement." });
  };
  render(<OpenRemoteRepoModal onClose={() => {}} onOpened={() => {}} />);
  await user.type(screen.getByRole("textbox", { name: "Repository" }), "acme/secret{Enter}");
  await screen.findByRole("button", { name: address });
  // The server is shared, so the override has to go before the next test runs.
  github.override = undefined;
});

it("says that the sign-in has ended, and searches again once it is renewed", async () => {
  const user = userEvent.setup();
  github.repos = { "ada/engine": { branches: { main: { a: "" } } } };
  // The token stored so far is no longer accepted, which is how the sign-in ends for this test.
  github.tokens = { renewed: "ada" };
  render(<OpenRemoteRepoModal onClose={() => {}} onOpened={() => {}} />);
  await screen.findByText(/Your GitHub sign-in has ended/);
  await user.type(screen.getByRole("textbox", { name: "Repository" }), "engine");
  await screen.findByText(/GitHub rejected the token/);
  await user.type(screen.getByLabelText("Token"), "renewed{Enter}");
  // Nothing is typed into the search box after the new token, so these results can only come from
  // repeating the search for "engine".
  await screen.findByRole("region", { name: "Search results" });
  expect(screen.queryByText(/GitHub rejected the token/)).toBeNull();
});
