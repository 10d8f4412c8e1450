/*
 * Covers the plan modules from the parsing of a model's answer to a restart. The lane and text
 * tests work on plain strings. The folder tests start one workspace service, point the workspace
 * root at its folder and then read and write real files there, while launching and reverting are
 * replaced by mocks. Both folder tests share that workspace, and inside the first one the steps
 * build on each other: which names are free depends on what was saved and deleted before.
 */
import { readFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import { startTestWorkspace, type TestWorkspace, writeFiles } from "../../services/testing/localService.ts";
import { setWorkspaceRoot } from "../../services/workspace/index.ts";
import { session } from "../testing/sessions.ts";
import { parsePlanLanes } from "./lanes.ts";
import { lastPlanBuild, rememberPlanBuild } from "./planBuilds.ts";
import { deletePlan, isPlanChanged, loadPlans, type PlanRecord, saveNewPlan, savePlan } from "./planFiles.ts";
import { rebuildPlan } from "./planLaunch.ts";
import { planChecklist, planTitle, togglePlanChecklistLine } from "./planText.ts";

describe("lanes", () => {
  // Leaves out the name, so readPart fills one in; the tests look only at keys and dependencies.
  const lane = (key: unknown, depends_on: unknown[] = [], goal = `build ${key}`) => ({
    key,
    goal,
    depends_on,
  });
  // The words around the JSON make arrayInText cut the array out. Each lane comes back as one
  // string, its key followed by its dependencies, so "api dbschema" is api waiting for dbschema.
  const split = (...entries: unknown[]) =>
    parsePlanLanes(`Here you are: ${JSON.stringify(entries)} Good luck!`, "the plan")?.map(
      ({ key, depends_on }) => [key, ...depends_on].join(" "),
    ) ?? null;

  test("keys and dependencies lose the same characters", () => {
    // "api" also asks for itself and for "nobody"; both fall away, and just the real dependency
    // stays.
    expect(split(lane("db schema"), lane("api", ["db schema", "api", "nobody"]), lane("!?"))).toEqual([
      "dbschema",
      "api dbschema",
      "lane-3",
    ]);
  });
  test("the first five count", () => {
    // "f" is the sixth entry and is cut, so waiting for it is dropped too instead of blocking the
    // lanes. "a" loses the dependency on itself.
    expect(split(...["a", "b", "c", "d", "e", "f"].map((key) => lane(key, ["f", "a"])))).toEqual([
      "a",
      "b a",
      "c a",
      "d a",
      "e a",
    ]);
  });
  test.each([
    ["lanes that wait for each other", [lane("a", ["b"]), lane("b", ["a"])]],
    ["two of one name", [lane("a b"), lane("ab")]],
    ["a lane without a goal", [lane("a", [], " ")]],
    ["no lanes", []],
    ["no records", [null]],
  ])("%s make no split", (_, entries) => expect(split(...entries)).toBeNull());
  test("nor does an answer that is no JSON", () => expect(parsePlanLanes("[a, b]", "")).toBeNull());
});

test("a plan's title and checklist", () => {
  const plan = "\r\n## Fix login\r\n- [ ] form\r\n  * [X] tests\r\n-[ ] no item";
  expect([planTitle(plan), planTitle(" \n ")]).toEqual(["Fix login", "Untitled plan"]);
  expect(planChecklist(plan)).toEqual([
    { done: false, text: "form", line: 2 },
    { done: true, text: "tests", line: 3 },
  ]);
  expect(togglePlanChecklistLine(togglePlanChecklistLine(plan, 2), 3)).toBe(
    "\n## Fix login\n- [x] form\n  * [ ] tests\n-[ ] no item",
  );
});

describe("in a folder", () => {
  let workspace: TestWorkspace;
  beforeAll(async () => {
    workspace = await startTestWorkspace();
    // Without a root savePlan throws and the project's plans are not listed.
    setWorkspaceRoot(workspace.folder);
  });
  afterAll(() => workspace.close());

  test("plans are saved under their title, listed and deleted", async () => {
    expect(await savePlan("# Fix: login (v2)!\n\n")).toBe("fix-login-v2");
    // The quote in the name puts deletePlan's shell quoting to the test, and notes.txt must not
    // show up among the plans.
    writeFiles(workspace.folder, { ".tarnwick/plans/it's.md": "Other", ".tarnwick/plans/notes.txt": "" });
    expect(readFileSync(path.join(workspace.folder, ".tarnwick/plans/fix-login-v2.md"), "utf8")).toBe(
      "# Fix: login (v2)!\n",
    );
    expect((await loadPlans()).map(({ id, title }) => [id, title])).toEqual([
      ["fix-login-v2", "Fix: login (v2)!"],
      ["it's", "Other"],
    ]);
    const bringBack = await deletePlan("it's");
    expect(await loadPlans()).toHaveLength(1);
    // Deleting keeps the text in the returned function, which writes the file again.
    await bringBack();
    expect(await loadPlans()).toHaveLength(2);
    await deletePlan("it's");
    // Many begin with the same words, and many scripts leave no letter for a file's name.
    expect(await saveNewPlan("# Fix login v2")).toBe("fix-login-v2-2");
    // The second save starts after the first has ended, so it finds "plan" taken and gets
    // "plan-2".
    expect([await saveNewPlan("# 登录"), await saveNewPlan("# План")]).toEqual(["plan", "plan-2"]);
    // savePlan ends the file with one line break, so the text compared needs it too.
    expect(await isPlanChanged("plan", "# 登录\n")).toBe(false);
    writeFiles(workspace.folder, { ".tarnwick/plans/plan.md": "# 登录\n- [x] done\n" });
    expect(await isPlanChanged("plan", "# 登录\n")).toBe(true);
  });

  test("a restart takes back the build of this very plan in this very folder", async () => {
    const plan: PlanRecord = {
      id: "login",
      title: "Login",
      markdown: "# Login",
      scope: "workspace",
      path: "",
    };
    const own: PlanRecord = { ...plan, scope: "user" };
    // The checkpoint is needed: lastPlanBuild passes over sessions that have none.
    const built = session({ workspaceRoot: workspace.folder, checkpoints: ["c"] });
    rememberPlanBuild(own, built.id);
    // The two plans differ only in scope, and so in their keys, "login" and "user:login"; the
    // build of one must not be found for the other.
    expect([lastPlanBuild(plan, [built]), lastPlanBuild(own, [built])]).toEqual([undefined, built]);
    expect(lastPlanBuild(own, [{ ...built, workspaceRoot: "/elsewhere" }])).toBeUndefined();

    const launch = vi.fn(async () => "agent-new");
    // Fails first, to show that nothing is launched then; the same mock succeeds further down, so
    // the single launch counted at the end is that of the second try.
    const revertRun = vi.fn(async () => false);
    await expect(rebuildPlan(own, { agents: [built], revertRun }, launch)).rejects.toThrow("not built again");
    expect(launch).not.toHaveBeenCalled();
    revertRun.mockResolvedValue(true);
    await rebuildPlan(own, { agents: [built], revertRun }, launch);
    expect(launch).toHaveBeenCalledOnce();
  });
});
