// @vitest-environment jsdom
import { readFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { fileDiff } from "../../../tarnwick-orchestrator/agent/fileDiff.ts";
import { questions } from "../../app/notices/notices.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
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
