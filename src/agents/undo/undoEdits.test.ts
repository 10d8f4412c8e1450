// @vitest-environment jsdom
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { fileDiff } from "../../../tarnwick-orchestrator/agent/fileDiff.ts";
import { questions } from "../../app/notices/notices.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { planWayBack } from "../../services/orchestrator/index.ts";
import { createRepository, writeFiles } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { undoEdits } from "./undoEdits.ts";

const workspace = await openTestWorkspace();

it("keeps what was written while the user was asked", async () => {
  const root = createRepository(workspace, "asked", { "a.txt": "first\n" });
  const unified = fileDiff("a.txt", "first\n", "agent\n");
  const diff = { type: "diff", path: "a.txt", unified } as SessionEvent;
  writeFiles(root, { "a.txt": "mine\n" });
  const stop = questions.subscribe(() => {
    const [question] = questions.get();
    if (!question) return;
    writeFiles(root, { "a.txt": "mine, later\n" });
    question.answer("all");
  });
  const result = await undoEdits({ root, snapshot: "HEAD", events: [diff], title: "Before" });
  stop();
  expect(result).toMatchObject({ undone: [], failed: [{ path: "a.txt" }] });
  expect(readFileSync(path.join(root, "a.txt"), "utf8")).toBe("mine, later\n");
});

it("takes back an edit of lines that others had written since the snapshot", async () => {
  const text = (...own: string[]) => ["1", "2", "3", "4", "5", ...own, "6"].join("\n");
  const root = createRepository(workspace, "since", { "a.txt": text() });
  const unified = fileDiff("a.txt", text("mine", "too"), text("agent's", "too"));
  const diff = { type: "diff", path: "a.txt", unified } as SessionEvent;
  writeFiles(root, { "a.txt": text("agent's", "too") });
  const result = await undoEdits({ root, snapshot: "HEAD", events: [diff], title: "Before" });
  expect(result).toMatchObject({ undone: ["a.txt"], failed: [] });
  expect(readFileSync(path.join(root, "a.txt"), "utf8")).toBe(text("mine", "too"));
});

it("brings back files where folders came, and folders where files came, and takes that back", async () => {
  const root = createRepository(workspace, "swapped", { folder: "file\n", "dir/f": "f\n" });
  const keep = async (name: string) => {
    const [way] = await planWayBack(root, [{ path: name, changes: [] }]);
    return way?.from ?? null;
  };
  const [folder, inDir] = [await keep("folder"), await keep("dir/f")];
  execFileSync("sh", ["-c", "rm -r folder dir; mkdir folder; echo in > folder/in; echo file > dir"], {
    cwd: root,
  });
  const events = [
    { path: "dir", before: null, after: await keep("dir") },
    { path: "dir/f", before: inDir, after: null },
    { path: "folder", before: folder, after: null },
    { path: "folder/in", before: null, after: await keep("folder/in") },
  ].map((change) => ({ type: "diff", unified: "", ...change }) as SessionEvent);
  for (const list of [events, events.toReversed()]) {
    const result = await undoEdits({ root, snapshot: null, events: list, title: "Before" });
    expect(result?.failed).toEqual([]);
    expect(readFileSync(path.join(root, "folder"), "utf8")).toBe("file\n");
    expect(readFileSync(path.join(root, "dir/f"), "utf8")).toBe("f\n");
    await result?.takeBack();
    expect(readFileSync(path.join(root, "folder/in"), "utf8")).toBe("in\n");
    expect(readFileSync(path.join(root, "dir"), "utf8")).toBe("file\n");
  }
});
