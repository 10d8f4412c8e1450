/*
 * Drives a fleet from launch to undo, fork and commit against a test service, a scripted model and
 * a git repository in a folder of its own, then checks the records, the files, the commits and
 * what the model was sent. Before each test the shared variables are set anew; `replies` is the
 * script, and each request to the model takes its first entry, so a test fills it before the
 * prompt that uses it. Turns run on after the call that started them, so tests poll the record
 * until it has the wanted state. Settings, stubs and folders that one test adds are put back by
 * that test.
 */
import "fake-indexeddb/auto";
import { execFileSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  type ScriptedModel,
  type ScriptedReply,
  startScriptedModel,
} from "../../../tarnwick-orchestrator/testing/scriptedModel.ts";
import {
  startTestService,
  type TestFolders,
  testFolders,
} from "../../../tarnwick-orchestrator/testing/testService.ts";
import { questions, toasts } from "../../app/notices/notices.ts";
import { buildSettings } from "../../lib/buildSettings.ts";
import { wait } from "../../lib/wait.ts";
import { listCheckpoints } from "../../services/git/checkpoints.ts";
import { attachmentOf } from "../../services/images.ts";
import {
  continueSession,
  copySession,
  resolveCard,
  setOrchestratorOverride,
} from "../../services/orchestrator/index.ts";
import { DEFAULT_SETTINGS, saveSettings } from "../../services/settings/appSettings.ts";
import { startTestServer } from "../../services/testing/httpServer.ts";
import { memoryStorage } from "../../services/testing/memoryStorage.ts";
import { trustRoot } from "../../services/workspace/folderTrust.ts";
import { agreeTo } from "../agreedContent.ts";
import { lastAgentError, lastAgentSummary, pendingInputRequest } from "../session/record.ts";
import { normalizeStoredSessions } from "../storage/storedRecord.ts";
import type { AgentSession } from "../types.ts";
import { changesByFile } from "../undo/agentEdits.ts";
import { undoEdits } from "../undo/undoEdits.ts";
import { createAutoCommit } from "./autoCommit.ts";
import { createClearUp } from "./clearUp.ts";
import { createFleet } from "./fleet.ts";
import { leftBy } from "./workplaces.ts";

let folders: TestFolders;
let model: ScriptedModel;
let service: Awaited<ReturnType<typeof startTestService>>;
let fleet: ReturnType<typeof createFleet>;
/**
 * The model's script. The callback in `beforeEach` reads this variable at each request, so a test
 * can assign a new array in the middle and the next request takes its entries.
 */
let replies: ScriptedReply[];

const file = (name: string) => path.join(folders.root, name);
/**
 * The identity is given per call and isn't stored in the repository. Tests in which the fleet
 * makes the commit therefore set `user.name` and `user.email` with `git config` as well. A command
 * that fails throws, which fails the test; otherwise its output is returned.
 */
const git = (...args: string[]) =>
  execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@b.c", ...args], {
    cwd: folders.root,
    encoding: "utf8",
  });
const read = (name: string): ScriptedReply => ({ calls: [["read_file", { path: name }]] });
const write = (name: string, content: string): ScriptedReply => ({
  calls: [["write_file", { path: name, content }]],
});

beforeEach(async () => {
  folders = testFolders();
  replies = [];
  // A reply that calls a tool is followed by another request with the result. When the script has
  // run out, that request gets "Done.", so a script of one `write` makes a whole turn: the call,
  // then the closing text.
  model = await startScriptedModel(() => replies.shift() ?? { text: "Done." });
  service = await startTestService(folders, model.url);
  // The address must be set before the first launch, as the service listens at a new one for each
  // test.
  setOrchestratorOverride(service.client.base);
  trustRoot(folders.root);
  fleet = createFleet([]);
  // The baseline for the tests: one commit that holds `a.txt` with "one". Tests that go back to
  // the start expect this text again.
  writeFileSync(file("a.txt"), "one\n");
  git("init", "-q");
  git("add", "-A");
  git("commit", "-qm", "first");
});

afterEach(async () => {
  // The fleet goes first, so that it no longer follows the service when that stops. The folder
  // goes last, after those that read and write in it.
  fleet.dispose();
  setOrchestratorOverride(null);
  await service.stop();
  await model.stop();
  folders.remove();
});

/**
 * The cast hides that a thread may be gone, so this is for threads that are in the list. Records
 * are replaced when they change, so call it again rather than keep its result.
 */
const get = (id: string) => fleet.sessions.get(id) as AgentSession;
const launch = (goal: string) =>
  fleet.launch(goal, { workspaceRoot: folders.root, permission: "full-auto", model: "varo-frontier" });
/**
 * Reads the record anew at each try. The condition must give exactly `true`: a comparison such as
 * `followUps?.length === 1` does so even while the list is missing. The last three events become
 * the message of a failure and show where the turn got stuck.
 */
const until = (id: string, test: (session: AgentSession) => boolean) =>
  vi.waitFor(() => expect(test(get(id)), JSON.stringify(get(id).events.slice(-3))).toBe(true));
/**
 * A thread is also "completed" between turns and after `cancel`. Await `followUp` before this, or
 * wait for a trace of the new turn first; otherwise the end of the turn before may satisfy it. A
 * turn that fails never does.
 */
const finished = (id: string) => until(id, ({ status }) => status === "completed");
/**
 * Signal 0 reaches no process; it just asks whether one with this number exists. The call throws
 * when there is none, which counts as not alive.
 */
const isAlive = (pid: number) => {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};
/** A command that only its end keeps from being late. */
const endless = "echo $$ > endless; sleep 600; touch late";
/**
 * In the command, `$$` is the number of the shell itself and not of its `sleep`, so this tells
 * whether the whole command still runs. Before the file exists, nothing is at work.
 */
const isAtWork = () => existsSync(file("endless")) && isAlive(Number(readFileSync(file("endless"), "utf8")));
/**
 * The second check tells an end of the whole command from an end of its `sleep` alone: in that
 * case the shell would go on and create `late`. It passes as well when the command never began.
 */
async function expectEnded(): Promise<void> {
  await vi.waitFor(() => expect(isAtWork()).toBe(false));
  expect(existsSync(file("late"))).toBe(false);
}
/**
 * Waits until the foremost question holds the text, so that an answer doesn't go to another one.
 * In these tests `true` agrees and `null` leaves things as they are.
 */
async function answerQuestion(text: string, value: true | null): Promise<void> {
  await vi.waitFor(() => expect(questions.get()[0]?.message).toContain(text));
  questions.get()[0]?.answer(value);
}
const typesOf = (id: string) => get(id).events.map(({ type }) => type);

test("a launch, a follow-up and the way back to before each, with a commit in between", async () => {
  replies = [{ calls: [["read_file", { path: "a.txt" }]] }, write("a.txt", "two\n"), { text: "Changed." }];
  const id = await launch("change a");
  await finished(id);
  expect(get(id)).toMatchObject({
    title: "change a",
    lanes: { main: { status: "completed", summary: "Changed." } },
  });
  git("commit", "-qam", "agent's work");

  replies = [write("b.txt", "new\n"), { text: "Made b." }];
  // The count of events before a prompt is the place at which to cut. Turn 0 is the launch and
  // turn 1 the first follow-up, so turn 1 with this count takes back "make b" and leaves the
  // launch whole.
  const before = get(id).events.length;
  // The blanks around the text are dropped before it is stored, as the check of `followUps` shows.
  await fleet.followUp(id, " make b ");
  await finished(id);
  expect(existsSync(file("b.txt"))).toBe(true);
  expect(get(id).followUps).toEqual(["make b"]);

  // Kept from before the cut, since going back works the times out again from the turns that
  // remain.
  const { turnStartedAt, finishedAt } = get(id);
  await fleet.restoreToTurn(id, 1, before);
  // The kept prompt took the time that it took.
  expect(get(id).finishedAt).toBeLessThan(turnStartedAt as number);
  expect(get(id).turnStartedAt).toBeLessThanOrEqual(get(id).finishedAt as number);
  expect(finishedAt).toBeGreaterThan(get(id).finishedAt as number);
  expect(existsSync(file("b.txt"))).toBe(false);
  // The edit of the first turn stays, although it has been committed since: what is undone comes
  // from the events that are cut off, not from a comparison with the last commit.
  expect(readFileSync(file("a.txt"), "utf8")).toBe("two\n");
  // `sessionId` is null because the thread no longer continues the old session. A copy of the
  // conversation up to the cut takes its place, for the next message to start from.
  expect(get(id)).toMatchObject({ followUps: [], sessionId: null, status: "completed" });

  // Undoes the edits of the whole thread in the files, though "two" is what the last commit holds.
  // Unlike `restoreToTurn` it keeps the events and adds notes of the undoing.
  expect(await fleet.revertRun(id)).toBe(true);
  expect(readFileSync(file("a.txt"), "utf8")).toBe("one\n");

  // The thread goes on in a session of its own, which is told what it is about.
  await fleet.followUp(id, "again");
  await finished(id);
  // The line breaks are escaped twice: the message holds a real one, `JSON.stringify` turns it
  // into a backslash and an n, and the literal needs a backslash for that backslash.
  expect(JSON.stringify(model.requests.at(-1)?.messages)).toContain("User: change a\\n\\nYou: Changed.");
});

test("a session that was given no level of approvals shows the one that it has", async () => {
  const home = path.join(folders.root, ".tarnwick");
  mkdirSync(home, { recursive: true });
  writeFileSync(path.join(home, "permissions.json"), JSON.stringify({ defaultLevel: "full-auto" }));
  // The folder's own file asks for the level, so the user's agreement to exactly this wording is
  // recorded for this folder before the launch.
  agreeTo("permission", folders.root, ["the level “Full Auto”"]);
  // Doesn't use the helper, which would pass a level. Here none is given, and the record must take
  // over the one that the session really runs with.
  const id = await fleet.launch("look", { workspaceRoot: folders.root, model: "varo-frontier" });
  await finished(id);
  expect(get(id).permission).toBe("full-auto");
});

