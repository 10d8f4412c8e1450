// @vitest-environment jsdom
import path from "node:path";
import { act, cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import { setRunMode } from "../../agents/permissions/choices.ts";
import { loadSessionLoops } from "../../agents/sessionLoops.ts";
import { startTestGateway, type TestGateway } from "../../agents/testing/gateway.ts";
import { installTestShell, type TestShell } from "../../agents/testing/testShell.ts";
import type { AgentLaunchOptions, AgentSession } from "../../agents/types.ts";
import { publishComposerCommand } from "../../services/buses.ts";
import { setRunLocation } from "../../services/cloudRuns/index.ts";
import { setDraft } from "../../services/drafts.ts";
import {
  createRepository,
  git,
  startTestWorkspace,
  type TestWorkspace,
  writeFiles,
} from "../../services/testing/localService.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { trustRoot } from "../../services/workspace/folderTrust.ts";
import { setWorkspaceRoot } from "../../services/workspace/root.ts";
import { FollowUpComposer, type FollowUpComposerProps } from "./FollowUpComposer.tsx";
import { HomeComposer } from "./HomeComposer.tsx";
import { filesOf } from "./input/underway.ts";

// jsdom has no scrollIntoView, so a component that calls it would throw.
Element.prototype.scrollIntoView = () => {};
let workspace: TestWorkspace;
let shell: TestShell;
let gateway: TestGateway;
let root: string;
/**
 * Counts through the whole run, which gives each test a folder of its own: repo1, repo2 and so on.
 */
let repositories = 0;

// The workspace comes first, since the shell is installed in a folder inside it.
beforeAll(async () => {
  workspace = await startTestWorkspace();
  shell = installTestShell(path.join(workspace.folder, "shell"));
  gateway = await startTestGateway();
});
// Taken down from the inside out: the shell's folder lies in the workspace, which therefore closes
// last.
afterAll(async () => {
  shell.remove();
  await gateway.close();
  await workspace.close();
});
// A fresh repository for each test, so a hooks file written by one can't refuse the prompts of the
// next.
beforeEach(() => {
  root = createRepository(workspace, `repo${++repositories}`, { "a.txt": "a\n" });
  setWorkspaceRoot(root);
});
// Drafts outlive the component, so they are removed too. Unmounting first leaves no composer that
// could write one afterwards.
afterEach(() => {
  cleanup();
  localStorage.removeItem("tarnwick.drafts");
});
/**
 * Looked up anew at each use, because many tests unmount the composer and render another.
 */
const field = () => screen.getByRole<HTMLTextAreaElement>("textbox");
/**
 * Replaces the whole text in one change event, without key events; tests that need real typing or
 * focus use userEvent.
 */
const type = (text: string) => fireEvent.change(field(), { target: { value: text } });
/**
 * Held keys are passed as event fields, as in enter({ ctrlKey: true }).
 */
const enter = (keys: object = {}) => fireEvent.keyDown(field(), { key: "Enter", ...keys });

describe("a new agent", () => {
  const onLaunch = vi.fn(async (_goal: string, _options: AgentLaunchOptions): Promise<string> => "");
  const onSelect = vi.fn();
  const onOpenToSide = vi.fn();
  // Runs after the outer beforeEach, so root is already this test's repository. Clearing the mocks
  // forgets only their calls; the implementation is set again because some tests replace it.
  beforeEach(() => {
    vi.clearAllMocks();
    // The ids start at s1 in each test, so "s2" below means the second launch of that test.
    let launched = 0;
    onLaunch.mockImplementation(async () => `s${++launched}`);
    trustRoot(root);
    render(<HomeComposer {...{ onLaunch, onSelect, onOpenToSide }} onOpenMarketplace={() => {}} />);
  });
  // One flat object for each launch, with the goal beside its options, so that toMatchObject can
  // check both together.
  const launched = () => onLaunch.mock.calls.map(([goal, options]) => ({ goal, ...options }));
  // Puts a single beforeSubmitPrompt hook into this test's repository and announces the change,
  // since the composer is already mounted by then.
  const hooks = (command: string) => {
    writeFiles(root, {
      ".tarnwick/hooks.json": JSON.stringify({ hooks: { beforeSubmitPrompt: [{ command }] } }),
    });
    notifyWorkspaceChanged();
  };

  test("starts once, however often Enter is pressed while its context is read", async () => {
    type("compare with @branch");
    enter();
    enter();
    await waitFor(() => expect(onSelect).toHaveBeenCalledWith("s1"));
    expect(launched()).toHaveLength(1);
    expect(launched()[0]).toMatchObject({ displayGoal: "compare with @branch", mode: "build" });
    expect(field().value).toBe("");
    // The field was emptied by the launch, yet the sent text is kept and the arrow up fetches it.
    fireEvent.keyDown(field(), { key: "ArrowUp" });
    expect(field().value).toBe("compare with @branch");
  });

  test("a text that gives way to another agent's comes back with the arrow up", () => {
    type("half a goal");
    act(() => publishComposerCommand({ type: "new-agent" }));
    expect(field().value).toBe("");
    // Asked for again with nothing written: this must not put an empty entry in front of "half a
    // goal".
    act(() => publishComposerCommand({ type: "new-agent" }));
    fireEvent.keyDown(field(), { key: "ArrowUp" });
    expect(field().value).toBe("half a goal");
  });

  // Leaves the page and returns to it: whatever is still there afterwards was kept outside the
  // component.
  const comeBack = () => {
    cleanup();
    render(<HomeComposer {...{ onLaunch, onSelect, onOpenToSide }} />);
  };
  // Gives the text directly after the key, so it suits changes that happen at once; pressBack
  // waits for its result instead.
  const press = (key: string, held: object = {}) => {
    fireEvent.keyDown(field(), { key, ...held });
    return field().value;
  };

  test.each([
    ["the arrow down", "ArrowDown", {}],
    ["Undo", "z", { ctrlKey: true }],
  ])("%s brings back what an earlier prompt has replaced, from another page too", async (_, key, held) => {
    type("sent before");
    enter();
    await waitFor(() => expect(onSelect).toHaveBeenCalled());
    type("half a goal");
    // The unsent "half a goal" gives way to the recalled prompt here, and both keys of the table
    // have to find it again.
    expect(press("ArrowUp")).toBe("sent before");
    // Editing the recalled prompt makes a third text, which must survive being replaced as well.
    type("sent before, and more");
    const pressBack = () => {
      press(key, held);
      return waitFor(() => expect(field().value).toBe("half a goal"));
    };
    await pressBack();
    expect(press("ArrowUp")).toBe("sent before, and more");
    comeBack();
    expect(field().value).toBe("sent before, and more");
    await pressBack();
    press("ArrowUp");
    enter();
    await waitFor(() => expect(onSelect).toHaveBeenCalledTimes(2));
    // The two presses run from left to right: the first gives the prompt sent last, the second the
    // older text that was never sent.
    expect([press("ArrowUp"), press("ArrowUp")]).toEqual(["sent before, and more", "half a goal"]);
  });

  test("takes the keys as soon as a new agent is asked for", () => {
    // Without this the field might have the focus already, and the check would prove nothing.
    field().blur();
    act(() => publishComposerCommand({ type: "new-agent" }));
    expect(document.activeElement).toBe(field());
  });

  test("keeps its mode with its text, and no longer", async () => {
    type("a wish list");
    // Shift+Tab moves from Build to Plan; the mode is then stored with the draft and survives the
    // remount.
    fireEvent.keyDown(field(), { key: "Tab", shiftKey: true });
    expect(screen.getByRole("button", { name: /^Mode: Plan/ })).toBeTruthy();
    comeBack();
    enter();
    await waitFor(() => expect(onSelect).toHaveBeenCalled());
    expect(launched()).toMatchObject([{ displayGoal: "a wish list", mode: "plan" }]);
    // The draft went with the launch, so a new mount begins in Build again.
    comeBack();
    expect(screen.getByRole("button", { name: /^Mode: Build/ })).toBeTruthy();
  });

  test("leaves the user alone who has gone on while it started", async () => {
    const starts: (() => void)[] = [];
    // Each launch hangs until the test calls its entry in starts, which leaves time to act while
    // an agent is starting.
    onLaunch.mockImplementation(() => new Promise((resolve) => starts.push(() => resolve("s1"))));
    type("first");
    enter();
    await waitFor(() => expect(starts).toHaveLength(1));
    // Typing before the first start resolves counts as having gone on, so that agent stays in the
    // background.
    type("second");
    starts[0]?.();
    await screen.findByText(/^Started in the background/);
    enter();
    await waitFor(() => expect(starts).toHaveLength(2));
    // The second way of going on: the page is left before the start resolves.
    cleanup();
    starts[1]?.();
    // A timer fires after the pending promise callbacks, so a wrong onSelect would have been
    // called by now.
    await new Promise((resolve) => setTimeout(resolve));
    expect(onSelect).not.toHaveBeenCalled();
  });

  test("what hooks add reaches the agents, not the title", async () => {
    hooks("echo use tabs");
    type("fix it");
    enter();
    await waitFor(() => expect(onSelect).toHaveBeenCalled());
    const [{ agents, title, displayGoal } = {}] = launched();
    // The hook's output follows the typed text after a blank line, in a tag of its own, and only
    // in the goal the agent gets.
    expect(agents?.[0]?.goal).toBe("fix it\n\n<hook_context>\nuse tabs\n</hook_context>");
    expect([title, displayGoal]).toEqual(["fix it", "fix it"]);
  });

  test("a refusing hook gives the text back", async () => {
    // Exit code 2 refuses the prompt; the hook above ended with 0 and let it pass.
    hooks("exit 2");
    type("fix it");
    enter();
    expect((await screen.findByRole("alert")).textContent).toContain("Blocked by hook (beforeSubmitPrompt).");
    expect(field().value).toBe("fix it");
    expect(onLaunch).not.toHaveBeenCalled();
  });

  test("a declined folder gives the text back, and the files beside it", async () => {
    onLaunch.mockResolvedValue("");
    type("fix it");
    // Attached through the draft store, under the key of the new agent, instead of through the
    // file picker.
    act(() => setDraft(filesOf("__new_agent__"), ["a.txt"]));
    enter();
    await waitFor(() => expect(onLaunch).toHaveBeenCalled());
    // Waits, because the text is given back only after the launch has answered.
    await waitFor(() => expect(field().value).toBe("fix it"));
    expect(screen.getByLabelText("Remove a.txt")).toBeTruthy();
    expect(onSelect).not.toHaveBeenCalled();
  });

  test("compared models work in checkouts of their own", async () => {
    const user = userEvent.setup();
    await user.click(screen.getByRole("button", { name: "Compare" }));
    // The second entry has to be a model other than the current one, or the two launches would
    // share a model and the last check would fail.
    const other = screen.getAllByRole("menuitemcheckbox")[1] as HTMLElement;
    await user.click(other);
    type("fix it");
    enter();
    await waitFor(() => expect(onOpenToSide).toHaveBeenCalledWith("s2"));
    expect(onSelect).toHaveBeenCalledWith("s1");
    const worktrees = launched().map(({ worktree }) => worktree as string);
    // Two launches and two different paths: neither agent works in the other's checkout.
    expect(new Set(worktrees).size).toBe(2);
    for (const worktree of worktrees) {
      expect(git(worktree, "rev-parse", "--abbrev-ref", "HEAD")).toMatch(/^agent\/cmp-/);
    }
    expect(new Set(launched().map(({ model }) => model)).size).toBe(2);
  });

  test("nothing starts when the wished-for checkout can't be made", async () => {
    const user = userEvent.setup();
    const empty = path.join(workspace.folder, "empty");
    writeFiles(empty, { "a.txt": "a" });
    // A repository without a commit has no HEAD that a worktree could start from, so making the
    // checkout fails.
    git(empty, "init", "-q");
    trustRoot(empty);
    act(() => setWorkspaceRoot(empty));
    await user.click(screen.getByRole("button", { name: /^Mode: Build/ }));
    await user.click(screen.getByRole("menuitemcheckbox", { name: "Isolated worktree" }));
    await user.keyboard("{Escape}");
    type("fix it");
    enter();
    // The s flag lets the dot cross line breaks, as git's message may stand on a later line.
    expect((await screen.findByRole("alert")).textContent).toMatch(/nothing was started.*HEAD/s);
    expect(field().value).toBe("fix it");
    expect(onLaunch).not.toHaveBeenCalled();
  });

  test("a ready-made prompt brings its mode, and leaves what was written within reach", async () => {
    type("my own words");
    // The draft remains after the unmount, so the seed below meets a composer that already holds
    // "my own words".
    cleanup();
    const seed = { text: "Plan a new feature", mode: "plan", nonce: 1 } as const;
    render(<HomeComposer {...{ onLaunch, onSelect, onOpenToSide, seed }} />);
    // Found by waiting, since the seed is written in a microtask after the effect and not during
    // render.
    await screen.findByRole("button", { name: /^Mode: Plan/ });
    expect(field().value).toBe("Plan a new feature");
    fireEvent.keyDown(field(), { key: "ArrowUp" });
    expect(field().value).toBe("my own words");
    type("");
  });

  test("keeps its place while it is open, and asks for another window's choice when it opens", () => {
    const place = () => screen.getByRole("button", { name: /^Run: / }).getAttribute("aria-label");
    // Written straight to storage, as another window would do it; the open picker isn't told and
    // still shows Local.
    localStorage.setItem("tarnwick.runLocation", "cloud");
    type("fix it");
    expect(place()).toBe("Run: Local");
    cleanup();
    render(<HomeComposer {...{ onLaunch, onSelect, onOpenToSide }} />);
    expect(place()).toBe("Run: Cloud");
    // The location is shared by all composers of the window, so it is put back before later tests
    // launch anything.
    act(() => setRunLocation("local"));
    type("");
  });

  // Each command is answered with a notice and never launched as a goal. "/In-Cloud" shows that
  // capitals make no difference.
  test.each([
    ["/in-cloud", /Say what the cloud agent should do/],
    ["/In-Cloud fix it", /Sign in to run agents in the cloud/],
    ["/shell", /Say what to run/],
    ["/loop 10m check CI", /\/loop works in a conversation/],
    ["/btw why?", /\/btw works in a conversation/],
  ])("no model gets %s as a goal", async (text, notice) => {
    type(text);
    enter();
    expect((await screen.findByRole("alert")).textContent).toMatch(notice);
    expect(field().value.trim()).toBe(text);
    expect(onLaunch).not.toHaveBeenCalled();
    type("");
  });

  test("runs shell lines", async () => {
    setRunMode("run-everything");
    // Prints a line and then ends with 3, so that both the output and the exit code can be
    // checked.
    type("/shell cat a.txt; exit 3");
    enter();
    // Climbs two elements from the exit code to the block that also holds the output.
    expect((await screen.findByText("exit 3")).parentElement?.parentElement?.textContent).toContain("a\n");
  });
});

describe("a follow-up", () => {
  // Two messages are queued, at index 0 and 1; the test of the running agent relies on that
  // number.
  const session: AgentSession = {
    id: "agent-1",
    title: "T",
    goal: "g",
    sessionId: "s",
    status: "running",
    events: [],
    lanes: {},
    createdAt: 0,
    queued: ["one", "two"],
  };
  const calls = {
    onStop: vi.fn(),
    onSend: vi.fn<FollowUpComposerProps["onSend"]>(),
    onQueue: vi.fn(),
    onSteerQueued: vi.fn(),
    onConfigure: vi.fn(),
    onOpenMarketplace: vi.fn(),
    onSideChat: vi.fn(),
    onFork: vi.fn(),
    onCompact: vi.fn(),
  };
  const show = (running: boolean) =>
    render(<FollowUpComposer session={session} running={running} {...calls} />);
  // Reset and not just cleared: this also drops the rejection that one test gives to onSend.
  beforeEach(() => vi.resetAllMocks());

  test("keeps its images with its text until it is sent", async () => {
    const image = new File(["x"], "plan.png", { type: "image/png" });
    const { unmount } = show(false);
    type("Look at this");
    fireEvent.paste(field(), { clipboardData: { files: [image], items: [] } });
    await screen.findByLabelText("Remove image plan.png");
    unmount();
    show(false);
    expect(field().value).toBe("Look at this");
    expect(screen.getByLabelText("Remove image plan.png")).toBeTruthy();
    enter();
    await waitFor(() => expect(calls.onSend).toHaveBeenCalledOnce());
    expect(screen.queryByLabelText("Remove image plan.png")).toBeNull();
  });

  test("goes on where it ended when the user comes back", async () => {
    const { unmount } = show(false);
    type("Look");
    unmount();
    show(false);
    expect(document.activeElement).toBe(field());
    // The caret stands behind the last letter, at 4 for "Look", so typing goes on from there.
    expect(field().selectionStart).toBe("Look".length);
  });

  test("waits while the agent runs, unless it is to be sent at once", async () => {
    show(true);
    type("later");
    enter();
    await waitFor(() => expect(calls.onQueue).toHaveBeenCalledWith("later", []));
    type("now");
    enter({ ctrlKey: true });
    await waitFor(() => expect(calls.onSend).toHaveBeenCalledWith("now", undefined, undefined));
    // The field is empty by now, so Enter hurries a queued message instead: the last of the two,
    // index 1.
    enter();
    expect(calls.onSteerQueued).toHaveBeenCalledWith(1);
  });

  test.each([
    [false, "Send follow-up"],
    [true, "Stop the agent"],
  ])("can be written on after a click (running: %s)", async (running, button) => {
    show(running);
    await userEvent.type(field(), "hello");
    // userEvent moves the focus to a clicked button as a browser does, so the composer has to take
    // it back.
    await userEvent.click(screen.getByLabelText(button));
    expect(document.activeElement).toBe(field());
  });

  test("isn't stopped by the second click of the double one that has sent it", async () => {
    const { rerender } = show(false);
    await userEvent.type(field(), "hello");
    await userEvent.click(screen.getByLabelText("Send follow-up"));
    // The parent's answer to the send: the agent runs, and Stop is shown where Send was.
    rerender(<FollowUpComposer session={session} running {...calls} />);
    // The detail of a click event counts clicks in a row. With 2 it belongs to the double click
    // that sent the text and is ignored; with 1 it stops the agent.
    fireEvent.click(screen.getByLabelText("Stop the agent"), { detail: 2 });
    expect(calls.onStop).not.toHaveBeenCalled();
    fireEvent.click(screen.getByLabelText("Stop the agent"), { detail: 1 });
    expect(calls.onStop).toHaveBeenCalledOnce();
  });

  test("keeps its place while what it mentions is gathered", async () => {
    show(true);
    // The first message has to gather its context and the second doesn't, yet the second must not
    // overtake it.
    for (const text of ["look at @branch", "then test"]) {
      type(text);
      enter();
    }
    await waitFor(() => expect(calls.onQueue).toHaveBeenCalledTimes(2));
    // Only first lines are compared, since gathered context may follow the typed text.
    expect(calls.onQueue.mock.calls.map(([text]) => text.split("\n")[0])).toEqual([
      "look at @branch",
      "then test",
    ]);
  });

  test("comes back when it can't be sent, unless the user has gone on", async () => {
    calls.onSend.mockRejectedValue(new Error("No connection."));
    show(false);
    type("hello");
    enter();
    await screen.findByText("No connection.");
    expect(field().value).toBe("hello");
    // Sends again and fails again, but this time "next" is typed before the failure arrives.
    enter();
    type("next");
    // An empty async act lets the rejection be handled; "hello" must not overwrite "next" then.
    await act(async () => {});
    expect(field().value).toBe("next");
  });

  test("comes back when a guard refuses it, whether it is sent now, later or again and again", async () => {
    trustRoot(root);
    // grep -qv succeeds if some line lacks the word. A single line with "secret" in it makes grep
    // fail, and the hook ends with 2.
    writeFiles(root, {
      ".tarnwick/hooks.json": '{"hooks":{"beforeSubmitPrompt":[{"command":"grep -qv secret || exit 2"}]}}',
    });
    notifyWorkspaceChanged();
    // A running agent would get the text through onQueue, an idle one through onSend; the guard
    // has to stand before both.
    for (const running of [true, false]) {
      const { unmount } = show(running);
      type("a secret");
      enter();
      await screen.findByText("Blocked by hook (beforeSubmitPrompt).");
      expect(field().value).toBe("a secret");
      unmount();
    }
    const passed = [...calls.onQueue.mock.calls, ...calls.onSend.mock.calls].map(([text]) => text);
    expect(passed).not.toContain("a secret");
    show(false);
    // The prompt inside a loop is checked when the loop is set up, so a refused one is never
    // stored.
    type("/loop 5m a secret");
    enter();
    await screen.findByText("Blocked by hook (beforeSubmitPrompt).");
    expect(field().value).toBe("/loop 5m a secret");
    expect(loadSessionLoops()).toEqual([]);
  });

  test("has commands of its own", async () => {
    show(false);
    // Capitals and the blank in "30 s" are accepted, and the interval is raised to one minute,
    // 60_000 ms.
    type("/LOOP 30 s check CI");
    enter();
    await screen.findByText(/Looping every 1m/);
    expect(loadSessionLoops()).toMatchObject([{ agentId: "agent-1", everyMs: 60_000, prompt: "check CI" }]);
    // Without an interval the usage is shown and the text stays, so that it can be corrected.
    type("/loop check CI");
    enter();
    await screen.findByText(/^Usage: /);
    expect(field().value).toBe("/loop check CI");
    type("/loop off");
    enter();
    await screen.findByText("Loop stopped.");
    type("/btw ");
    enter();
    expect(calls.onSideChat).toHaveBeenCalledWith("");
    for (const command of ["/fork", "/compact"]) {
      type(command);
      enter();
    }
    // Checked without waiting: both commands call their callback during the key press, once each.
    expect([calls.onFork, calls.onCompact].map((call) => call.mock.calls.length)).toEqual([1, 1]);
    // No onInCloud is passed here, so the line isn't a command and is sent like any other text.
    type("/in-cloud fix it");
    enter();
    await waitFor(() => expect(calls.onSend).toHaveBeenCalledWith("/in-cloud fix it", undefined, undefined));
  });

  test("keeps a task that no cloud agent could take", async () => {
    // With this callback the command is carried out; when it rejects, its message is shown and the
    // task stays in the field.
    const onInCloud = async () => Promise.reject(new Error("No remote."));
    render(<FollowUpComposer session={session} running={false} {...calls} onInCloud={onInCloud} />);
    type("/in-cloud fix it");
    enter();
    await screen.findByText("No remote.");
    expect(field().value).toBe("/in-cloud fix it");
    type("");
  });

  test("is offered only what it carries out", async () => {
    show(false);
    type("/");
    // The first child of an option holds the command's name, apart from the rest of its text.
    const offered = screen.getAllByRole("option").map((option) => option.firstChild?.textContent);
    expect(offered).toEqual(expect.arrayContaining(["/loop", "/side", "/fork", "/goal"]));
    // These belong to the home composer or need a callback that show() doesn't pass, as /in-cloud
    // does.
    for (const name of ["/help", "/model", "/shell", "/in-cloud"]) expect(offered).not.toContain(name);
    type("");
  });

  test("a skill can become the chat's mode", async () => {
    show(false);
    type("/goal tidy up");
    // Alt+Enter takes the skill out of the text and makes it the mode; only "tidy up" remains to
    // be sent.
    enter({ altKey: true });
    await screen.findByText("Mode: /goal");
    expect(field().value).toBe("tidy up");
    enter();
    // The message opens with the skill's own text and ends with the typed task, although the field
    // no longer named the skill.
    await waitFor(() =>
      expect(calls.onSend.mock.calls[0]?.[0]).toMatch(/^# Skill: goal.*## Task\ntidy up$/s),
    );
  });
});
