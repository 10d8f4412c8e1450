// @vitest-environment jsdom

import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { AgentSession } from "../../agents/types.ts";
import { useWorkspaceRefresh } from "../../app/useWorkspaceRefresh.ts";
import { CommitChip } from "../../conversation/commit/CommitChip.tsx";
import { RepositoryPanel } from "../../scm/panel/RepositoryPanel.tsx";
import { readFile } from "../../services/orchestrator/index.ts";
import { createRepository, writeFiles } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { useRepositories } from "../../workbench/editor/useRepositories.ts";
import { FileExplorer } from "../../workbench/files/FileExplorer.tsx";

/**
 * Awaited at module level, so the workspace is there before a test body runs.
 */
const workspace = await openTestWorkspace();
// Only rows in sight are drawn.
for (const side of ["clientHeight", "clientWidth"])
  Object.defineProperty(HTMLElement.prototype, side, { value: 400 });
afterEach(cleanup);

/** A browser lets so many requests to one address be on their way; the others wait. */
const CONNECTIONS = 6;
/** As on a busy computer. */
const ANSWER_MS = 400;
/**
 * Longer than one answer but shorter than two: a single request is back after 400 ms, before the
 * next edit, while two in a row take 800 ms and reach into it.
 */
const EDIT_MS = 500;
const nothing = () => {};

/**
 * Names last.txt from the start, although the file is written only at the end. The commit button
 * is expected to read "Commit" before that and "Commit · 2 files" after it.
 */
const events = ["a.txt", "last.txt"].map((path) => ({ type: "diff", path, before: null, after: "some" }));

/**
 * Puts four readers of the same repository on one page, so that their requests add up. The
 * explorer and the letters share one refresh key; the repository panel and the commit chip get
 * none and have to notice changes themselves.
 */
function Views({ root }: { root: string }) {
  const changes = useWorkspaceRefresh(true);
  // The hook returns a lookup, which is then called with the same root. The keys of `letters` are
  // file paths.
  const letters = useRepositories(changes, root)(root).letters;
  return (
    <>
      <FileExplorer
        roots={[{ root, name: "busy" }]}
        refreshKey={changes}
        onOpen={nothing}
        onOpenFolder={nothing}
        onOpenTerminal={nothing}
        onAddFolder={nothing}
        onRemoveFolder={nothing}
      />
      <output data-testid="letters">{[...letters.keys()].join(" ")}</output>
      <RepositoryPanel root={root} shown onOpenFile={nothing} />
      <CommitChip
        listed={["a.txt"]}
        session={
          { id: "a", title: "Fix it", goal: "", events, workspaceRoot: root } as unknown as AgentSession
        }
      />
    </>
  );
}

test("files that change all the time keep no request of the user's waiting, and the last change is seen", async () => {
  const root = createRepository(workspace, "busy", { "a.txt": "a\n" });
  // Taken before the stub replaces it; otherwise the stub would call itself.
  const send = globalThis.fetch;
  let open = 0;
  let most = 0;
  vi.stubGlobal("fetch", async (...args: Parameters<typeof fetch>) => {
    // Raised before it is compared, so the request counts itself: with five on their way, the
    // sixth makes the peak 6.
    most = Math.max(most, ++open);
    try {
      await new Promise((resolve) => setTimeout(resolve, ANSWER_MS));
      return await send(...args);
    } finally {
      // Runs after a failed request as well. A count that stayed above zero would keep the wait
      // for quiet below from ending.
      open--;
    }
  });
  render(<Views root={root} />);
  await screen.findByRole("button", { name: "Commit" });
  // What is asked only once, at the start, comes in several steps.
  for (let quiet = 0; quiet < 10; quiet = open === 0 ? quiet + 1 : 0)
    await new Promise((resolve) => setTimeout(resolve, 100));

  // Leaves the burst of the first load out of the peak. Counting starts over once ten looks in a
  // row, 100 ms apart, have found no open request.
  most = 0;
  // About five seconds of steady edits, time enough for requests to pile up if each change started
  // new ones without waiting for the old.
  for (let count = 0; count < 10; count++) {
    writeFiles(root, { "a.txt": `${count}\n` });
    notifyWorkspaceChanged();
    await new Promise((resolve) => setTimeout(resolve, EDIT_MS));
  }
  // Stands for a request of the user's own. It passes through the same counting stub right after
  // the edits, so the limit checked next includes it.
  await readFile("a.txt", root);
  expect(most).toBeLessThanOrEqual(CONNECTIONS);

  // A new file instead of one more edit, so that its name shows whether a view has seen the last
  // change.
  writeFiles(root, { "last.txt": "last\n" });
  notifyWorkspaceChanged();
  // Tried again until all four views show the new file, for at most ten seconds, because each of
  // them may need several delayed answers.
  await vi.waitFor(() => {
    expect(screen.getByRole("treeitem", { name: /last\.txt/ })).toBeTruthy();
    expect(screen.getByTestId("letters").textContent).toContain("last.txt");
    expect(screen.getByRole("region", { name: "Repository" }).textContent).toContain("last.txt");
    expect(screen.getByRole("button", { name: "Commit · 2 files" })).toBeTruthy();
  }, 10_000);
});