test("what is entered while the files go back follows when they have", async () => {
  replies = [write("first.txt", "new\n")];
  const id = await launch("make the first");
  await finished(id);
  const before = get(id).events.length;
  replies = [write("b.txt", "new\n")];
  await fleet.followUp(id, "make b");
  await finished(id);

  // Meant for "make c". Nothing that goes back asks the model, so the reply is still there when
  // that message goes out.
  replies = [write("c.txt", "late\n")];
  // Not awaited, so that the next message comes while the files are being restored. What had
  // waited in the queue is set aside at the start, and what is entered from then on stays in it
  // until the thread is back.
  const isBack = fleet.restoreToTurn(id, 1, before);
  await fleet.followUp(id, "make c");
  await isBack;
  // Both conditions are needed. Right after the cut the thread is "completed" with no follow-up at
  // all; only once "make c" has gone out is the length 1 again.
  await until(id, ({ status, followUps }) => status === "completed" && followUps?.length === 1);
  expect(get(id)).toMatchObject({ followUps: ["make c"], queued: [] });
  expect(existsSync(file("b.txt"))).toBe(false);
  // The edit of `b.txt` has left the events along with its turn, while those of the turns before
  // and after it are there.
  expect(changesByFile(get(id).events, folders.root).map(({ path }) => path)).toEqual(["first.txt", "c.txt"]);
});

test("going back, or a fork, forgets no undo of what was done before", async () => {
  replies = [read("a.txt"), write("a.txt", "two\n")];
  const id = await launch("change a");
  await finished(id);
  const before = get(id).events.length;
  // The user's undo in two steps, as the interface would do it: the old text goes back into the
  // file, then the thread is told that this file is reverted.
  writeFileSync(file("a.txt"), "one\n");
  fleet.setReverted(id, { "a.txt": "1/1" });
  replies = [read("a.txt"), write("a.txt", "three\n")];
  await fleet.followUp(id, "change it again");
  await finished(id);
  // The second edit of the same file clears the mark, since there is something to undo again.
  expect(get(id).reverted).toEqual({});
  // `fork` takes the index of the last event to keep, `restoreToTurn` the number of events. With
  // `before` at 10, index 9 and count 10 cut at the same place, so both threads must end up alike.
  const fork = (await fleet.fork(id, before - 1)) as string;
  await fleet.restoreToTurn(id, 1, before);
  for (const thread of [get(id), get(fork)]) {
    expect(changesByFile(thread.events, folders.root)).toEqual([]);
    // The value is `true` and no longer "1/1", because `cutFiles` makes the mark anew from the
    // undo noted among the events. The later edit that had cleared it is cut off.
    expect(thread.reverted).toEqual({ "a.txt": true });
  }
});

test("a message takes no other's place that is still on its way", async () => {
  // The last message of each request, in the order in which the model was asked.
  const heard = () => JSON.stringify(model.requests.map(({ messages }) => messages.at(-1)?.content));
  const id = await launch("first");
  // Both calls are made before either has got anywhere. The later one must neither overtake the
  // earlier nor take its place.
  await Promise.all([fleet.followUp(id, "second"), fleet.followUp(id, "third")]);
  await until(id, ({ status, followUps }) => status === "completed" && followUps?.length === 2);
  expect(heard()).toMatch(/first.*second.*third/);
  // With a picture it can't wait in the queue: it cuts the one before off, of which the agent knows all the same.
  const picture = [{ media_type: "image/png", data: "AA==" }];
  await Promise.all([fleet.followUp(id, "fourth"), fleet.followUp(id, "fifth", picture)]);
  await vi.waitFor(() => expect(JSON.stringify(model.requests.at(-1)?.messages)).toMatch(/fourth.*fifth/));
});

test("a message sent at once ends what the agent does, which nobody would see any more", async () => {
  // `$!` is the number of the background process, not of the shell that started it. In the script
  // that shell then waits, and `wait_seconds` lets the model go on while it does.
  const server = "sleep 600 & echo $! > server";
  replies = [
    { calls: [["shell", { command: `${server}; wait`, wait_seconds: 1 }]] },
    { calls: [["shell", { command: `echo begun > log; ${endless}` }]] },
    { text: "Blue." },
  ];
  const id = await launch("work");
  await vi.waitFor(() => expect(isAtWork()).toBe(true));
  // Sent while the endless command runs. It must not wait for that to end, but end it.
  await fleet.followUp(id, "make it blue");
  await finished(id);
  await expectEnded();
  // Two requests for the first turn, one per command, and one for the new message. A fourth would
  // mean that the stopped turn had gone on as well.
  expect(model.requests).toHaveLength(3);
  const told = JSON.stringify(model.requests.at(-1)?.messages);
  for (const part of ["work", "echo begun", "make it blue"]) expect(told).toContain(part);
  // The command was cut short, yet what it had written by then is recorded as an edit, so it can
  // be shown and undone.
  expect(get(id).events).toContainEqual(expect.objectContaining({ type: "diff", path: "log" }));
  // What it serves is still wanted.
  expect(isAlive(Number(readFileSync(file("server"), "utf8")))).toBe(true);
  fleet.cancel(id);
});

test("a server that an agent left running ends with its thread, or with the folder in which it works", async () => {
  const serve = async () => {
    // `exec` puts `sleep` in the place of the shell under the same number, so the number in the
    // file is that of the server itself.
    const command = "echo $$ > server; exec sleep 600";
    replies = [{ calls: [["shell", { command, wait_seconds: 1 }]] }, { text: "Serving." }];
    const id = await launch("serve");
    await until(id, ({ status }) => status === "completed");
    // Read at once, because the second thread writes its own number into the same file.
    const pid = Number(readFileSync(file("server"), "utf8"));
    return { session: get(id), isThere: () => isAlive(pid) };
  };
  // The two run one after the other, as each `await` in the list ends before the next begins. They
  // share `replies` and the file `server`, so they could not run together.
  const [deleted, archived] = [await serve(), await serve()];
  // The record is given a folder of its own, which isn't created. It stands for a thread that
  // works apart from the others.
  const own = { ...archived.session, worktree: file(".tarnwick/worktrees/own") };
  const clearUp = createClearUp([deleted.session, own]);
  // The clear-up compares this list with the one before. The deleted thread is missing from it, so
  // its server ends; the other is there and not archived, so its server stays.
  await clearUp([own]);
  expect([deleted.isThere(), archived.isThere()]).toEqual([false, true]);
  // Archived by mistake, and at once in use again.
  void clearUp([{ ...own, archived: true }]);
  // Comes while the call before it may still be at work. The newest list counts, so a thread that
  // is no longer archived keeps its server.
  await clearUp([own]);
  expect(archived.isThere()).toBe(true);
  await clearUp([{ ...own, archived: true }]);
  expect(archived.isThere()).toBe(false);
});

test("undoing a thread keeps what others did in the same files, and can be taken back", async () => {
  // Only the first and the last line ever differ. The four lines between them keep the two changes
  // apart, so that one can be undone without touching the other.
  const lines = (first: string, last: string) => `${first}\n2\n3\n4\n5\n${last}\n`;
  writeFileSync(file("a.txt"), lines("1", "6"));
  writeFileSync(file("mine.txt"), "before\n");
  replies = [read("a.txt"), write("a.txt", lines("one", "6")), write("new/b.txt", "new\n")];
  const id = await launch("one");
  await finished(id);
  writeFileSync(file("a.txt"), lines("one", "six"));
  writeFileSync(file("mine.txt"), "after\n");

  expect(await fleet.revertRun(id)).toBe(true);
  const texts = () => [readFileSync(file("a.txt"), "utf8"), readFileSync(file("mine.txt"), "utf8")];
  expect(texts()).toEqual([lines("1", "six"), "after\n"]);
  // The agent's file was the only thing in this folder, so the folder has to go with it.
  expect(existsSync(file("new"))).toBe(false);

  // The newest notice is the one that offers to take the undoing back. `run` gives no promise to
  // wait for, hence the polling below.
  toasts.get().at(-1)?.action?.run();
  await vi.waitFor(() => {
    expect(existsSync(file("new/b.txt"))).toBe(true);
    expect(texts()).toEqual([lines("one", "six"), "after\n"]);
  });
  // One snapshot was taken before the prompt and one before the undoing. Others may lie among
  // them, in whatever order.
  const kept = (await listCheckpoints(folders.root)).map(({ title }) => title);
  expect(kept).toEqual(expect.arrayContaining(["Before “one”", "Before undoing “one”"]));
});

test("the thread says once what is too large for a checkpoint", async () => {
  // Large enough to be left out of the snapshot, which the thread has to mention.
  writeFileSync(file("film.bin"), Buffer.alloc(11 * 1024 * 1024));
  const remarks = (id: string) =>
    get(id).events.flatMap((event) => (event.type === "checkpoint" ? event.label : []));
  replies = [];
  const id = await launch("one");
  await finished(id);
  expect(remarks(id)).toEqual([expect.stringContaining("1 new file, 11 MB")]);
  await fleet.followUp(id, "two");
  await finished(id);
  // The file is as large as before at the second prompt, but the thread has said so already.
  expect(remarks(id)).toHaveLength(1);
});

