/*
 * Checks both ways out of a chat and the way back in. The sample chat is written as JSON and read
 * again, to see what survives and what is left behind, and is also compared with its Markdown word
 * for word. The remaining tests feed the import handmade input: plain lists, text that must be
 * refused, odd values and a chat beyond the size limit.
 */
import { expect, test } from "vitest";
import { type ChatNode, type ChatRecord, newChat, newPane } from "../records/chatRecord.ts";
import { activeBranch, appendChatNode, switchVersion } from "../records/messageTree.ts";
import { chatToMarkdown, serializeChatExport } from "./exportChat.ts";
import { importChat } from "./importChat.ts";

const HIT = { n: 1, title: "Handbook", stack: "Docs", url: "https://example.com", text: "…" };

/**
 * Two panes that cover the special cases: the first has two versions of its question, of which the
 * shown one is hidden from context, and an answer with a persona and a source. The second ends in
 * an error.
 */
function sampleChat(): ChatRecord {
  let pane = newPane("model-a", "persona-1");
  [pane] = appendChatNode(pane, { role: "user", content: "Old question", createdAt: 1 });
  // With the leaf set to null the message is added as a second root beside "Old question", as an
  // edit of the first message would be.
  const [edited] = appendChatNode(
    { ...pane, leaf: null },
    { role: "user", content: "Question", hidden: true },
  );
  [pane] = appendChatNode(edited, {
    role: "assistant",
    content: "Answer [1]",
    model: "model-b",
    persona: "persona-1",
    personaName: "Editor",
    sources: [HIT],
  });
  let second = newPane("model-c");
  [second] = appendChatNode(second, { role: "user", content: "Question" });
  // The line break in the error shows whether the Markdown quotes both lines.
  [second] = appendChatNode(second, { role: "assistant", content: "", error: "chat failed: 503\nbusy" });
  return {
    ...newChat("m"),
    title: "Pumps",
    panes: [pane, second],
    crew: ["x"],
    stacks: ["y"],
    contextLimit: 4,
    pinned: true,
  };
}

const contents = (nodes: readonly ChatNode[]) => nodes.map(({ content }) => content);

// The persona, crew, stacks, sources and error don't come back, but the persona's name does, so an
// imported answer still says who spoke.
test("an export comes back with its whole tree under new ids, without links to the library", () => {
  const chat = sampleChat();
  const copy = importChat(serializeChatExport(chat), "default");
  expect(copy).toMatchObject({ title: "Pumps", crew: [], stacks: [], contextLimit: 4 });
  expect(copy.id).not.toBe(chat.id);
  expect(copy.pinned).toBeUndefined();
  const [pane, second] = copy.panes;
  if (!pane || !second) throw new Error("A pane is missing.");
  expect(pane).toMatchObject({ model: "model-a", persona: null });
  const [question, answer] = activeBranch(pane);
  expect(question).toMatchObject({ content: "Question", hidden: true });
  expect(answer).toMatchObject({ model: "model-b", personaName: "Editor", imported: true });
  expect(answer).not.toHaveProperty("sources");
  // One step back from the shown question reaches the other root, which proves that branches out
  // of sight are exported too.
  expect(contents(activeBranch(switchVersion(pane, question?.id ?? "", -1)))).toEqual(["Old question"]);
  expect(activeBranch(second)[1]).not.toHaveProperty("error");
});

test("Markdown holds what is shown, pane after pane", () => {
  expect(chatToMarkdown(sampleChat(), (id) => id.toUpperCase())).toBe(`# Pumps

## 1. MODEL-A

**You** _(hidden from context)_

Question

**Editor · MODEL-B**

Answer [1]

[1] Handbook — https://example.com

## 2. MODEL-C

**You**

Question

**MODEL-C**

> chat failed: 503
> busy
`);
  // No panes' worth of messages leaves the title alone, with a single newline.
  expect(chatToMarkdown(newChat("m"), String)).toBe("# New chat\n");
});

test("a plain list becomes one branch", () => {
  const roles = ["system", "user", "assistant", "user"];
  // Null and the system entry are dropped. The assistant's 7 isn't text, so its message stays with
  // empty content: three messages out of five entries.
  const list = [null, ...roles.map((role) => ({ role, content: role === "assistant" ? 7 : `${role} text` }))];
  const { title, panes } = importChat(JSON.stringify(list), "default");
  expect(title).toBe("user text");
  expect(panes[0]?.model).toBe("default");
  expect(panes[0] && contents(activeBranch(panes[0]))).toEqual(["user text", "", "user text"]);
  // 2500 messages are cut to the 2000 of MAX_LISTED.
  const many = Array.from({ length: 2500 }, () => ({ role: "user", content: "x" }));
  expect(Object.keys(importChat(JSON.stringify(many), "m").panes[0]?.nodes ?? {})).toHaveLength(2000);
  // Nothing usable is left, so there is no first message to take a title from.
  expect(importChat('[{"role":"system"}]', "m").title).toBe("Imported chat");
});

test.each([
  ["hello", /^That file isn't JSON: /],
  ["{}", "That file isn't a Tarnwick chat export."],
  ['{"chat":{"panes":{}}}', "That file isn't a Tarnwick chat export."],
  ["null", "That file isn't a Tarnwick chat export."],
])("%s is refused", (text, reason) => {
  expect(() => importChat(text, "m")).toThrow(reason);
});

test("odd values in an export are put right", () => {
  // Only `a` can be used: `b` is no object and `c` has neither an id nor a way to be referred to.
  // The parent of `a` doesn't exist, so `a` becomes a root.
  const nodes = {
    a: { id: "a", role: "user", parent: "gone", content: "x".repeat(300_000) },
    b: 5,
    c: { role: "user" },
  };
  // Five panes are cut to four, with null read as an empty one. The leaf names the dropped `b`, so
  // the newest end, `a`, takes its place.
  const chat = { title: 5, contextLimit: 500, panes: [{ nodes, leaf: "b" }, null, {}, {}, {}] };
  const copy = importChat(JSON.stringify({ chat }), "default");
  expect(copy).toMatchObject({ title: "Imported chat", contextLimit: 200 });
  expect(copy.panes).toHaveLength(4);
  const [node, ...others] = Object.values(copy.panes[0]?.nodes ?? {});
  expect(copy.panes[0]?.leaf).toBe(node?.id);
  expect([node?.parent, node?.content.length, others]).toEqual([null, 200_000, []]);
  // An empty list of panes leaves the new chat's own pane, and a limit given as text counts as 0.
  expect(importChat('{"chat":{"panes":[],"contextLimit":"10"}}', "m")).toMatchObject({
    contextLimit: 0,
    panes: [{ model: "m" }],
  });
});

test("of a chat that is too long, all that was taken over is shown", () => {
  // A single chain from n0 to n5000, one node more than MAX_NODES.
  const nodes = Array.from({ length: 5001 }, (_, at): ChatNode => {
    const parent = at > 0 ? `n${at - 1}` : null;
    return { id: `n${at}`, parent, role: "user", content: `${at}`, createdAt: at };
  });
  // The leaf is the very node that the cut drops. If it simply became null, the imported pane
  // would show nothing.
  const pane = {
    ...newPane("m"),
    nodes: Object.fromEntries(nodes.map((node) => [node.id, node])),
    leaf: "n5000",
  };
  const [copy] = importChat(serializeChatExport({ ...newChat("m"), panes: [pane] }), "m").panes;
  const shown = copy ? activeBranch(copy) : [];
  // The chain now ends at n4999, the newest of those kept.
  expect([shown.length, shown.at(-1)?.content]).toEqual([5000, "4999"]);
});
