/*
 * Tests the message tree, the titles and the search on small hand-written panes. paneOf builds a
 * pane from a line of text, and shown writes its active branch back as one string of ids, so that
 * a whole branch can be compared at a glance. Expectations with toBe also check that an operation
 * without effect returns the very same pane.
 */
import { expect, test } from "vitest";
import {
  type ChatNode,
  type ChatPane,
  chatMatchesQuery,
  newChat,
  newPane,
  titleFromText,
} from "./chatRecord.ts";
import {
  activeBranch,
  appendChatNode,
  latestDescendant,
  removeChatNode,
  restoreChatNodes,
  rewindToParent,
  siblingVersions,
  switchVersion,
} from "./messageTree.ts";

/** "b<a" is an answer b to a; the order is that of creation, and upper case marks the user's messages. */
function paneOf(nodes: string, leaf: string | null): ChatPane {
  // The place in the list serves as the time of creation, so "a" is older than "c" in every
  // comparison by age.
  const list = nodes.split(" ").map((text, createdAt): ChatNode => {
    // Without "<" there is no second part, and the parent becomes null: a first message.
    const [id = "", parent = null] = text.split("<") as [string, string?];
    return { id, parent, role: /[A-Z]/.test(id) ? "user" : "assistant", content: id, createdAt };
  });
  return { ...newPane("m"), nodes: Object.fromEntries(list.map((node) => [node.id, node])), leaf };
}
const shown = (pane: ChatPane) =>
  activeBranch(pane)
    .map(({ id }) => id)
    .join("");

/**
 * Two branches from one question: Q a N b and Q c M d.
 */
const TREE = "Q a<Q N<a b<N c<Q M<c d<M";

test("switching versions shows each with its newest continuation, and stops at the ends", () => {
  const pane = paneOf(TREE, "d");
  expect(shown(pane)).toBe("QcMd");
  // The answers to Q are a and c, so one step back from c is a, and its newest continuation ends
  // at b. A further step back finds nothing.
  const first = switchVersion(pane, "c", -1);
  expect(shown(first)).toBe("QaNb");
  expect(switchVersion(first, "a", -1)).toBe(first);
  expect(shown(switchVersion(first, "a", 1))).toBe("QcMd");
  expect(switchVersion(pane, "gone", 1)).toBe(pane);
});

// Without c, M and d go too, and its sibling a leads on to b. d has no sibling, so the branch ends
// at its parent M. Deleting a leaves the branch alone, as it isn't shown. Without Q no first
// message is left, and the leaf is null.
test.each([
  ["c", "d", "QaNb"],
  ["d", "d", "QcM"],
  ["a", "d", "QcMd"],
  ["Q", "d", ""],
  ["gone", "d", "QcMd"],
])("deleting %s while %s is the last leaves %s", (id, leaf, left) => {
  expect(shown(removeChatNode(paneOf(TREE, leaf), id))).toBe(left);
});

test("what was deleted comes back without losing what was asked since", () => {
  const before = paneOf(TREE, "d");
  const after = removeChatNode(before, "M");
  expect(shown(restoreChatNodes(after, before, after))).toBe("QcMd");
  // L follows c, where the branch ended after M was deleted. The leaf has moved since, so
  // restoring brings back M and d but keeps L as the end.
  const [later] = appendChatNode(after, { role: "user", content: "", id: "L" });
  const back = restoreChatNodes(later, before, after);
  expect(shown(back)).toBe("QcL");
  expect(Object.keys(back.nodes).sort().join("")).toBe("LMNQabcd");
});

test("answers of different personas are no versions of each other, those without one are", () => {
  let pane = paneOf("Q", "Q");
  // null and undefined both mean no persona and make a pair, "p1" makes another, and "p2" stands
  // alone. The first count is that of the question Q.
  const personas = [null, undefined, "p1", "p2", "p1"];
  for (const persona of personas) {
    [pane] = appendChatNode(pane, { parent: "Q", role: "assistant", content: "", persona });
  }
  const counts = Object.keys(pane.nodes).map((id) => siblingVersions(pane, id).length);
  expect(counts).toEqual([1, 2, 2, 2, 1, 2]);
});

test("an answer is asked for again from its question; a new first message needs an empty branch", () => {
  const pane = paneOf(TREE, "d");
  expect(shown(rewindToParent(pane, "c"))).toBe("Q");
  expect(rewindToParent(pane, "M")).toBe(pane);
  // A null parent falls back to the leaf, so with the leaf still at d, R would become a follower
  // of d instead of a first message.
  const [added] = appendChatNode(
    { ...pane, leaf: null },
    { role: "user", content: "", id: "R", parent: null },
  );
  expect(shown(added)).toBe("R");
  expect(siblingVersions(added, "R").map(({ id }) => id)).toEqual(["Q", "R"]);
});

test("messages that follow each other in a circle end where they repeat", () => {
  // Each is the other's parent. The walk up from a adds b, meets a again and stops; the sets of
  // ids seen end the other two walks in the same way.
  const pane = paneOf("a<b b<a", "a");
  expect(shown(pane)).toBe("ba");
  expect(["a", "b"]).toContain(latestDescendant(pane, "a"));
  expect(removeChatNode(pane, "a").nodes).toEqual({});
});

// Runs of white space count as one space: the last row has 64 characters after that and is cut,
// while 60 pass whole.
test.each([
  [" \n ", "New chat"],
  ["a  b\nc ", "a b c"],
  ["x".repeat(60), "x".repeat(60)],
  [`${"x".repeat(55)}  yyyyyyyy`, `${"x".repeat(55)} y…`],
])("a chat that begins with %j is called %j", (text, title) => {
  expect(titleFromText(text)).toBe(title);
});

test("a search looks in the title and in every branch", () => {
  // Both messages are first ones and the leaf is "New", so "Old" lies outside the shown branch and
  // must still be found.
  const chat = { ...newChat("m"), title: "Pumps", panes: [paneOf("Old New", "New")] };
  expect(["", " pUMP", "old", "valve"].map((query) => chatMatchesQuery(chat, query))).toEqual([
    true,
    true,
    true,
    false,
  ]);
});