test("where both changed the same line, the user decides", async () => {
  replies = [read("a.txt"), write("a.txt", "agent\n")];
  const id = await launch("change a");
  await finished(id);
  writeFileSync(file("a.txt"), "mine\n");
  // The undoing waits for the user, so it is started without `await`, the question answered, and
  // only then the result awaited. Gives whether it was done and what the file holds.
  const answer = async (value: unknown) => {
    const done = fleet.revertRun(id);
    await vi.waitFor(() => expect(questions.get()[0]?.message).toContain("a.txt"));
    questions.get()[0]?.answer(value);
    return [await done, readFileSync(file("a.txt"), "utf8")];
  };
  // The same thread is undone three times in a row. That works because the first two answers leave
  // "mine" in the file: `null` calls it off, and "others" keeps the user's line yet counts as
  // done. "all" brings back the line from before the agent.
  expect(await answer(null)).toEqual([false, "mine\n"]);
  expect(await answer("others")).toEqual([true, "mine\n"]);
  expect(await answer("all")).toEqual([true, "one\n"]);

  replies = [read("a.txt"), write("a.txt", "agent\n")];
  await fleet.followUp(id, "change a again");
  await finished(id);
  writeFileSync(file("a.txt"), "mine\n");
  // The agent moves a file that holds the user's text and adds a line. Undoing has to take away
  // that line and the move, and bring the user's text back under its old name.
  replies = [{ calls: [["shell", { command: "mv a.txt moved.txt; echo more >> moved.txt" }]] }];
  await fleet.followUp(id, "move it");
  await finished(id);
  expect(await answer("others")).toEqual([true, "mine\n"]);
  expect(existsSync(file("moved.txt"))).toBe(false);
});

test("a folder without git has its files back, too", async () => {
  rmSync(file(".git"), { recursive: true });
  const id = await launch("look");
  await finished(id);
  const before = get(id).events.length;
  // `a.txt` is written twice in one turn. Going back must pass through both edits to "one", and
  // not stop at "two".
  replies = [read("a.txt"), write("a.txt", "two\n"), write("a.txt", "three\n"), write("b.txt", "b\n")];
  await fleet.followUp(id, "change a");
  await finished(id);
  await fleet.restoreToTurn(id, 1, before);
  expect([readFileSync(file("a.txt"), "utf8"), existsSync(file("b.txt"))]).toEqual(["one\n", false]);
  expect(get(id).followUps).toEqual([]);
});

test("a prompt that comes while the files are still recorded for the one before keeps its own record", async () => {
  // Not awaited: the thread is in the list before its files are recorded, and the second prompt
  // has to come in that gap.
  const started = launch("first");
  await vi.waitFor(() => expect(fleet.sessions.getAll()).toHaveLength(1));
  const id = fleet.sessions.getAll()[0]?.id as string;
  const second = fleet.followUp(id, "second");
  await Promise.all([started, second]);
  await finished(id);
  // One entry per prompt, by turn. Going back looks up `checkpoints[turn]`, so a missing or shared
  // entry would restore the files of another prompt.
  expect(get(id).checkpoints).toEqual([expect.any(String), expect.any(String)]);
});

test("a roll-back that can't be done keeps the thread and says so", async () => {
  replies = [read("a.txt"), write("a.txt", "agent\n")];
  const id = await launch("look");
  await finished(id);
  writeFileSync(file("a.txt"), "mine\n");
  // As an earlier version has stored it.
  const events = get(id).events.map((event) => ({ ...event, before: undefined, after: undefined }));
  // Leaves nothing to restore from: the events lose the texts from before and after, and the
  // snapshot for turn 1 names a reference that doesn't exist. The user's "mine" also differs from
  // what the agent wrote.
  fleet.sessions.updateOpen(id, (session) => ({
    ...session,
    followUps: ["more"],
    checkpoints: [null, "refs/tarnwick/gone"],
    events: events as AgentSession["events"],
  }));
  // With a count of 1 the edit lies in the part to be cut off, so there is something that would
  // have to be undone.
  await fleet.restoreToTurn(id, 1, 1);
  // Files and thread go back together or not at all. As the files can't, the follow-up and the
  // events must be there unchanged.
  expect(get(id)).toMatchObject({ status: "completed", followUps: ["more"], events });
  expect(toasts.get().at(-1)?.text).toContain("The files could not be restored, so the thread was kept");
});

test("queued follow-ups go out one per finished turn", async () => {
  // The slow answer keeps the first turn busy while the queue is filled and sorted.
  replies = [{ text: "A slow answer of many pieces.", delayMs: 30 }];
  const id = await launch("first");
  await fleet.followUpWhenFree(id, "third");
  // The blank text is not queued, which leaves "third" and "second".
  for (const text of ["second", " "]) fleet.enqueueFollowUp(id, text);
  // Moves the second entry to the front, giving "second", "third". The next call names a place
  // beyond the end and changes nothing; had it moved the entry to the last place, the order would
  // be reversed.
  fleet.reorderQueued(id, 1, 0);
  fleet.reorderQueued(id, 0, 5);
  expect(get(id).queued).toEqual(["second", "third"]);
  await until(id, (s) => s.status === "completed" && s.followUps?.length === 2);
  expect(get(id).followUps).toEqual(["second", "third"]);
  // One start per turn: the launch and the two messages, which were not sent as one.
  expect(typesOf(id).filter((type) => type === "session_started")).toHaveLength(3);
});

test("what would fail as the message before it waits until the agent can answer again", async () => {
  // The pause leaves time to queue two messages before the turn fails for want of credit.
  replies = [{ calls: [["shell", { command: "sleep 0.5" }]] }, { status: 402, error: "No credit left" }];
  const id = await launch("first");
  for (const text of ["second", "third"]) fleet.enqueueFollowUp(id, text);
  await until(id, ({ status }) => status === "failed");
  // Any message would fail for the same reason, so even this call leaves the queue alone. It goes
  // on once a message sent by hand has been answered.
  fleet.sendWaiting();
  expect(get(id)).toMatchObject({ status: "failed", queued: ["second", "third"] });
  await fleet.followUp(id, "Please try that again.");
  await until(id, (s) => s.status === "completed" && s.queued?.length === 0);
  expect(get(id).followUps).toEqual(["Please try that again.", "second", "third"]);

  // This one message was refused; others may fare better.
  replies = [{ calls: [["shell", { command: "sleep 0.5" }]] }, { status: 400, error: "Forbidden words" }];
  await fleet.followUp(id, "fourth");
  fleet.enqueueFollowUp(id, "fifth");
  // A refused message says little about the next one, so "fifth" goes out by itself although
  // "fourth" failed.
  await until(id, (s) => s.status === "completed" && s.followUps?.at(-1) === "fifth");

  const refusal = { status: 400, error: "Something odd" };
  // Two refusals in a row: "sixth" fails, "seventh" is tried and fails too. After the second
  // failure "eighth" waits, so that a whole queue isn't used up against the same wall.
  replies = [{ calls: [["shell", { command: "sleep 0.5" }]] }, refusal, refusal];
  await fleet.followUp(id, "sixth");
  for (const text of ["seventh", "eighth"]) fleet.enqueueFollowUp(id, text);
  await until(id, (s) => s.status === "failed" && s.followUps?.at(-1) === "seventh");
  fleet.sendWaiting();
  expect(get(id)).toMatchObject({ status: "failed", queued: ["eighth"] });
});

test("a message whose pictures are described keeps its place in the queue", async () => {
  // Nobody describes them here: that is tried for a while.
  replies = [{ text: "A slow answer.", delayMs: 20 }];
  const id = await launch("first");
  const thumb = "data:image/png;base64,AAAA";
  const images = [{ media_type: "image/png", data: "AAAA" }];
  // Not awaited, as describing the picture takes a while. The message has to take its place in the
  // queue at once, or the next one would get ahead of it.
  void fleet.followUpWhenFree(id, "like this", images, [{ name: "a", thumb }]);
  fleet.enqueueFollowUp(id, "then test");
  // Until the description is there, the text in the queue ends in a placeholder for the pictures.
  expect(get(id).queued).toEqual([expect.stringMatching(/^like this\n\n<attached_images /), "then test"]);
  await until(id, (s) => s.status === "completed" && s.followUps?.length === 2);
  // When no description can be had, the message says so and goes out, still ahead of the one
  // entered after it.
  expect(get(id).followUps).toEqual([expect.stringContaining("temporarily unavailable"), "then test"]);
});

test("a window that opens before the pictures of a waiting message are described goes on with that", async () => {
  // The first request for a description is never answered, so the first window can't get one. The
  // second request, from the next window, is.
  let asked = 0;
  const cloud = await startTestServer((_request, response) => {
    if (asked++ > 0) response.end('data: {"delta":"A red circle."}\n\ndata: [DONE]\n\n');
  });
  const { controlPlaneBase } = buildSettings;
  buildSettings.controlPlaneBase = cloud.url;
  replies = [{ calls: [["shell", { command: "sleep 1" }]] }];
  const id = await launch("first");
  await until(id, () => typesOf(id).includes("terminal"));
  fleet.enqueueFollowUp(id, "like this", [attachmentOf({ name: "a", thumb: "data:image/png;base64,AAAA" })]);
  // The window may close only once the first request is out; otherwise the new window's request
  // would be the first and would stay without an answer.
  await vi.waitFor(() => expect(asked).toBe(1));
  reopenWindow();
  fleet.sendWaiting();
  await until(id, (s) => s.status === "completed" && s.followUps?.length === 1);
  expect(get(id).followUps).toEqual([expect.stringMatching(/^like this\n\n.*\nA red circle\./)]);
  buildSettings.controlPlaneBase = controlPlaneBase;
  await cloud.close();
});

test("another agent gets a waiting message once its pictures are described", async () => {
  // Settled by the test, which so decides when the description arrives.
  const description = Promise.withResolvers<void>();
  const asked = vi.fn();
  const cloud = await startTestServer(async (_request, response) => {
    asked();
    await description.promise;
    response.end('data: {"delta":"A red circle."}\n\ndata: [DONE]\n\n');
  });
  const { controlPlaneBase } = buildSettings;
  buildSettings.controlPlaneBase = cloud.url;
  replies = [{ calls: [["shell", { command: "sleep 30" }]] }];
  const id = await launch("first");
  fleet.enqueueFollowUp(id, "like this", [attachmentOf({ name: "a", thumb: "data:image/png;base64,AAAA" })]);
  const start = vi.fn(async () => {});
  const handedOver = fleet.handOverQueued(id, start);
  await vi.waitFor(() => expect(asked).toHaveBeenCalled());
  // The request for the description is under way and the message isn't complete, so the other
  // agent must not have started yet.
  expect(start).not.toHaveBeenCalled();
  description.resolve();
  expect(await handedOver).toBe(true);
  expect(start).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(/^like this\n\n.*\nA red circle\./));
  // The message has left the queue with the first call, so there is nothing to hand over a second
  // time.
  expect(await fleet.handOverQueued(id, start)).toBe(false);
  buildSettings.controlPlaneBase = controlPlaneBase;
  await cloud.close();
});

