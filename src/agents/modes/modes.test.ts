/*
 * Checks how a goal is split into tasks, how a mode turns them into agents, and how the user's
 * modes are saved. The modes live in one store that the tests share, so it is emptied before each
 * test.
 */
import { beforeEach, describe, expect, test } from "vitest";
import {
  buildAgentPlan,
  deleteCustomMode,
  listCustomModes,
  resolveModeSpec,
  saveCustomMode,
  splitGoalIntoLanes,
  subscribeCustomModes,
} from "./index.ts";

beforeEach(() => {
  for (const { id } of listCustomModes()) deleteCustomMode(id);
});

// The limit is 3, so five numbered tasks give three lanes. "tests; tests" leaves one distinct
// task, and then the goal comes back whole. "2.5" keeps its number, since a digit follows the dot.
test.each([
  ["add login; add logout and tests", ["add login", "add logout", "tests"]],
  ["1. one\n2) two\n3. three\n4. four\n5. five", ["one", "two", "three"]],
  [" fix the login ", ["fix the login"]],
  ["sand the handle", ["sand the handle"]],
  ["tests; tests", ["tests; tests"]],
  ["2.5 times faster;\nless memory", ["2.5 times faster", "less memory"]],
])("%j is the tasks %j", (goal, lanes) => {
  expect(splitGoalIntoLanes(goal, 3)).toEqual(lanes);
});

describe("a plan", () => {
  test("has one agent, which only reads in some modes", () => {
    const goal = "add login; add logout";
    expect(buildAgentPlan("build", goal).agents).toEqual([
      { key: "main", name: "Build", role: "worker", goal, depends_on: [], mode: "build" },
    ]);
    expect(buildAgentPlan("review", goal).agents[0]?.role).toBe("reader");
    // An unknown id borrows the label of Plan but stays in the agent's mode as it was given.
    expect(buildAgentPlan("gone", goal).agents[0]).toMatchObject({ name: "Plan", mode: "gone" });
  });

  test("has an agent for each task in multitask mode", () => {
    const { agents, maxConcurrency } = buildAgentPlan("multitask", "a; b");
    expect(agents.map(({ key, name, goal }) => [key, name, goal])).toEqual([
      ["lane-1", "Worker 1", "a"],
      ["lane-2", "Worker 2", "b"],
    ]);
    expect(maxConcurrency).toBe(3);
  });

  test("puts the instructions of a mode of the user's own before each task", () => {
    const { id } = saveCustomMode({ label: "Short", instructions: " Be terse ", maxConcurrency: 2 });
    // The mode's limit of 2 also caps the lanes, so "c" gets no agent.
    const { agents } = buildAgentPlan(id, "a; b; c");
    expect(agents.map(({ goal }) => goal)).toEqual(["Be terse\n\na", "Be terse\n\nb"]);
    expect(agents[0]).not.toHaveProperty("mode");
  });
});

test("the user's modes are tidied when saved, replaced in place, and watched", () => {
  const seen: number[] = [];
  const unsubscribe = subscribeCustomModes((modes) => seen.push(modes.length));
  // 9.6 is rounded to 10 and then cut to 5.
  const first = saveCustomMode({ label: " ", instructions: "x", maxConcurrency: 9.6 });
  expect(first).toMatchObject({ label: "Custom", hint: "Custom mode", maxConcurrency: 5 });
  saveCustomMode({ id: "custom:b", label: "B", instructions: "y" });
  saveCustomMode({ ...first, label: "A", maxConcurrency: Number.NaN });
  expect(listCustomModes().map(({ label, maxConcurrency }) => [label, maxConcurrency])).toEqual([
    ["A", 1],
    ["B", 1],
  ]);
  deleteCustomMode(first.id);
  expect(resolveModeSpec(first.id).label).toBe("Plan");
  unsubscribe();
  deleteCustomMode("custom:b");
  // 0 on subscribing, 1 and 2 for the additions, 2 for the replacement, 1 for the deletion. The
  // last deletion comes after unsubscribing.
  expect(seen).toEqual([0, 1, 2, 2, 1]);
});
