/** Whatever a request leaves out of a conversation, the agent can still read. */
import { randomUUID } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, expect, test } from "vitest";
import { dice } from "../../system/testing/dice.ts";
import { messageText, messageTokens, userMessage } from "../model/conversation.ts";
import type { ModelBody, ScriptedReply } from "../testing/scriptedModel.ts";
import { type ScriptedService, startScriptedService } from "../testing/scriptedService.ts";
import { ofType } from "../testing/testService.ts";
import { compactConversation, cutTexts } from "./compaction.ts";
import { applyStep, emptyHistory, type HistoryState } from "./history.ts";
import { longTexts } from "./longTexts.ts";

let service: ScriptedService | null = null;
/**
 * Shared by the tests that call longTexts directly. It may be deleted at any time between them, as
 * keep creates the folder again before it writes.
 */
const folder = mkdtempSync(path.join(tmpdir(), "texts-"));
afterEach(async () => {
  await service?.stop();
  service = null;
  rmSync(folder, { recursive: true, force: true });
});

const FATAL = "FATAL disk full on node 7";
/**
 * The one line that matters stands in the middle of over 600,000 characters, because a shortened
 * text keeps its beginning and end.
 */
const LOG = Array.from({ length: 9000 }, (_, line) =>
  line === 4500
    ? FATAL
    : `2027-01-01T10:${line % 60}:00 INFO request ${line} answered in ${line % 97} ms, all is well`,
).join("\n");

/** Looks for the word in the file that the conversation names. */
function searchLog({ messages }: ModelBody): ScriptedReply {
  // Only the last message counts as a find. The word may also stand in an earlier one, such as the
  // shell command of the last test, and that would prove nothing about reading the file.
  const last = JSON.stringify(messages.at(-1));
  if (last.includes(FATAL)) return { text: `Yes: ${FATAL}` };
  const name = /\/conversation\/\w+\.txt/.exec(JSON.stringify(messages))?.[0];
  return name ? { calls: [["grep", { pattern: "FATAL", path: name }]] } : { text: "No error." };
}

test.each([16_000, 200_000])("one line of a long pasted log is found in a window of %i", async (size) => {
  service = await startScriptedService((body) => searchLog(body));
  const { client, folders, model } = service;
  const options = { permission: "default-approvals" as const, context_size: size };
  const id = await client.createSession(`Is there an error in this log?\n${LOG}`, folders.root, options);
  const events = await client.finish(id);
  expect(ofType(events, "agent_completed").at(-1)?.summary).toBe(`Yes: ${FATAL}`);
  expect(ofType(events, "intent").map(({ text }) => text)).toEqual([
    expect.stringMatching(/^Your message is too long/),
  ]);
  // Reading a kept text must not need the user's permission. The two requests are the one that
  // calls grep and the one that answers.
  expect(ofType(events, "confirm_request")).toEqual([]);
  expect(model.requests).toHaveLength(2);

  const copy = randomUUID();
  const at = (session: string, call: string) => `/v1/orchestrator/sessions/${session}/${call}`;
  await client.send(at(id, "copy"), { id: copy });
  // With the first session's folder gone, the copy can find the line only in its own files,
  // although the name in its messages was written for the other session.
  rmSync(path.join(folders.data, "sessions", id), { recursive: true });
  const goOn = { message: "Look once more", model_class: "test-model", spend_chunk_usd: 0, ...options };
  await client.json(at(copy, "continue"), goOn);
  const again = await client.finish(copy);
  expect(ofType(again, "agent_completed").at(-1)?.summary).toBe(`Yes: ${FATAL}`);
});

/** All that an agent can read from here on: what the conversation holds, and the files that are named there. */
function withinReach(state: HistoryState): Set<string> {
  // Kept texts can name each other, so files already read are skipped; otherwise two that do would
  // be followed without end.
  const read = new Set<string>();
  const marks = new Set<string>();
  const look = (text: string): void => {
    for (const [mark] of text.matchAll(/\b[ur]\d+x\d+\b/g)) marks.add(mark);
    for (const [, name = ""] of text.matchAll(/\/conversation\/(\w+\.txt)/g)) {
      if (read.has(name)) continue;
      read.add(name);
      look(readFileSync(path.join(longTexts(folder).folder, name), "utf8"));
    }
  };
  look(state.entries.map(messageText).join("\n"));
  return marks;
}