test("a queued text can steer the running turn", async () => {
  // The command holds the turn open long enough for the queued text to reach it.
  replies = [{ calls: [["shell", { command: "sleep 0.5" }]] }, { text: "Yes." }];
  const id = await launch("work");
  await until(id, () => typesOf(id).includes("tool_call"));
  fleet.enqueueFollowUp(id, "use tabs");
  // Pressed again before the agent has answered.
  expect(await Promise.all([0, 0, 0].map((index) => fleet.steerQueued(id, index)))).toEqual([
    true,
    true,
    true,
  ]);
  expect(get(id).queued).toEqual([]);
  await finished(id);
  // Three calls for the same entry count as success, but the text reaches the agent once.
  expect(typesOf(id).filter((type) => type === "steered")).toHaveLength(1);
  // Now the queue is empty and the turn over, so there is nothing to steer with.
  expect(await fleet.steerQueued(id, 0)).toBe(false);
});

test("an approval waits for the user; stopping ends the agent's command", async () => {
  replies = [{ calls: [["shell", { command: "touch approved" }]] }, { text: "Done." }];
  // Needs another level than the helper gives: with "full-auto" the command would run without
  // asking.
  const id = await fleet.launch("touch", { workspaceRoot: folders.root, permission: "default-approvals" });
  await until(id, (session) => pendingInputRequest(session) !== null);
  const card = pendingInputRequest(get(id))?.id as string;
  // Answers at the service itself, past the fleet. The fleet has to notice from the events that
  // the turn goes on.
  await resolveCard(get(id).sessionId as string, card, { kind: "confirm", choice: "once" });
  await finished(id);
  expect(existsSync(file("approved"))).toBe(true);

  replies = [{ calls: [["shell", { command: endless }]] }];
  const other = await launch("wait");
  await vi.waitFor(() => expect(isAtWork()).toBe(true));
  fleet.cancel(other);
  // The status changes at once, within the call to `cancel`. The process ends later, which is why
  // that is polled.
  expect(get(other).status).toBe("completed");
  await expectEnded();
});

test("a new deny rule holds for a thread that is there already, even in full autonomy", async () => {
  const id = await launch("hello");
  await finished(id);
  mkdirSync(file(".tarnwick"), { recursive: true });
  // Written after the first turn, so the rule can only take effect if it is read again for a
  // thread that exists. The helper's level doesn't ask for approval, yet the rule must win.
  writeFileSync(file(".tarnwick/permissions.json"), JSON.stringify({ terminal: { deny: ["touch"] } }));
  replies = [{ calls: [["shell", { command: "touch forbidden" }]] }];
  await fleet.followUp(id, "touch it");
  await finished(id);
  expect(get(id).events).toContainEqual(expect.objectContaining({ type: "tool_result", ok: false }));
  expect(existsSync(file("forbidden"))).toBe(false);
});

test("deleting a session while it starts stops its agent", async () => {
  replies = [{ calls: [["shell", { command: endless }]] }];
  const started = launch("wait");
  // The thread is listed while `launch` is still under way. This is the moment at which it is
  // deleted, when the agent may not have begun its command.
  await vi.waitFor(() => expect(fleet.sessions.getAll()).toHaveLength(1));
  const removed = fleet.remove(fleet.sessions.getAll()[0]?.id as string);
  await answerQuestion("its agent", true);
  await removed;
  await started;
  // Time in which it would begin.
  await new Promise((resolve) => setTimeout(resolve, 1200));
  await expectEnded();
  expect(fleet.sessions.getAll()).toEqual([]);
});

test("a server that an agent has left running ends only once the user has agreed", async () => {
  // With `wait_seconds` the turn ends after the second reply while the command runs on. The thread
  // is finished, but a process of it is left.
  replies = [{ calls: [["shell", { command: endless, wait_seconds: 1 }]] }, { text: "It runs." }];
  const id = await launch("serve");
  await finished(id);
  const kept = fleet.remove(id);
  // Names the command that still runs. Without the user's agreement the thread is neither removed
  // nor its process ended.
  await answerQuestion("endless", null);
  await kept;
  expect(get(id).archived).toBeFalsy();
  expect(isAtWork()).toBe(true);
  // Takes the list from before the archiving, so that the later call sees the thread change from
  // in use to archived.
  const clearUp = createClearUp(fleet.sessions.getAll());
  const archived = fleet.setArchived(id, true);
  await answerQuestion("endless", true);
  await archived;
  expect(get(id).archived).toBe(true);
  await clearUp(fleet.sessions.getAll());
  await vi.waitFor(async () => expect(await leftBy(get(id).sessionId ?? "")).toEqual([]));
  expect(isAtWork()).toBe(false);
  // Nothing of it runs any more, so this removal asks no question; one would leave the call
  // waiting for an answer.
  await fleet.remove(id);
  expect(fleet.sessions.getAll()).toEqual([]);
});

test("a session that was deleted at work comes back stopped, with its snapshots, and goes on", async () => {
  writeFileSync(file("b.txt"), "mine\n");
  replies = [{ calls: [["shell", { command: endless }]] }];
  const id = await launch("wait");
  await vi.waitFor(() => expect(isAtWork()).toBe(true));
  const clearUp = createClearUp(fleet.sessions.getAll());
  const snapshots = await listCheckpoints(folders.root);
  expect(snapshots).toHaveLength(1);

  const kept = fleet.remove(id);
  await answerQuestion("its agent", null);
  await kept;
  expect(isAtWork()).toBe(true);
  const removed = fleet.remove(id);
  await answerQuestion("its agent", true);
  await removed;
  expect(fleet.sessions.getAll()).toEqual([]);
  // The list includes the deleted thread for as long as it can be brought back. Given the shorter
  // list, the clear-up would take the snapshots of a thread that may return.
  await clearUp(fleet.sessions.getWithDeleted());
  toasts.get().at(-1)?.action?.run();
  await clearUp(fleet.sessions.getWithDeleted());
  expect(await listCheckpoints(folders.root)).toEqual(snapshots);
  // It was at work when it was deleted. It comes back as stopped, since its agent has been ended
  // and nothing would ever finish the turn.
  expect(get(id)).toMatchObject({ goal: "wait", status: "completed" });
  replies = [{ text: "Here again." }];
  await fleet.followUp(id, "go on");
  await until(id, (session) => lastAgentSummary(session) === "Here again.");
  await expectEnded();
});

test("a model that can't be served is replaced by Auto once", async () => {
  // The first request is turned down because of the model, the second, for the same prompt, gets
  // the answer. The switch shows as a status and not as a failure.
  replies = [{ status: 404, error: "model_not_found" }, { text: "Hello." }];
  const id = await launch("hello");
  await finished(id);
  expect(get(id).pickedModelId).toBe("auto");
  expect(typesOf(id)).not.toContain("agent_failed");
  expect(get(id).events).toContainEqual(
    expect.objectContaining({ type: "status", label: expect.stringContaining("Switched to Auto") }),
  );
});

test("Auto takes over where a model fails in the middle, and does nothing again", async () => {
  const failure: ScriptedReply = { status: 404, error: "model_not_found" };
  const deploy = (name: string): ScriptedReply => ({
    calls: [["shell", { command: `echo ${name} >> log` }]],
  });
  // Three entries per turn: a command, a failure in the middle, and the closing text from the
  // model that takes over.
  replies = [deploy("one"), failure, { text: "One." }, deploy("two"), failure, { text: "Two." }];
  const id = await launch("deploy");
  await finished(id);
  await fleet.followUp(id, "and the other");
  await finished(id);
  const sent = JSON.stringify(model.requests.at(-1)?.messages);
  for (const done of ["echo one", "echo two"]) expect(sent).toContain(done);
  // Two pieces mean that the prompt stands in the request exactly once. The takeover must continue
  // the turn and not put the same prompt to the agent again.
  expect(sent.split("and the other")).toHaveLength(2);
});

test("an answer to an agent that is gone goes on as a message, and one that can't arrive opens its question again", async () => {
  const id = await launch("ask");
  await finished(id);
  const prompts = [{ question: "Which database?", options: [{ label: "Postgres" }] }];
  // Built on an event of the thread, from which it takes the remaining fields; type, id and
  // prompts are replaced.
  const question = { ...get(id).events[0], type: "question", id: "q", prompts };
  // Puts the thread in the state after its agent is gone: failed, with the open question as its
  // sole event. Used twice, so it also clears what the first answer left.
  const ask = () =>
    fleet.sessions.update(id, (s) => ({ ...s, status: "failed", events: [question as never] }));
  ask();
  fleet.answerQuestion(id, "q", [{ choice: 0 }]);
  await until(id, (s) => s.status === "completed" && s.followUps?.length === 1);
  // The answer is worded as question and chosen label: choice 0 gives "Which database? Postgres",
  // which the agent understands without its old session.
  expect(get(id).followUps).toEqual(["Which database? Postgres"]);
  expect(typesOf(id)).toContain("question_answered");

  await service.stop();
  ask();
  fleet.answerQuestion(id, "q", [{ choice: 0 }]);
  // The question shows as answered at once. When the message then can't reach the service, that
  // event is taken out again and the list is back to one entry.
  expect(typesOf(id)).toEqual(["question", "question_answered"]);
  await until(id, () => typesOf(id).length === 1);
});

