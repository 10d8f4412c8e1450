/*
 * Checks the pure functions behind the team's pages, without rendering anything: the order of the
 * tree, the reading and writing of amounts, and the parsing of lists and step ids. The cases are
 * mostly edges, such as circles, blank input and numbers that can't be read.
 */
import { expect, test } from "vitest";
import { parseSenderList } from "./connectors/chatApps.ts";
import { formatBudgetAmount, formatPercent, formatUsdAmount, readAmount } from "./figures.ts";
import { readTools, writeTools } from "./insights/replacedTools.ts";
import { orderTeamTree } from "./members/teamTree.ts";
import { newWorkflowStep } from "./workflows/steps.ts";

/**
 * "a>b" is a member a who reports to b. Without ">" there is no second part, so reports_to is
 * null.
 */
const member = (text: string) => {
  const [id = "", reports_to = null] = text.split(">");
  return { id, reports_to };
};

// Expected rows are id and depth run together. In the last case only m is at the top, so it comes
// first as m0, and its reports follow in list order as z1 and a1. A manager who isn't in the list,
// like "gone", puts the member at depth 0.
test.each([
  ["in the order of the list", "a b>a c>b d>gone", "a0 b1 c2 d0"],
  ["the first of a circle on top", "e>f f>e", "e0 f1"],
  ["reporting to oneself", "a>a", "a0"],
  ["reports of one manager aren't sorted", "z>m a>m m", "m0 z1 a1"],
])("the team as a tree: %s", (_name, members, rows) =>
  expect(
    orderTeamTree(members.split(" ").map(member))
      .map((row) => row.member.id + row.depth)
      .join(" "),
  ).toBe(rows),
);

test("amounts as people write and read them", () => {
  // Null is a field left blank, undefined a text that is no amount; zero is an amount of its own.
  expect(["", " 12.5 ", "0", "1,000", "-1", "ten"].map(readAmount)).toEqual([
    null,
    12.5,
    0,
    1000,
    undefined,
    undefined,
  ]);
  expect([99.5, 100, 1250].map(formatUsdAmount)).toEqual(["$99.50", "$100", "$1,250"]);
  expect([formatBudgetAmount(null), formatBudgetAmount(2)]).toEqual(["no limit", "$2.00"]);
  // 0 / 0 is NaN, which shows a dash just as null does.
  expect([0.254, null, 0 / 0].map(formatPercent)).toEqual(["25%", "—", "—"]);
});

test("replaced tools survive the way through the text field", () => {
  // The last colon separates name and cost, so "a:b" keeps its own. A line with nothing before the
  // colon is a name as a whole, and the blank line is dropped.
  const tools = readTools(" Help desk: $1,299\na:b: 5\n\nNo cost\n:12\nFree: ?");
  expect(tools).toEqual([
    { name: "Help desk", monthly_usd: 1299 },
    { name: "a:b", monthly_usd: 5 },
    { name: "No cost", monthly_usd: null },
    { name: ":12", monthly_usd: null },
    { name: "Free", monthly_usd: null },
  ]);
  expect(readTools(writeTools(tools))).toEqual(tools);
});

test("senders, and ids of new steps", () => {
  expect(parseSenderList("U1, U2;U1  U3\n")).toEqual(["U1", "U2", "U3"]);
  // A gap is filled: agent_2 alone leaves agent_1 free, and other kinds of step don't count.
  expect(newWorkflowStep("agent", ["agent_2", "wait_1"]).id).toBe("agent_1");
  expect(newWorkflowStep("agent", ["agent_1", "agent_2"]).id).toBe("agent_3");
});