test("in long conversations of any kind, every line that was said or seen stays in reach", async () => {
  const texts = longTexts(folder);
  let requests = 0;
  let tooLong = 0;
  for (let seed = 1; seed <= 300; seed++) {
    const { next, below } = dice(seed);
    // Small windows come up more often, since they overflow within fewer steps.
    const window = [8000, 8000, 8000, 16_000, 16_000, 16_000, 32_000, 128_000][below(8)] as number;
    const state = emptyHistory();
    const all: string[] = [];
    const lines = (kind: string) => {
      // Mostly up to 12 lines, sometimes far more: in a window of 8000 up to 200, or up to 2000,
      // which is over 50,000 characters in one text.
      const most = next() < 0.1 ? window / 4 : next() < 0.3 ? window / 40 : 12;
      // The count of earlier marks makes each one unique: after a first text with u0x0 to u0x2,
      // the next begins at r3x0 or u3x0.
      const made = Array.from({ length: 1 + below(most) }, (_, line) => `${kind}${all.length}x${line}`);
      all.push(...made);
      return made.map((mark) => `${mark} some words of a line`).join("\n");
    };
    const size = (from = 0) =>
      state.entries.slice(from).reduce((sum, entry) => sum + messageTokens(entry), 0);
    // Of 8000 tokens 6800 may be used. The check below allows 5 percent more, 7140, which still
    // fits the window.
    const limit = window * 0.85;
    let tokens = 0;
    for (let step = 0; step < 30; step++) {
      const known = state.entries.length;
      if (step === 0 || next() < 0.3) {
        const words = lines("u");
        if (step > 0) applyStep(state, { add: [{ role: "assistant", content: "Done." }] });
        applyStep(state, { add: [{ ...userMessage(words), said: [words] }] });
      } else {
        const call = {
          id: `${step}`,
          type: "function" as const,
          function: { name: "look", arguments: "{}" },
        };
        applyStep(state, { add: [{ role: "assistant", content: null, tool_calls: [call] }], begun: 1 });
        applyStep(state, { result: { call: 0, output: lines("r") } });
        applyStep(state, { close: "" });
      }
      // Adds only the entries of this step; after a cut the whole conversation is counted again.
      tokens += size(known);
      if (tokens <= limit) continue;
      const { entries, isEnough } = cutTexts(state.entries, tokens, window, texts.cut);
      state.entries = entries;
      // Compaction is the second resort, for when shorter texts don't suffice. Its summary here
      // holds no marks, so whatever it drops has to be reachable through a file that the
      // conversation names.
      if (!isEnough) state.entries = await compactConversation(state, window, texts, async () => "SUMMARY");
      tokens = size();
      requests += 1;
      if (tokens > limit) tooLong += 1;
      expect(tokens).toBeLessThan(limit * 1.05);
    }
    const reached = withinReach(state);
    expect(all.filter((mark) => !reached.has(mark))).toEqual([]);
    // Names come from the content, and the same marks return with the next seed. A file left over
    // from this one could hide that a text wasn't written.
    rmSync(folder, { recursive: true, force: true });
  }
  // Without enough cuts the test would pass for nothing. Going over the limit is tolerated in
  // fewer than one in a hundred of them.
  expect(requests).toBeGreaterThan(300);
  expect(tooLong / requests).toBeLessThan(0.01);
});

test("a text that is shortened twice still names the file with all of it", () => {
  const { cut } = longTexts(folder);
  // The second text differs from its file: its first line of 10,800 characters is kept in pieces
  // of 400, and the zero byte becomes a space. It must be recognised all the same.
  const texts = [LOG, `${"a long line ".repeat(900)}\n${LOG}\0end`];
  for (const text of texts) {
    const once = cut(text, 50_000);
    const name = /\/conversation\/(\w+\.txt)/.exec(once)?.[1] ?? "";
    expect(readFileSync(path.join(folder, "texts", name), "utf8")).toContain(FATAL);
    // The smallest limit stays above the 250 characters below which cut leaves the name out.
    for (const limit of [40_000, 3000, 300]) expect(cut(cut(once, 45_000), limit)).toContain(name);
    // Around it stands more than the file holds.
    const more = `Also this: ${once}`;
    // The text no longer begins as the file does, so it is kept in a new one. That file still
    // holds the first name, and all of it is reached in two steps.
    expect(cut(more, 300)).not.toContain(name);
  }
});

test("the agent finds each line of a command's long output", async () => {
  service = await startScriptedService((body) => {
    const { messages } = body;
    // Only the first request has two messages. Once the output has been added, the script goes on
    // to search it.
    if (messages.length === 2)
      return {
        calls: [
          ["shell", { command: "seq 1 300000 | sed 's/^/row /; s/ 123456$/&, FATAL disk full on node 7/'" }],
        ],
      };
    return searchLog(body);
  });
  const { client, folders } = service;
  const id = await client.createSession("Run it", folders.root, { permission: "full-auto" });
  const events = await client.finish(id);
  expect(ofType(events, "agent_completed").at(-1)?.summary).toBe(`Yes: ${FATAL}`);
});
