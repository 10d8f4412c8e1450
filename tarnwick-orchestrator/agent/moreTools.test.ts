/*
 * Checks how a long list of tools is brought under the limit, with made-up servers whose tools
 * just repeat what they were called with. The first test takes one list and uses the finder that
 * stands in for the largest server; the second lets servers join one by one and carries the told
 * names from round to round.
 */
import { expect, test } from "vitest";
import { withinLimit } from "./moreTools.ts";
import { type Tool, type ToolContext, toolName } from "./tool.ts";

const toolsOf = (server: string, count: number): Tool[] =>
  Array.from({ length: count }, (_, index) => ({
    definition: {
      type: "function",
      function: { name: `${server}__do${index}`, description: `Mends the ${server} number ${index}` },
    },
    shownName: `${server}__do${index}`,
    access: "run",
    run: async (args) => ({ output: `${server} ${index} ${JSON.stringify(args)}` }),
  }));

test("too many tools: the largest servers' are found and used through one", async () => {
  // 103 tools are over the limit of 100. One place goes to the finder; small and middle take 43 of
  // the other 99, and big no longer fits in the 56 left. That makes 44.
  const all = [...toolsOf("big", 60), ...toolsOf("small", 3), ...toolsOf("middle", 40)];
  expect(withinLimit(all.slice(0, 63))).toHaveLength(63);
  const tools = withinLimit(all).filter(({ isUntold }) => !isUntold);
  expect(tools).toHaveLength(44);
  const more = tools.at(-1) as Tool;
  expect(more.definition.function.description).toContain("big (60)");
  const use = async (given: Record<string, unknown>) => {
    const { tool, args } = more.standsFor?.(given) ?? { tool: more, args: given };
    return (await tool.run(args, {} as ToolContext)).output;
  };
  expect(await use({ search: "mend number 59" })).toMatch(/^big__do59: Mends the big number 59/);
  expect(await use({ search: "zebra" })).toBe("No tool fits. Try other words.");
  expect(await use({ tool: "big__do7", arguments: { a: [1] } })).toBe('big 7 {"a":[1]}');
  await expect(use({ tool: "small__do1" })).rejects.toThrow(
    "no tool named small__do1 here. If your own list of tools has it, call it there",
  );
  expect(new Set(tools.map(toolName)).size).toBe(44);
});

test("a server that comes late takes no tool away, and what is found can be called by its name", () => {
  const told = new Set(["read_file"]);
  const usable: Tool[] = [];
  // big and late fill 90 places, so later goes behind the finder, while last still fits with its
  // 5.
  for (const [server, count] of [
    ["big", 60],
    ["late", 30],
    ["later", 20],
    ["last", 5],
  ] as const) {
    usable.push(...toolsOf(server, count));
    const tools = withinLimit(usable, told);
    for (const tool of tools) if (!tool.isUntold) told.add(toolName(tool));
    const callable = new Set(tools.map(toolName));
    expect([...usable.map(toolName), ...told].filter((name) => !callable.has(name))).toEqual(["read_file"]);
    expect(told.size).toBeLessThanOrEqual(102);
  }
  expect([...told].slice(-6)).toEqual(["more_tools", ...toolsOf("last", 5).map(toolName)]);
});