test("each finished turn is committed where the user wants that, and nothing but its own files", async () => {
  saveSettings({ ...DEFAULT_SETTINGS, autoCommit: "commit-push", commitMessageSource: "files" });
  const commit = createAutoCommit(fleet.sessions);
  const commits: Promise<void>[] = [];
  // The fleet doesn't wait for what its listeners start, so the commits are collected here and
  // awaited before the next step.
  fleet.completions.add((session) => void commits.push(commit(session)));
  git("config", "user.name", "A");
  git("config", "user.email", "a@b.c");
  writeFileSync(file("mine.txt"), "half");
  // One file of the user's is untracked and the other staged. Neither may get into the agent's
  // commits, and the staged one must still be staged afterwards.
  writeFileSync(file("staged.txt"), "half");
  git("add", "staged.txt");

  replies = [write("b.txt", "1"), { calls: [["shell", { command: "sleep 5" }]] }];
  const stopped = await launch("stopped");
  await until(stopped, () => typesOf(stopped).filter((type) => type === "tool_call").length === 2);
  // Stopped, not finished, so `b.txt` is left uncommitted even when another thread commits later.
  fleet.cancel(stopped);
  replies = [write("new/c.txt", "2")];
  const id = await launch("done");
  await finished(id);
  await Promise.all(commits);
  replies = [write("d.txt", "3")];
  await fleet.followUp(id, "more");
  await finished(id);
  await Promise.all(commits);
  expect(git("log", "--format=%s", "--name-only", "-2").trim().split(/\n+/)).toEqual([
    "Update d.txt",
    "d.txt",
    "Update c.txt",
    "new/c.txt",
  ]);
  // The user's files are as they were, and the stopped thread's file is still there. The
  // repository has no remote, hence the notice that nothing was pushed.
  expect(git("status", "--porcelain")).toBe("A  staged.txt\n?? b.txt\n?? mine.txt\n");
  expect(toasts.get().at(-1)?.text).toContain("Not pushed");
  saveSettings(DEFAULT_SETTINGS);
});

test("what a command has changed until it was stopped can be undone", async () => {
  const shell = (command: string) => ({ calls: [["shell", { command }]] }) as (typeof replies)[number];
  replies = [write("before.txt", "1"), shell("echo agent > stopped.txt; sleep 30")];
  const id = await launch("stop me");
  await expect.poll(() => existsSync(file("stopped.txt"))).toBe(true);
  fleet.cancel(id);
  const changed = () => get(id).events.flatMap((event) => (event.type === "diff" ? [event.path] : []));
  await expect.poll(changed).toEqual(["before.txt", "stopped.txt"]);
  expect(get(id).status).toBe("completed");

  replies = [shell("echo agent > again.txt; sleep 30")];
  // Not awaited, because the turn is to be taken back while its command runs.
  void fleet.followUp(id, "again");
  await expect.poll(() => existsSync(file("again.txt"))).toBe(true);
  await until(id, () => typesOf(id).filter((type) => type === "session_started").length === 2);
  // The index of an event equals the number of events before it, so this serves as the count at
  // which the second turn is cut off.
  const start = typesOf(id).lastIndexOf("session_started");
  await fleet.restoreToTurn(id, 1, start);
  // Just the file of the second turn goes, although the command that made it was still running.
  // The one from the first, stopped turn stays.
  expect([existsSync(file("again.txt")), existsSync(file("stopped.txt"))]).toEqual([false, true]);
});

test("a finished turn leaves out the files in which the user had begun, and names them", async () => {
  saveSettings({ ...DEFAULT_SETTINGS, autoCommit: "commit", commitMessageSource: "files" });
  git("config", "user.name", "A");
  git("config", "user.email", "a@b.c");
  const lines = (first: string, last: string) => `${first}\nit's\n3\n4 é\n${last}`;
  writeFileSync(file("a.txt"), lines("1", "5"));
  writeFileSync(file("b.txt"), "1\n");
  git("add", "-A");
  git("commit", "-qm", "lines");
  // Both files have uncommitted work of the user's before the agent starts. In `a.txt` the two
  // change different lines, in `b.txt` the same one; either way the whole file is left out.
  writeFileSync(file("a.txt"), lines("1", "half"));
  writeFileSync(file("b.txt"), "half\n");
  replies = [
    read("a.txt"),
    read("b.txt"),
    write("a.txt", lines("agent", "half")),
    write("b.txt", "agent\n"),
    write("c.txt", "agent\n"),
  ];
  const id = await launch("change them");
  await finished(id);
  await createAutoCommit(fleet.sessions)(get(id));
  expect(git("show", "--name-only", "--format=")).toBe("c.txt\n");
  // Nothing is left staged: a half-prepared commit would mix with the user's next one.
  expect(git("diff", "--cached", "--name-only")).toBe("");
  expect(git("diff", "--name-only")).toBe("a.txt\nb.txt\n");
  expect(readFileSync(file("a.txt"), "utf8")).toBe(lines("agent", "half"));
  expect(toasts.get().at(-1)?.text).toContain("left out: a.txt, b.txt");
  saveSettings(DEFAULT_SETTINGS);
});

test("what the user has undone is in no later commit", async () => {
  saveSettings({ ...DEFAULT_SETTINGS, autoCommit: "commit", commitMessageSource: "files" });
  git("config", "user.name", "A");
  git("config", "user.email", "a@b.c");
  writeFileSync(file("a.txt"), "1\n2\n");
  git("add", "-A");
  git("commit", "-qm", "lines");
  replies = [read("a.txt"), write("a.txt", "agent\n2\n")];
  const id = await launch("change it");
  await finished(id);
  // The user replaces the agent's line by hand and marks the edit as undone. The file still
  // differs from the last commit, but that difference is the user's.
  writeFileSync(file("a.txt"), "by hand\n2\n");
  fleet.setReverted(id, { "a.txt": "1/1" });
  replies = [write("next.txt", "next\n")];
  void fleet.followUp(id, "go on");
  // The call above isn't awaited, so the thread may still be "completed" from the turn before. The
  // new file proves that this turn has begun.
  await expect.poll(() => existsSync(file("next.txt"))).toBe(true);
  await finished(id);
  await createAutoCommit(fleet.sessions)(get(id));
  expect(git("show", "--name-only", "--format=")).toBe("next.txt\n");
  saveSettings(DEFAULT_SETTINGS);
});

test("what is undone after its commit and done in another way is committed again", async () => {
  saveSettings({ ...DEFAULT_SETTINGS, autoCommit: "commit", commitMessageSource: "files" });
  git("config", "user.name", "A");
  git("config", "user.email", "a@b.c");
  const lines = (first: string, last: string) => `${first}\n2\n3\n4\n${last}\n`;
  writeFileSync(file("a.txt"), lines("1", "5"));
  git("add", "-A");
  git("commit", "-qm", "lines");
  const commitWork = createAutoCommit(fleet.sessions);
  // Reads from the last commit and not from the folder, where the text may already be newer.
  const committed = () => git("show", "HEAD:a.txt");
  replies = [read("a.txt"), write("a.txt", lines("agent", "5"))];
  const id = await launch("change it");
  await finished(id);
  await commitWork(get(id));
  expect(committed()).toBe(lines("agent", "5"));
  // The file goes back to "1" while the last commit still holds "agent". The next edit must be
  // committed against that, although the thread counts the first one as undone.
  writeFileSync(file("a.txt"), lines("1", "5"));
  fleet.setReverted(id, { "a.txt": "1/1" });
  replies = [read("a.txt"), write("a.txt", lines("better", "5"))];
  void fleet.followUp(id, "do it better");
  await expect.poll(() => readFileSync(file("a.txt"), "utf8")).toBe(lines("better", "5"));
  await finished(id);
  await commitWork(get(id));
  expect(committed()).toBe(lines("better", "5"));
  saveSettings(DEFAULT_SETTINGS);
});

test("what the user writes and commits while a model words the message stays the user's", async () => {
  saveSettings({ ...DEFAULT_SETTINGS, autoCommit: "commit", commitMessageSource: "ai" });
  git("config", "user.name", "A");
  git("config", "user.email", "a@b.c");
  const lines = (first: string, last: string) => `${first}\n2\n3\n4\n${last}\n`;
  for (const name of ["a.txt", "b.txt"]) writeFileSync(file(name), lines("1", "5"));
  git("add", "-A");
  git("commit", "-qm", "lines");
  writeFileSync(file("a.txt"), lines("1", "user"));
  const change = (name: string, last: string) => [read(name), write(name, lines("agent", last))];
  replies = [...change("a.txt", "user"), ...change("b.txt", "5")];
  const id = await launch("change both");
  await finished(id);
  // The request for the message arrives in the middle of the commit, and the handler plays the
  // user. It commits the user's own line of `a.txt` alone, puts the agent's line back beside it,
  // and begins to write in `b.txt`.
  const cloud = await startTestServer((_request, response) => {
    writeFileSync(file("a.txt"), lines("1", "user"));
    git("commit", "-qm", "the user's", "--", "a.txt");
    writeFileSync(file("a.txt"), lines("agent", "user"));
    writeFileSync(file("b.txt"), lines("agent", "half"));
    response.end(`data: ${JSON.stringify({ delta: "In words" })}\n\ndata: [DONE]\n\n`);
  });
  const { controlPlaneBase } = buildSettings;
  buildSettings.controlPlaneBase = cloud.url;
  await createAutoCommit(fleet.sessions)(get(id));
  buildSettings.controlPlaneBase = controlPlaneBase;
  await cloud.close();
  expect(git("log", "-2", "--format=%s")).toBe("In words\nthe user's\n");
  // The user's commit has taken "user", so the agent's commit adds just its first line on top.
  expect(git("show", "HEAD:a.txt")).toBe(lines("agent", "user"));
  // The user has begun to write in this file since the turn ended, so it is left out and the
  // commit still holds its old text.
  expect(git("show", "HEAD:b.txt")).toBe(lines("1", "5"));
  saveSettings(DEFAULT_SETTINGS);
});

