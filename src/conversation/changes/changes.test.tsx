// @vitest-environment jsdom
import { existsSync, readFileSync, rmSync } from "node:fs";
import path from "node:path";
import { render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { useState } from "react";
import { beforeAll, expect, it } from "vitest";
import { fileDiff } from "../../../tarnwick-orchestrator/agent/fileDiff.ts";
import type { AgentSession } from "../../agents/types.ts";
import { questions, toasts } from "../../app/notices/notices.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { createCheckpoint } from "../../services/git/checkpoints.ts";
import { loadSettings, saveSettings } from "../../services/settings/appSettings.ts";
import { createRepository, writeFiles } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { buildThreadRows } from "../rows/buildThreadRows.ts";
import { ThreadActionsContext } from "../state/threadActions.ts";
import { ChangedFilesCard } from "./ChangedFilesCard.tsx";
import { changedFilesOfRows } from "./changedFiles.ts";

/**
 * One workspace serves all tests here, opened before the first of them is registered. The tests
 * keep apart by giving `createRepository` a name of their own.
 */
const workspace = await openTestWorkspace();
// Answers the first waiting question with yes whenever the list of questions changes. `undoFiles`
// goes on only after a confirmation, and the tests click nothing but the card's own button.
beforeAll(() => {
  questions.subscribe(() => questions.get()[0]?.answer(true));
});

/** What the agent's tools report when they write files. */
function write(root: string, files: Record<string, string>): SessionEvent[] {
  // Each file gives three events: the call, the diff and the result. The index makes their ids and
  // times, so the second file gets `c1`, `d1` and `r1`, one millisecond after the first.
  return Object.entries(files).flatMap(([file, after], index) => {
    const target = path.join(root, file);
    // Has to be read before `writeFiles` replaces the content. Null stands for a file that wasn't
    // there, which is what lets the diff tell a creation from an edit.
    const before = existsSync(target) ? readFileSync(target, "utf8") : null;
    writeFiles(root, { [file]: after });
    const base = { session_id: "s", agent_id: "main", at: new Date(index).toISOString() };
    return [
      { ...base, id: `c${index}`, type: "tool_call", tool: "write_file", args: { path: file } },
      { ...base, id: `d${index}`, type: "diff", path: file, unified: fileDiff(file, before, after) },
      { ...base, id: `r${index}`, type: "tool_result", tool: "write_file", ok: true, output: "" },
    ] as SessionEvent[];
  });
}

/**
 * Stands in for the application around the card: it keeps the marks that the card sets and hands
 * them back within the session, so that a click shows its effect on the next render.
 */
function Card({ events, root, checkpoint }: { events: SessionEvent[]; root: string; checkpoint: string }) {
  const [marks, setMarks] = useState<Pick<AgentSession, "reviewed" | "reverted">>({});
  const session = {
    id: "a",
    title: "A",
    goal: "",
    events,
    checkpoints: [checkpoint],
    ...marks,
  } as AgentSession;
  // Merges into one of the two kinds of marks and leaves the other alone. It builds on the last
  // state rather than on `marks`, so that two calls in a row don't lose the first one's changes.
  const merge = (key: keyof typeof marks) => (changes: object) =>
    setMarks((last) => ({ ...last, [key]: { ...last[key], ...changes } }));
  return (
    <ThreadActionsContext
      value={{ openFile: () => {}, check: async () => {}, resolveCard: async () => true }}
    >
      <ChangedFilesCard
        files={changedFilesOfRows(buildThreadRows(events).rows)}
        root={root}
        session={session}
        onSetReviewed={merge("reviewed")}
        onSetReverted={merge("reverted")}
      />
    </ThreadActionsContext>
  );
}

it("undoes the agent's work and keeps the user's own", async () => {
  const root = createRepository(workspace, "undo", { "a.txt": "a\n" });
  // The user's own work, which no commit holds: an edit of a committed file and a file that git
  // doesn't know yet.
  writeFiles(root, { "a.txt": "a, edited\n", "notes.txt": "my notes\n" });
  // Taken after the user's edits and before the agent's, so that it holds exactly the state to
  // which the undo has to return.
  const checkpoint = (await createCheckpoint("undo", root))?.ref ?? "";
  const events = write(root, { "a.txt": "agent\n", "notes.txt": "agent\n", "new/b.txt": "agent\n" });
  render(<Card events={events} root={root} checkpoint={checkpoint} />);
  await userEvent.click(screen.getByRole("button", { name: /3 files changed/ }));
  // The agent wrote three files, but only `new/b.txt` didn't exist before. The other two had
  // content to compare with and don't count as new.
  expect(screen.getAllByText("New")).toHaveLength(1);
  await userEvent.click(screen.getByRole("button", { name: "Undo" }));
  // Undone files leave the list, and with the last of them the card's heading goes too.
  await waitFor(() => expect(screen.queryByText(/changed/)).toBeNull());
  expect(readFileSync(path.join(root, "a.txt"), "utf8")).toBe("a, edited\n");
  expect(readFileSync(path.join(root, "notes.txt"), "utf8")).toBe("my notes\n");
  expect(existsSync(path.join(root, "new/b.txt"))).toBe(false);
});

it("names the files that could not be undone, and keeps them", async () => {
  const root = createRepository(workspace, "partly", { "a.txt": "a\n" });
  // Written after the repository was made and never committed, so `HEAD`, which is the checkpoint
  // here, has no copy of it.
  writeFiles(root, { "big.bin": "x" });
  const events = write(root, { "a.txt": "agent\n", "big.bin": "agent" });
  // The user writes over the agent's text. The edit can no longer be taken out of the file as it
  // stands, and there is no earlier copy to fall back on.
  writeFiles(root, { "big.bin": "mine" });
  render(<Card events={events} root={root} checkpoint="HEAD" />);
  await userEvent.click(screen.getByRole("button", { name: "Undo" }));
  // Of the two files, `a.txt` was undone and left the list; `big.bin` failed, got no mark and
  // stays.
  await screen.findByText("1 file changed");
  expect(toasts.get().map(({ text }) => text)).toContainEqual(
    expect.stringMatching(/^Could not undo big\.bin\. .*no snapshot/),
  );
  expect(readFileSync(path.join(root, "big.bin"), "utf8")).toBe("mine");
  rmSync(path.join(root, "big.bin"));
});

it("says why the result of a merge stays", async () => {
  const root = createRepository(workspace, "merged", { "a.txt": "in conflict\n" });
  // Only the diff event gets the two extra fields. Together with the `conflict_ended` event for
  // the same path they make the edit count as the resolution of a conflict, which the undo leaves
  // in place.
  const events = write(root, { "a.txt": "resolved\n" }).map((event) =>
    event.type === "diff" ? { ...event, before: "1", after: "2" } : event,
  );
  const ended = { type: "conflict_ended", path: "a.txt", conflict: "1", order: 1 } as SessionEvent;
  render(<Card events={[...events, ended]} root={root} checkpoint="HEAD" />);
  await userEvent.click(screen.getByRole("button", { name: "Undo" }));
  await waitFor(() => expect(toasts.get().at(-1)?.text).toMatch(/resolved a conflict in a\.txt/));
  expect(readFileSync(path.join(root, "a.txt"), "utf8")).toBe("resolved\n");
});

it("ticks files off, as the settings say", async () => {
  const root = createRepository(workspace, "review", { "a.txt": "a\n" });
  const events = write(root, { "a.txt": "b\n", "c.txt": "c\n" });
  const { rerender } = render(<Card events={events} root={root} checkpoint="HEAD" />);
  await userEvent.click(screen.getByRole("button", { name: /2 files changed/ }));
  // Marks the file with its present counts, `1/1` for one line replaced, which leaves only `c.txt`
  // to review.
  await userEvent.click(screen.getByRole("button", { name: "a.txt reviewed" }));
  expect(screen.getByText("1 file changed")).toBeTruthy();
  // A second edit of the same file adds to its counts, which grow from `1/1` to `2/2`. The stored
  // mark no longer matches, so the file has to be reviewed again and the heading is back at two.
  const again = [...events, ...write(root, { "a.txt": "c\n" })];
  rerender(<Card events={again} root={root} checkpoint="HEAD" />);
  expect(screen.getByText("2 files changed")).toBeTruthy();
  await userEvent.click(screen.getByRole("button", { name: "Reviewed" }));
  expect(screen.getByText("All 2 files reviewed")).toBeTruthy();
  // Saved while the card is on screen: it has to follow the setting without being rendered anew by
  // the test.
  saveSettings({ ...loadSettings(), changesBar: "hide-when-reviewed" });
  await waitFor(() => expect(screen.queryByText(/reviewed/)).toBeNull());
});
