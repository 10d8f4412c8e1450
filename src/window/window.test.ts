// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import type { MenuCommand } from "../lib/bridgeTypes.ts";
import { repoOfAgent } from "./agentRepo.ts";
import { handleMenuCommands, receiveMenuCommands } from "./menuCommands.ts";
import { closeSide, openToSide, readTiles, selectThread, threadAt } from "./tiles.ts";

test("threads stand side by side, three at the most and each once", () => {
  const two = openToSide(openToSide({ sel: "a", side: [] }, "b"), "c");
  expect(two).toEqual({ sel: "a", side: ["b", "c"] });
  expect(openToSide(two, "d")).toEqual(two);
  expect(openToSide(two, "b")).toEqual(two);
  expect(selectThread(two, "c")).toEqual({ sel: "c", side: ["b"] });
  expect(openToSide({ sel: null, side: ["b"] }, "b")).toEqual({ sel: "b", side: [] });
  expect(closeSide(two, "b")).toEqual({ sel: "a", side: ["c"] });
  expect([threadAt(two, 3), threadAt({ sel: null, side: ["b"] }, 1), threadAt(two, 4)]).toEqual([
    "c",
    "b",
    undefined,
  ]);
  expect(readTiles({ sel: 5, side: ["A", 7, "B", "C"] })).toEqual({ sel: null, side: ["A", "B"] });
  expect(readTiles("odd")).toEqual({ sel: null, side: [] });
});

test("commands that come before the window are kept for it, a menu press only for a while", () => {
  vi.useFakeTimers();
  let send = (_command: MenuCommand) => {};
  const menu = {
    onCommand: (listener: typeof send) => {
      send = listener;
      return () => {};
    },
  };
  Object.assign(globalThis, { tarnwick: { menu } });
  receiveMenuCommands();
  send({ command: "open-folder" });
  send({ command: "open-workspace-file", arg: "/a.code-workspace" });
  vi.advanceTimersByTime(60_000);
  send({ command: "new-agent" });
  const handled: string[] = [];
  const stop = handleMenuCommands(({ command }) => handled.push(command));
  send({ command: "close-workspace" });
  stop();
  expect(handled).toEqual(["open-workspace-file", "new-agent", "close-workspace"]);
  vi.useRealTimers();
});

test("an agent's repository is its own root, else the nearest around it", () => {
  const repos = ["/a", "/a/b", "/a/b/c", "/ab"].map((path) => ({ path }));
  const of = (workspaceRoot: string) => repoOfAgent({ workspaceRoot }, repos)?.path;
  expect([of("/a/b"), of("/a/b/x/y"), of("/abc"), of("github://a/b")]).toEqual([
    "/a/b",
    "/a/b",
    undefined,
    undefined,
  ]);
  expect(repoOfAgent({ worktree: "/ab/.tarnwick/worktrees/w" }, repos)?.path).toBe("/ab");
});