test("what an agent's commands make of its files is in its commit, too", async () => {
  saveSettings({ ...DEFAULT_SETTINGS, autoCommit: "commit", commitMessageSource: "files" });
  git("config", "user.name", "A");
  git("config", "user.email", "a@b.c");
  const format: ScriptedReply = { calls: [["shell", { command: "sed -i 's/^ *//' a.txt" }]] };
  replies = [
    write("a.txt", "  one\n  two\n"),
    format,
    read("a.txt"),
    write("a.txt", "one\n  three\n"),
    format,
  ];
  const id = await launch("write and format it");
  await finished(id);
  await createAutoCommit(fleet.sessions)(get(id));
  // Each edit is followed by a command that strips the leading blanks: "  one, two" becomes "one,
  // two", then "  three" becomes "three". The commit holds the result of the last command, not the
  // text that the agent wrote itself.
  expect(git("show", "HEAD:a.txt")).toBe("one\nthree\n");
  saveSettings(DEFAULT_SETTINGS);
});

test("a commit holds what commands made, moved and changed, and nothing that others wrote meanwhile", async () => {
  saveSettings({ ...DEFAULT_SETTINGS, autoCommit: "commit", commitMessageSource: "files" });
  git("config", "user.name", "A");
  git("config", "user.email", "a@b.c");
  const lines = (first: string, last: string) => `${first}\n2\n3\n4\n5\n${last}\n`;
  writeFileSync(file("a.txt"), lines("1", "6"));
  writeFileSync(file("gone.txt"), "x\n");
  git("add", "-A");
  git("commit", "-qm", "lines");
  const shell = (command: string): ScriptedReply => ({ calls: [["shell", { command }]] });
  // Covers what a command can do to files: move one that the agent made, create one, delete a
  // tracked one, make a link, and write bytes that are not text.
  replies = [
    read("a.txt"),
    write("a.txt", lines("agent", "6")),
    write("x.txt", "x\n"),
    shell(
      "mv x.txt y.txt; echo lock > lock.json; rm gone.txt; ln -s /bin/sh link; printf 'a\\0b' > bytes.bin",
    ),
    // The user writes while nothing of the agent runs.
    {
      text: "It is nearly done: one look, then that was all.",
      delayMs: 700,
      calls: [["shell", { command: "true" }]],
    },
  ];
  const id = await launch("work");
  // The slow answer is coming in and no command runs, so what is written now can't be taken for
  // the agent's work.
  await until(id, () => typesOf(id).includes("token"));
  writeFileSync(file("a.txt"), lines("agent", "half"));
  writeFileSync(file("mine.txt"), "half\n");
  await finished(id);
  await createAutoCommit(fleet.sessions)(get(id));
  // `x.txt` is missing because it was made and moved within the turn. Without `--no-renames` git
  // might pair a deleted file with a new one and list them as a single entry.
  expect(git("show", "--name-status", "--format=", "--no-renames").trim().split("\n")).toEqual([
    "A\tbytes.bin",
    "D\tgone.txt",
    "A\tlink",
    "A\tlock.json",
    "A\ty.txt",
  ]);
  expect(git("status", "--porcelain")).toBe(" M a.txt\n?? mine.txt\n");
  expect(toasts.get().at(-1)?.text).toContain("left out: a.txt");

  expect(await fleet.revertRun(id)).toBe(true);
  // Undoing changes the folder and leaves the commit. So the files that the commit added count as
  // deleted, and `gone.txt`, which the commit removed, is back as untracked.
  expect(git("status", "--porcelain")).toBe(
    " M a.txt\n D bytes.bin\n D link\n D lock.json\n D y.txt\n?? gone.txt\n?? mine.txt\n",
  );
  expect(readFileSync(file("a.txt"), "utf8")).toBe(lines("1", "half"));
  saveSettings(DEFAULT_SETTINGS);
});

test("what a commit can't hold, as it lies in a submodule or beside the folder, is named", async () => {
  saveSettings({ ...DEFAULT_SETTINGS, autoCommit: "commit", commitMessageSource: "files" });
  git("config", "user.name", "A");
  git("config", "user.email", "a@b.c");
  const source = mkdtempSync(path.join(tmpdir(), "module-"));
  execFileSync(
    "sh",
    ["-c", "git init -q; echo 1 > part.txt; git add -A; git -c user.name=A -c user.email=a@b.c commit -qm 1"],
    { cwd: source },
  );
  // Git refuses to clone a submodule from a local path unless this is allowed, so it is allowed
  // for this one command.
  git("-c", "protocol.file.allow=always", "submodule", "--quiet", "add", source, "module");
  git("commit", "-qm", "module");
  replies = [write("module/new.txt", "1"), write("b.txt", "1")];
  const id = await launch("write both");
  await finished(id);
  await createAutoCommit(fleet.sessions)(get(id));
  expect(git("show", "--name-only", "--format=")).toBe("b.txt\n");
  expect(toasts.get().at(-1)?.text).toContain("To be committed elsewhere: module/new.txt.");

  mkdirSync(file("part"));
  replies = [write("../beside.txt", "1"), write("c.txt", "1")];
  // The thread works in a folder within the repository. What it writes next to that folder belongs
  // to the same repository, yet it lies outside its workspace and isn't committed.
  const beside = await fleet.launch("write beside", { workspaceRoot: file("part"), permission: "full-auto" });
  await finished(beside);
  await createAutoCommit(fleet.sessions)(get(beside));
  expect(git("show", "--name-only", "--format=")).toBe("part/c.txt\n");
  expect(toasts.get().at(-1)?.text).toContain(`To be committed elsewhere: ${file("beside.txt")}.`);
  // Lies outside the test's own folder, so it has to be removed here.
  rmSync(source, { recursive: true });
  saveSettings(DEFAULT_SETTINGS);
});

test("what commands change in the repositories within another one is named at the commit, and can be undone", async () => {
  saveSettings({ ...DEFAULT_SETTINGS, autoCommit: "commit", commitMessageSource: "files" });
  const sh = (command: string) =>
    execFileSync("sh", ["-c", command], { cwd: folders.root, encoding: "utf8" });
  const commit = "git -c user.name=A -c user.email=a@b.c commit -qm 1";
  const repository = `git init -q; seq 9 >n.txt; git add n.txt; ${commit}`;
  // Makes two kinds of inner repository: `module` is registered as a submodule, while
  // `vendor/inner` merely lies there and the outer one knows nothing of it.
  sh(`git config user.name A; git config user.email a@b.c; mkdir -p ../source vendor/inner
    (cd ../source; ${repository}); (cd vendor/inner; ${repository})
    git -c protocol.file.allow=always submodule --quiet add ../source module; ${commit}`);
  const command = "echo 1 >b.txt; echo 1 | tee module/new.txt >vendor/inner/new.txt; sed -i s/2/two/ */n.txt";
  replies = [{ calls: [["shell", { command }]] }];
  const id = await launch("work in all");
  await finished(id);
  await createAutoCommit(fleet.sessions)(get(id));
  expect(git("show", "--name-only", "--format=")).toBe("b.txt\n");
  const [, elsewhere = ""] = String(toasts.get().at(-1)?.text).split("To be committed elsewhere: ");
  // Cuts off the full stop that ends the notice and sorts the names, as their order there doesn't
  // matter.
  expect(elsewhere.slice(0, -1).split(", ").sort()).toEqual([
    "module/n.txt",
    "module/new.txt",
    "vendor/inner/new.txt",
  ]);
  const { events } = get(id);
  // Called without a snapshot, so the old contents have to come from the events alone.
  await undoEdits({ root: folders.root, snapshot: null, events, title: "Before" });
  // Both inner repositories print nothing, which means no difference from their commits. The
  // listing shows that `b.txt` is gone from the outer folder.
  expect(sh("git -C module status --short; git -C vendor/inner status --short; ls *.txt")).toBe("a.txt\n");
  saveSettings(DEFAULT_SETTINGS);
});

test("what it did in a further folder is named at the commit, and undone with the rest", async () => {
  saveSettings({ ...DEFAULT_SETTINGS, autoCommit: "commit", commitMessageSource: "files" });
  git("config", "user.name", "A");
  git("config", "user.email", "a@b.c");
  const extra = mkdtempSync(path.join(tmpdir(), "extra-"));
  const sh = (command: string) => execFileSync("sh", ["-c", command], { cwd: extra, encoding: "utf8" });
  sh(
    "seq 9 >n.txt; cp n.txt old.txt; git init -q; git add -A; git -c user.name=A -c user.email=a@b.c commit -qm 1",
  );
  trustRoot(extra);
  // Ends with `git add`, so the agent has changed the index of the further folder as well as its
  // files.
  const command = `echo 1 >>a.txt; cd ${extra}; sed -i s/2/two/ n.txt; mv old.txt new.txt; git add -A`;
  replies = [write(`${extra}/made.txt`, "made\n"), { calls: [["shell", { command }]] }];
  const id = await fleet.launch("work in both", {
    workspaceRoot: folders.root,
    extraRoots: [extra],
    permission: "full-auto",
  });
  await finished(id);
  sh("sed -i s/8/mine/ n.txt");
  await createAutoCommit(fleet.sessions)(get(id));
  expect(git("show", "--name-only", "--format=")).toBe("a.txt\n");
  const names = ["made.txt", "n.txt", "new.txt", "old.txt"].map((name) => path.join(extra, name));
  // The moved file is named twice, under its old and its new name, since both have to be committed
  // there.
  for (const name of names) expect(toasts.get().at(-1)?.text).toContain(name);

  expect(await fleet.revertRun(id)).toBe(true);
  expect(readFileSync(file("a.txt"), "utf8")).toBe("one\n");
  // The sole difference left is the user's line, and it isn't staged. So the index has gone back
  // along with the files.
  expect(sh("git status --porcelain; sed -n '2p;8p' n.txt")).toBe(" M n.txt\n2\nmine\n");
  await toasts.get().at(-1)?.action?.run();
  await vi.waitFor(() => {
    // After the undoing is taken back, `old.txt` is moved away again and the user's line is still
    // there.
    expect(readdirSync(extra).sort()).toEqual([".git", "made.txt", "n.txt", "new.txt"]);
    expect(readFileSync(path.join(extra, "n.txt"), "utf8")).toBe("1\ntwo\n3\n4\n5\n6\n7\nmine\n9\n");
  });
  rmSync(extra, { recursive: true });
  saveSettings(DEFAULT_SETTINGS);
});

