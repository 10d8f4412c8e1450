/*
 * Checks the window's logic without a browser: tiles of threads, menu commands, the repository of
 * an agent, links from outside and restored terminals. The tests share globals, above all
 * `globalThis.tarnwick`, the bridge to the shell, which one test fills and a later one takes away
 * again. Time and fetch are replaced where a test needs them, so nothing waits for a real clock or
 * reaches a network.
 */
import type { ReactNode } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import { expect, onTestFinished, test, vi } from "vitest";
import { questions } from "../app/notices/notices.ts";
import type { MenuCommand } from "../lib/bridgeTypes.ts";
import { onRemoteOpenRequest } from "../services/remote/index.ts";
import { repoOfAgent } from "./agentRepo.ts";
import { getTerminals, restoreTerminals, showFolderTerminal } from "./editorLayout/terminals.ts";
import { goOnWithCommands, handleMenuCommands, receiveMenuCommands } from "./menuCommands.ts";
import { routeMenuCommand } from "./menuRouter.ts";
import { closeSide, openToSide, readTiles, selectThread, threadAt } from "./tiles.ts";

test("threads stand side by side, three at the most and each once", () => {
  const two = openToSide(openToSide({ sel: "a", side: [] }, "b"), "c");
  expect(two).toEqual({ sel: "a", side: ["b", "c"] });
  // The limit counts the selected thread too: a, b and c fill all three places, so "d" is turned
  // away and the tiles stay as they were.
  expect(openToSide(two, "d")).toEqual(two);
  expect(openToSide(two, "b")).toEqual(two);
  // The chosen thread moves out of the side list into `sel`. The one selected before, "a", isn't
  // put in its place.
  expect(selectThread(two, "c")).toEqual({ sel: "c", side: ["b"] });
  // With nothing selected the thread takes the main place, and leaves the side list so that it
  // doesn't stand there twice.
  expect(openToSide({ sel: null, side: ["b"] }, "b")).toEqual({ sel: "b", side: [] });
  expect(closeSide(two, "b")).toEqual({ sel: "a", side: ["c"] });
  // Places are counted from 1 over the threads that are there: 3 is "c" in a, b, c, and with no
  // selection 1 is already the first at the side.
  expect([threadAt(two, 3), threadAt({ sel: null, side: ["b"] }, 1), threadAt(two, 4)]).toEqual([
    "c",
    "b",
    undefined,
  ]);
  // Stored values may have any shape: 5 is no thread id and becomes null, 7 is dropped, and "C"
  // finds no place after "A" and "B".
  expect(readTiles({ sel: 5, side: ["A", 7, "B", "C"] })).toEqual({ sel: null, side: ["A", "B"] });
  expect(readTiles("odd")).toEqual({ sel: null, side: [] });
});

test("commands that come before the window, or over a dialog, are kept for it; a menu press hardly", () => {
  vi.useFakeTimers();
  // Does nothing until receiveMenuCommands subscribes; from then on it is the listener, and a call
  // acts like a command from the shell.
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
  // A minute makes the waiting "open-folder" too old, while "open-workspace-file" outlasts it.
  // "new-agent" comes after the minute and is still fresh when the handler arrives.
  vi.advanceTimersByTime(60_000);
  send({ command: "new-agent" });
  const handled: string[] = [];
  let isCovered = false;
  const stop = handleMenuCommands({
    isCovered: () => isCovered,
    act: ({ command }) => void handled.push(command),
  });
  send({ command: "close-workspace" });
  isCovered = true;
  send({ command: "new-agent" });
  send({ command: "open-path", arg: "/a" });
  // The dialog is still open, so this hands out nothing. Once it is closed only "open-path"
  // follows; the "new-agent" pressed over the dialog is gone, though no time has passed.
  goOnWithCommands();
  expect(handled).toEqual(["open-workspace-file", "new-agent", "close-workspace"]);
  isCovered = false;
  goOnWithCommands();
  stop();
  expect(handled.slice(3)).toEqual(["open-path"]);
  vi.useRealTimers();
});

test("an agent's repository is its own root, else the nearest around it", () => {
  // "/ab" is there to catch a comparison of bare text: "/abc" begins with "/ab" and "/a" but lies
  // in neither folder, so it must find no repository.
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

/**
 * Each command with the text that the question must show, so that the user can judge where it
 * leads.
 */
const OUTWARD: [MenuCommand, string][] = [
  [{ command: "clone-url", arg: { url: "https://example.org/a.git", ref: "" } }, "https://example.org/a.git"],
  [{ command: "open-remote-repo", arg: { owner: "ada", repo: "shop", ref: "x" } }, "ada/shop"],
  [{ command: "open-ssh", arg: { host: "git@example.org", folder: "" } }, "git@example.org"],
  [{ command: "use-team-server", arg: "https://team.example.org" }, "https://team.example.org"],
  [
    { command: "install-mcp", arg: { name: "far", def: { url: "https://mcp.example.org" } } },
    "https://mcp.example.org",
  ],
];
test.each(OUTWARD)(
  "nothing goes out for the link $command before the user has seen where",
  async (command, place) => {
    // Takes away the bridge that an earlier test has left on the global object.
    Object.assign(globalThis, { tarnwick: undefined });
    const out = vi.spyOn(globalThis, "fetch").mockResolvedValue(new Response(null, { status: 404 }));
    const connecting = vi.fn();
    onTestFinished(onRemoteOpenRequest(connecting));
    // Not awaited yet: the promise settles only after the question is answered, so waiting here
    // would hang the test.
    const done = routeMenuCommand(command, { showSettings() {} });
    const question = await vi.waitFor(() => {
      const [asked] = questions.get();
      expect(asked).toBeDefined();
      return asked;
    });
    const shown = renderToStaticMarkup(question?.message as ReactNode);
    expect(shown).toContain(place);
    question?.answer(null);
    await done;
    expect(connecting).not.toHaveBeenCalled();
    // Requests to this computer are allowed; one to any other host fails the test, also after the
    // question was answered with null.
    expect(out.mock.calls.filter(([url]) => !/127\.0\.0\.1|localhost/.test(String(url)))).toEqual([]);
  },
);

test("after a reload a terminal is on the screen, also without an open folder", async () => {
  const former = [
    { id: "dock-tab-7", tab: { cwd: "" } },
    { id: "editor-2", tab: { cwd: "" } },
  ];
  await restoreTerminals(former, getTerminals());
  showFolderTerminal("");
  // The list must hold exactly one terminal, with id 2 as in "editor-2". Nothing comes back for
  // "dock-tab-7", and asking for the folder "" adds no second one.
  expect(getTerminals()).toMatchObject({ list: [{ id: 2 }], active: 2 });
});
