/*
 * Drives `askBeforeLoss` against a real git repository, with the test playing both the user and an
 * agent that writes files in the meantime. Each round starts the question, waits until the moment
 * is noted, writes files, says yes and collects what else is asked. The shared `questions` store
 * carries the prompts, so a round has to end before the next one begins.
 */
import { readdirSync } from "node:fs";
import path from "node:path";
import { expect, it, vi } from "vitest";
import { questions } from "../../app/notices/notices.ts";
import type { LostFiles } from "../../services/git/writtenSince.ts";
import { createRepository, writeFiles } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { askBeforeLoss } from "./ask.ts";

const workspace = await openTestWorkspace();

it("asks once more about what was written while the user read the question", async () => {
  const root = createRepository(workspace, "asked", { "a.txt": "a\n", "b.txt": "b\n", "c.txt": "c\n" });
  writeFiles(root, { "a.txt": "mine\n", "-new é.txt": "mine\n", "sub/own.txt": "mine\n" });
  const listMoments = () => readdirSync(path.join(root, ".git")).filter((name) => name.includes("asked"));
  const asked: string[] = [];
  const answer = async (value: boolean | null) => {
    await vi.waitFor(() => expect(questions.get()).toHaveLength(1));
    const [question] = questions.get();
    // "Really? All of it." is split into a title and the message "All of it."; the later question
    // keeps its file names in the message, so that part is preferred.
    asked.push(String(question?.message || question?.title));
    question?.answer(value);
  };
  /** Answers yes; an agent writes before the first answer. */
  const askWhile = async (files: Record<string, string>, lost: LostFiles = "both", names?: string[]) => {
    asked.length = 0;
    const agreed = askBeforeLoss("Really? All of it.", "Delete", root, lost, names);
    await vi.waitFor(() => expect(questions.get()).toHaveLength(1));
    // Only a write after the noted moment counts as news, so the files must wait for it.
    await vi.waitFor(() => expect(listMoments()).toHaveLength(1));
    // Times on disks have steps of some milliseconds.
    await new Promise((resolve) => setTimeout(resolve, 20));
    writeFiles(root, files);
    await answer(true);
    // `agreed` gives true when nothing new was found, while the wait gives undefined once a second
    // question is open.
    const more = await Promise.race([agreed, vi.waitFor(() => expect(questions.get()).toHaveLength(1))]);
    if (more !== true) await answer(true);
    expect(await agreed).toBe(true);
    return asked.slice(1);
  };
  // What was changed before the question doesn't count, though three files differ from the last
  // commit.
  expect(await askWhile({})).toEqual([]);
  expect(await askWhile({ "b.txt": "agent\n", "-agent é.txt": "agent\n" })).toEqual([
    "Changed since you were asked: b.txt, -agent é.txt.",
  ]);
  // `c.txt` is tracked, so it isn't lost where only new files go; `more.txt` below is the reverse
  // case.
  expect(await askWhile({ "c.txt": "agent\n" }, "new")).toEqual([]);
  expect(await askWhile({ "more.txt": "agent\n" }, "changed")).toEqual([]);
  expect(await askWhile({ "a.txt": "agent\n", "sub/agent.txt": "x\n" }, "new", ["sub/"])).toEqual([
    "Changed since you were asked: sub/agent.txt.",
  ]);
  // After a yes `askBeforeLoss` doesn't call `forgetMoment`, so listing what was written has to
  // clear the moment away too.
  expect(listMoments()).toEqual([]);
});