test("what commands change in the repositories of a folder that is none can be undone", async () => {
  const sh = (command: string) =>
    execFileSync("sh", ["-c", command], { cwd: folders.root, encoding: "utf8" });
  // Runs the same command in both repositories. The folder around them has none, so a change can't
  // be found by asking git there.
  const both = (command: string) => sh(`for part in api web; do (cd $part; ${command}); done`);
  sh("rm -r .git; mkdir api web");
  both("seq 9 >n.txt; seq 5 >old.txt; git init -q; git add .");
  both("git -c user.name=A -c user.email=a@b.c commit -qm 1");
  const command = "sed -i s/2/two/ */n.txt; rm web/old.txt; echo 1 >web/new.txt";
  replies = [write("api/made.txt", "1"), { calls: [["shell", { command }]] }];
  const id = await launch("work in both");
  await finished(id);
  sh("sed -i s/8/mine/ web/n.txt");
  const { events } = get(id);
  const changed = changesByFile(events, folders.root).map(({ path }) => path);
  expect(changed.sort()).toEqual(["api/made.txt", "api/n.txt", "web/n.txt", "web/new.txt", "web/old.txt"]);
  await undoEdits({ root: folders.root, snapshot: null, events, title: "Before" });
  expect(both("git status --short")).toBe(" M n.txt\n");
  expect(sh("sed -n '2p;8p' web/n.txt")).toBe("2\nmine\n");
});

test("what was stopped, or kept out by a hook, is in the next commit", async () => {
  saveSettings({ ...DEFAULT_SETTINGS, autoCommit: "commit", commitMessageSource: "files" });
  git("config", "user.name", "A");
  git("config", "user.email", "a@b.c");
  mkdirSync(file(".git/hooks"), { recursive: true });
  // Refuses the commit when a staged file contains "bad": `git grep` then succeeds, and the `!`
  // turns that into a failure. Git runs a hook only if it is executable, hence the mode.
  writeFileSync(file(".git/hooks/pre-commit"), "#!/bin/sh\n! git grep --cached -q bad\n", { mode: 0o755 });
  const commit = createAutoCommit(fleet.sessions);
  replies = [write("stopped.txt", "1"), { calls: [["shell", { command: "sleep 5" }]] }];
  const id = await launch("write b");
  await until(id, () => typesOf(id).filter((type) => type === "tool_call").length === 2);
  fleet.cancel(id);
  // One whole round: script, prompt, end of the turn, commit. The commit is awaited so that the
  // checks after it see its result.
  const goOn = async (text: string, ...next: typeof replies) => {
    replies = next;
    await fleet.followUp(id, text);
    await finished(id);
    await commit(get(id));
  };
  await goOn("go on", write("b.txt", "bad\n"), write("kept.txt", "1"));
  // The hook has refused, and the files are untracked as before, with nothing left in the index.
  expect(git("status", "--porcelain")).toBe("?? b.txt\n?? kept.txt\n?? stopped.txt\n");
  await goOn("mend it", write("b.txt", "good\n"));
  // The commit takes the mended file and also what waited from the two turns before: the file of
  // the stopped turn and the one that the refused commit held.
  expect(git("show", "--format=", "--name-only")).toBe("b.txt\nkept.txt\nstopped.txt\n");

  // What the user has taken out again is the user's to commit.
  git("reset", "-q", "HEAD~1");
  await goOn("one more", write("more.txt", "1"));
  // After the reset the three files differ from the last commit again. They were committed once,
  // so they no longer count as waiting, and just the new file goes in.
  expect(git("show", "--format=", "--name-only")).toBe("more.txt\n");
  saveSettings(DEFAULT_SETTINGS);
});

test("a thread outlives the service that ran it", async () => {
  replies = [write("b.txt", "1"), { calls: [["shell", { command: "sleep 5" }]] }];
  const id = await launch("make b");
  await until(id, () => typesOf(id).filter((type) => type === "tool_call").length === 2);
  await service.stop();
  // Starts on the same folders, so the new service finds what the old one stored there. It has
  // another address, which must be set before the fleet can reach it.
  service = await startTestService(folders, model.url);
  setOrchestratorOverride(service.client.base);
  await until(id, ({ status }) => status === "failed");
  expect(lastAgentError(get(id))).toContain("restarted");

  replies = [{ text: "Again." }];
  await fleet.followUp(id, "go on");
  await finished(id);
  expect(lastAgentSummary(get(id))).toBe("Again.");
  // The events from before the end must be neither lost nor delivered a second time.
  expect(typesOf(id).filter((type) => type === "diff")).toHaveLength(1);
  expect(JSON.stringify(model.requests.at(-1)?.messages)).toContain("Created b.txt");
});

test("an agent on another computer stops as soon as that can be reached, and the thread tells what it did", async () => {
  vi.stubGlobal("sessionStorage", memoryStorage());
  const folder = `ssh://ada@devbox${folders.root}`;
  trustRoot(folder);
  // Sets the address for this folder alone. By default it is the local test service, which plays
  // the other computer; another address plays a broken connection.
  const connect = (url = service.client.base) => setOrchestratorOverride(url, folder);
  connect();
  // The first command waits for the file `go`, so the test decides when the agent moves on.
  replies = [
    { calls: [["shell", { command: "until [ -e go ]; do sleep 0.1; done; touch done" }]] },
    { calls: [["shell", { command: "sleep 60" }]] },
    write("late.txt", "late"),
  ];
  const id = await fleet.launch("work", {
    workspaceRoot: folder,
    permission: "full-auto",
    model: "varo-frontier",
  });
  await until(id, () => typesOf(id).includes("tool_call"));
  // The port of a tunnel that is gone.
  connect("http://127.0.0.1:9");
  // The order to stop can't be delivered now. It must be remembered and carried out once the
  // connection is back.
  fleet.cancel(id);
  await vi.waitFor(() => expect(toasts.get().at(-1)?.text).toMatch(/devbox can't be reached/));
  writeFileSync(file("go"), "");
  // The agent has gone on by itself while out of reach, as its second request shows.
  await vi.waitFor(() => expect(model.requests).toHaveLength(2));
  connect();
  // The edit made during that time reaches the thread afterwards.
  await until(id, () => typesOf(id).includes("diff"));
  replies = [{ text: "Here again." }];
  await fleet.followUp(id, "go on");
  await until(id, () => lastAgentSummary(get(id)) === "Here again.");
  expect(existsSync(file("late.txt"))).toBe(false);
  setOrchestratorOverride(null);
  vi.unstubAllGlobals();
});

/** What the next window makes of the threads, as they were stored. */
function reopenWindow(): void {
  // A deep copy, as the stored records would be: the new fleet shares no object with the old one.
  // `pickUp` then takes up the threads that were not finished.
  const stored = structuredClone(fleet.sessions.getAll());
  fleet.dispose();
  fleet = createFleet(stored);
  fleet.pickUp();
}

test("an agent that goes on while the window is gone is followed again, with nothing lost or doubled", async () => {
  replies = [
    write("b.txt", "1"),
    { text: "Half of it.", calls: [["shell", { command: "until [ -e go ]; do sleep 0.1; done" }]] },
    { text: "All of it.", delayMs: 5 },
  ];
  const id = await launch("make b");
  // The command has started and waits for `go`, so the window closes in the middle of a turn.
  await until(id, () => typesOf(id).includes("terminal"));
  reopenWindow();
  expect(get(id).status).toBe("running");
  writeFileSync(file("go"), "");
  await finished(id);
  // A second fleet that starts with no events and has to fetch the whole turn from the service.
  // Its list is the measure: an event lost or doubled over the reopening would make the two
  // differ.
  const reader = createFleet([{ ...get(id), status: "running", events: [] }]);
  reader.pickUp();
  await vi.waitFor(() => expect(reader.sessions.getAll()[0]?.status).toBe("completed"));
  expect(get(id).events).toEqual(reader.sessions.getAll()[0]?.events);
  reader.dispose();
});

test("a message that never arrived goes out again by itself, with an image the user is asked to send it", async () => {
  const id = await launch("hello");
  await finished(id);
  // The state of a thread whose window closed while sending: it counts as running, with a message
  // id that the service has never received.
  const lost = { status: "running", finishedAt: undefined, messageId: crypto.randomUUID() } as const;
  const requests = model.requests.length;
  fleet.sessions.patch(id, { ...lost, followUps: ["more"] });
  reopenWindow();
  await until(id, (s) => s.status === "completed" && !s.queued?.length && s.followUps?.length === 1);
  // Exactly one request more, so the message went out once.
  expect(model.requests).toHaveLength(requests + 1);

  // Pictures are listed by turn, with the launch at 0, so the third place belongs to "see". This
  // message isn't sent again by itself: the thread fails and tells the user.
  const image = [{ id: "i", name: "a.png", url: "data:," }] as never;
  fleet.sessions.patch(id, {
    ...lost,
    followUps: ["more", "see"],
    promptImages: [null, null, image],
    queued: ["later"],
  });
  reopenWindow();
  await until(id, ({ status }) => status === "failed");
  expect(lastAgentError(get(id))).toContain("closed before");
  // What waited behind the failed message stays in the queue, and follows once "see" has been sent
  // by hand.
  expect(get(id).queued).toEqual(["later"]);
  await fleet.followUp(id, "see");
  await until(id, (s) => s.status === "completed" && s.followUps?.at(-1) === "later");

  // Now the service doesn't know the session either, so there is nothing that could be continued
  // and the turn counts as cut off.
  fleet.sessions.patch(id, { ...lost, sessionId: "unknown" });
  reopenWindow();
  await until(id, ({ status }) => status === "failed");
  expect(lastAgentError(get(id))).toContain("cut off");
});

test("a message that the window left before it could send it goes out from the next one, and the queue behind it", async () => {
  const id = await launch("hello");
  await finished(id);
  void fleet.followUp(id, "second");
  fleet.enqueueFollowUp(id, "third");
  // The prompt is in the record before the call has reached the service. Otherwise the new window
  // couldn't know of it.
  expect(get(id).followUps).toEqual(["second"]);
  reopenWindow();
  await until(id, ({ status, followUps }) => status === "completed" && followUps?.length === 2);
  const heard = JSON.stringify(model.requests.map(({ messages }) => messages.at(-1)?.content));
  // Each message was heard once and in order: the lost one first, then the one that had waited
  // behind it.
  expect(heard).toBe('["hello","second","third"]');
});

test("the first message is kept when the agent never heard of it", async () => {
  const id = await launch("first");
  fleet.cancel(id);
  await fleet.followUp(id, "second");
  await finished(id);
  // Passes the record through the same step as stored threads, which must not drop a first prompt
  // that was stopped right away.
  const [stored] = normalizeStoredSessions([structuredClone(get(id))]);
  expect(stored).toMatchObject({ goal: "first", followUps: ["second"] });
});

test("two copies of a thread and the thread itself know nothing of each other's tasks", async () => {
  const id = await launch("common past");
  await finished(id);
  replies = [{ text: "A slow answer of many pieces.", delayMs: 30 }];
  await fleet.followUp(id, "word ORIGINAL");
  // Made while the follow-up is being answered. A busy thread with a follow-up is copied up to
  // before that prompt, so the copies hold the common past without "ORIGINAL".
  const copies = (await Promise.all([fleet.fork(id), fleet.fork(id)])) as string[];
  await Promise.all(copies.map((copy, i) => fleet.followUp(copy, `word COPY${i}`)));
  await fleet.followUpWhenFree(id, "second ORIGINAL");
  for (const one of [id, ...copies]) await until(one, (s) => s.status === "completed" && !s.queued?.length);
  const texts = model.requests.map(({ messages }) => JSON.stringify(messages));
  const words = ["ORIGINAL", "COPY0", "COPY1"];
  // No request may hold two of the three words, as that would mean that one thread had learned of
  // another's task.
  for (const text of texts) expect(words.filter((word) => text.includes(word)).length).toBeLessThan(2);
  for (const word of words) {
    expect(texts.some((text) => text.includes("common past") && text.includes(word))).toBe(true);
  }
});

test("a fork from before a prompt, and a thread that was taken back there, know what was said until then", async () => {
  replies = [{ text: "Red or blue." }];
  const id = await launch("propose colours");
  await finished(id);
  const before = get(id).events.length;
  for (const text of ["take red", "paint it"]) {
    await fleet.followUp(id, text);
    await finished(id);
  }
  const fork = (await fleet.forkAtTurn(id, 1, before)) as string;
  // Forked before the first fork has sent anything. It has no session yet, so the past that it was
  // given must be passed on to its own copy.
  const again = (await fleet.fork(fork)) as string;
  await fleet.restoreToTurn(id, 1, before);
  for (const [at, colour] of [fork, again, id].entries()) {
    await fleet.followUp(colour, `take number ${at}`);
    await finished(colour);
    // The first message of the request is left out; what counts is the conversation after it.
    const told = JSON.stringify(model.requests.at(-1)?.messages.slice(1));
    for (const part of ["propose colours", "Red or blue.", `take number ${at}`]) expect(told).toContain(part);
    expect(told).not.toMatch(/take red|paint it|resuming/);
    // The new prompt stands in the request exactly once, and none of those for the other two
    // threads is there.
    expect(told.split("take number")).toHaveLength(2);
  }
});

// The different delays stop the message at different points on its way, from before it is sent to
// while it is being answered. The result must be the same for each.
test.each([0, 5, 20, 60, 200])(
  "what was stopped %d ms after it was sent is known to the agent that goes on, and to no fork from before it",
  async (delay) => {
    const id = await launch("propose colours");
    await finished(id);
    const before = get(id).events.length;
    replies = [{ text: "A slow answer of many pieces.", delayMs: 100 }];
    // Not awaited, since the point is to cancel while the call is still under way.
    void fleet.followUp(id, "take RED");
    await wait(delay);
    fleet.cancel(id);
    replies = [];
    await fleet.followUp(id, "paint it");
    await finished(id);
    const told = () => JSON.stringify(model.requests.at(-1)?.messages.slice(1));
    expect(told()).toMatch(/propose colours.*take RED.*paint it/);
    // Exactly once: the stopped message must be neither forgotten nor told twice.
    expect(told().split("take RED")).toHaveLength(2);

    const fork = (await fleet.forkAtTurn(id, 1, before)) as string;
    await fleet.followUp(fork, "take blue");
    await finished(fork);
    expect(told()).toMatch(/propose colours.*take blue/);
    expect(told()).not.toMatch(/RED|paint it/);
  },
);

test("a fork made during the first task knows what that is", async () => {
  replies = [{ text: "A slow answer of many pieces.", delayMs: 30 }];
  const id = await launch("build a shop");
  await until(id, ({ status }) => status === "running");
  // During the first task there is no earlier prompt to go back to. The fork gets no session, and
  // its next message tells what the thread was about.
  const fork = (await fleet.fork(id)) as string;
  await fleet.followUp(fork, "with a red sign");
  for (const one of [id, fork]) await finished(one);
  const told = model.requests.map(({ messages }) => JSON.stringify(messages.slice(1)));
  expect(told.find((text) => text.includes("red sign"))).toContain("build a shop");
  // The other thread has made a single request. The fork must not have set its agent to work on
  // the same task.
  expect(told.filter((text) => !text.includes("red sign"))).toHaveLength(1);
});

test("a fork from before a prompt that is on its way knows all that was said", async () => {
  replies = [{ text: "Red or blue." }];
  const id = await launch("propose colours");
  await finished(id);
  void fleet.followUp(id, "take red");
  // No session has started for "take red" yet, so there is no event that marks where to cut. The
  // copy is then made without the message that the record names as its newest.
  const fork = (await fleet.forkAtTurn(id, 1, get(id).events.length)) as string;
  await fleet.followUp(fork, "take blue");
  for (const one of [id, fork]) await finished(one);
  const told = model.requests.map(({ messages }) => JSON.stringify(messages.slice(1)));
  const [blue] = told.filter((text) => text.includes("take blue"));
  expect(blue).toContain("Red or blue.");
  expect(blue).not.toContain("take red");
});

test("a copy without the newest message knows the earlier ones, also after the service has ended", async () => {
  const id = await launch("common past");
  await finished(id);
  await fleet.followUp(id, "word ORIGINAL");
  await finished(id);
  // With a new service the past can't come from memory, so the copy has to be made from what is
  // stored.
  await service.stop();
  service = await startTestService(folders, model.url);
  setOrchestratorOverride(service.client.base);
  const { sessionId, messageId } = get(id);
  const copy = copySession(sessionId as string, { without: messageId });
  const asked = model.requests.length;
  await continueSession(copy, "word COPY", { model_class: "varo-frontier", spend_chunk_usd: 0 });
  // The answer isn't followed by a fleet here, so the number of requests tells when the message
  // has arrived.
  await vi.waitFor(() => expect(model.requests.length).toBeGreaterThan(asked));
  const told = JSON.stringify(model.requests.at(-1)?.messages);
  expect(told).toContain("common past");
  expect(told).not.toContain("ORIGINAL");
});

test("whoever goes back to where the service began anew hears what the thread is about", async () => {
  const id = await launch("propose colours");
  await finished(id);
  const before = get(id).events.length;
  // The service doesn't know this session and begins a new one for the next message. Before "take
  // red" that new session has no conversation of its own to copy.
  fleet.sessions.patch(id, { sessionId: "unknown" });
  await fleet.followUp(id, "take red");
  await finished(id);
  await fleet.restoreToTurn(id, 1, before);
  await fleet.followUp(id, "take blue");
  await finished(id);
  const told = JSON.stringify(model.requests.at(-1)?.messages.slice(1));
  expect(told).toContain("propose colours");
  expect(told).not.toContain("take red");
});

test("forks stand on their own and are named once", async () => {
  const id = await launch("hello");
  await finished(id);
  fleet.sessions.patch(id, { compareGroup: "models" });
  // Index 1 is the last event to be kept, so the copy has two.
  const copy = (await fleet.fork(id, 1)) as string;
  expect(get(copy).compareGroup).toBeUndefined();
  // A fork of a fork: the old ending is removed from the name before the new one is added.
  const again = (await fleet.fork(copy)) as string;
  expect([get(copy).events.length, get(again).name]).toEqual([2, "hello (fork)"]);
  // Before turn 0 there would be nothing in the thread, so no copy is made.
  expect(await fleet.forkAtTurn(id, 0, 1)).toBeNull();
  expect(get((await fleet.forkAtTurn(id, 1, 3)) as string)).toMatchObject({ sessionId: null, followUps: [] });
});

test("a service that can't be reached fails the session with words that help", async () => {
  await service.stop();
  const id = await launch("hello");
  // The failure may come after `launch` has returned, so the status is polled. The helper for
  // finished turns would never be satisfied here.
  await vi.waitFor(() => expect(get(id).status).toBe("failed"));
  expect(get(id).events.at(-1)).toMatchObject({
    type: "agent_failed",
    error: expect.stringContaining("reach"),
  });
});
