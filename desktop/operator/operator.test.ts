/*
 * Drives runs of computer use end to end, from the "operator:start" message to the last published
 * state. A local HTTP server plays the model, and a fake platform and a recording ComputerControl
 * take the place of the windows and the Mac. A run goes on in the background after start has
 * resolved, so the tests poll the state until it holds what they expect. The server and the
 * operator are torn down by onTestFinished, also when an expectation fails.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { describe, expect, it, onTestFinished, vi } from "vitest";
import type { OperatorStartOptions, OperatorState } from "../../src/lib/bridgeTypes.ts";
import { tempFolder } from "../../system/testing/tempFolder.ts";
import { registerOperatorIpc, stopOperator } from "../ipc/operator.ts";
import { createFakeHost, type FakeWindow } from "../testing/fakePlatform.ts";
import type { ComputerControl, InputCommand } from "./control.ts";
import type { OperatorMessage } from "./operatorCore.ts";

/**
 * A plain object is streamed as the model's answer, a status ends the request with that HTTP code,
 * raw is sent as the whole body, and "silence" leaves the request unanswered.
 */
type Reply = object | { status: number; body?: string } | { raw: string } | "silence";

/** A model gateway that gives one reply after another, the last one for ever. */
async function startGateway(replies: Reply[]) {
  const requests: { authorization?: string; body: { messages: OperatorMessage[]; model_class?: string } }[] =
    [];
  const server = createServer(async (request, response) => {
    const body = JSON.parse((await request.toArray()).join(""));
    requests.push({ authorization: request.headers.authorization, body });
    // The request was pushed just before, so the first one reads index 0. With three replies, a
    // fifth request gives min(5, 3) - 1 = 2, the last reply again.
    const reply = replies[Math.min(requests.length, replies.length) - 1] ?? {};
    if (reply === "silence") return;
    if ("status" in reply)
      return response.writeHead(reply.status as number).end("body" in reply ? reply.body : "no");
    if ("raw" in reply) return response.end(reply.raw);
    const text = JSON.stringify(reply);
    // Cutting the JSON after five characters, as in {"act, makes the client join the deltas before
    // it can parse anything.
    const deltas = [text.slice(0, 5), text.slice(5)].map((delta) => `data: ${JSON.stringify({ delta })}\n\n`);
    // A line that starts with a colon is a comment in an event stream, so the client has to skip
    // the greeting.
    response.end(`: hello\n\n${deltas.join("")}data: [DONE]\n\n`);
  }).listen(0, "127.0.0.1");
  // Port 0 lets the system choose a free port, which address() knows only once the server listens.
  await new Promise((resolve) => server.once("listening", resolve));
  onTestFinished(() => {
    // A silent reply still holds its connection, and close alone would wait for it.
    server.closeAllConnections();
    server.close();
  });
  return { base: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, requests };
}

/**
 * Sets up one operator with its own gateway, host and main window. Whatever the run does to the
 * computer lands in inputs and opened; changes replaces single methods of the control, such as
 * frontApp or capture.
 */
async function openOperator(replies: Reply[], changes: Partial<ComputerControl> = {}) {
  const gateway = await startGateway(replies);
  const host = createFakeHost({ userData: tempFolder() });
  const main = host.platform.createWindow({ title: "Tarnwick", width: 800, height: 600 }) as FakeWindow;
  const inputs: InputCommand[] = [];
  const opened: string[] = [];
  const control: ComputerControl = {
    isSupported: true,
    permissions: async () => ({ platform: "darwin", screen: "granted", accessibility: true }),
    requestPermission: async () => {},
    // The size bounds the coordinates that a reply may use, and the scale of 1.5 makes picture and
    // screen places differ, so a forgotten conversion shows.
    capture: async () => ({ data: "cGl4ZWxz", width: 1000, height: 500, scale: 1.5 }),
    frontApp: async () => "Safari",
    input: async (command) => void inputs.push(command),
    openApp: async (name) => {
      if (name === "Nothing") throw new Error("There's no app called Nothing.");
      opened.push(name);
    },
    pause: async () => {},
    ...changes,
  };
  registerOperatorIpc(host.platform, () => main, "app://bundle/index.html", control);
  onTestFinished(stopOperator);

  const state = async () => (await host.invoke(main, "operator:state")) as OperatorState;
  return {
    gateway,
    host,
    main,
    inputs,
    opened,
    state,
    // The main window is created first, so the one after it belongs to the operator. It is looked
    // up at each call because it doesn't exist before a run.
    hud: () => host.windows[1],
    // The spaces around the task are there to be trimmed. Passing another window as from imitates
    // a request from the wrong page.
    start: (options: Partial<OperatorStartOptions> = {}, from: FakeWindow | undefined = main) =>
      host.invoke(from, "operator:start", {
        task: " Find the report ",
        token: "secret",
        base: gateway.base,
        model: { model_class: "fast" },
        autonomy: "full",
        blockedApps: ["Mail"],
        ...options,
      }),
    decide: (choice: unknown) => host.invoke(main, "operator:decide", choice),
    reaches: async (status: OperatorState["status"]) => {
      await vi.waitFor(async () => expect((await state()).status).toBe(status), {
        interval: 5,
      });
      return state();
    },
  };
}

const CLICK = { action: "click", x: 10, y: 20, why: "open it" };
const DONE = { action: "done", summary: "Found it." };
const outcomes = (state: OperatorState) => state.log.map(({ outcome }) => outcome);

describe("a run of computer use", () => {
  it("shows the model the screen, performs its actions and comes back when it is done", async () => {
    const run = await openOperator([
      CLICK,
      { action: "double_click", x: 0, y: 1 },
      { action: "key", keys: "cmd+l" },
      { action: "type", text: "two\nlines" },
      { action: "scroll", x: 2, y: 2, dy: 600 },
      { action: "open_app", name: "Notes" },
      { action: "open_app", name: "Nothing" },
      { action: "open_url", url: "https://example.com" },
      { raw: "data: {not json}\n\ndata: " },
      DONE,
    ]);
    expect(await run.start()).toMatchObject({
      status: "running",
      task: "Find the report",
      step: 0,
      maxSteps: 40,
    });
    expect(run.main.isMinimized()).toBe(true);
    // The first run is still going, and the refusal leaves it undisturbed.
    await expect(run.start()).rejects.toThrow("VARO is already working on something.");

    const end = await run.reaches("done");
    // Ten replies make ten steps, but the log has nine entries: the unreadable ninth reply uses up
    // a step without being logged.
    expect(end).toMatchObject({ step: 10, message: "Found it." });
    expect(outcomes(end)).toEqual(
      ["clicked", "clicked", "pressed", "typed", "scrolled", "opened"].concat([
        "failed: There's no app called Nothing.",
        "opened",
        "done",
      ]),
    );
    // Places are multiplied by 1.5 and rounded: 10, 20 becomes 15, 30, and a y of 1 becomes 1.5
    // and then 2. The scroll distance stays at 600, unscaled.
    expect(run.inputs).toEqual([
      { kind: "click", x: 15, y: 30, button: "left", clicks: 1 },
      { kind: "click", x: 0, y: 2, button: "left", clicks: 2 },
      { kind: "key", code: 37, flags: 0x100000 },
      { kind: "paste", text: "two\nlines" },
      { kind: "scroll", x: 3, y: 3, dy: 600 },
    ]);
    expect(run.opened).toEqual(["Notes"]);
    expect(run.host.openedUrls).toEqual(["https://example.com"]);

    const { requests } = run.gateway;
    expect(requests[0]).toMatchObject({ authorization: "Bearer secret", body: { model_class: "fast" } });
    const notes = requests.map(({ body }) => JSON.stringify(body.messages.at(-1)));
    // Index 1 is the second request, which reports on the first action. In the same way index 7
    // follows the failed seventh action, and index 9 follows the unreadable ninth reply.
    expect(notes[1]).toContain(
      "Step 2 of at most 40. App in front: Safari. Last action: Click at 10, 20 — clicked.",
    );
    expect(notes[7]).toContain("Last action failed: There's no app called Nothing.");
    expect(notes[9]).toContain("That reply wasn't one valid JSON action.");

    // The final state is published before the run has returned and the window is brought back, so
    // the focus has to be waited for.
    await vi.waitFor(() => expect(run.main.isFocused()).toBe(true));
    expect(run.main.isMinimized()).toBe(false);
    expect(run.host.shortcuts.size).toBe(0);
    expect(run.hud()?.loads).toEqual(["app://bundle/index.html#/varo-operator"]);
    expect(run.hud()?.sent.at(-1)).toEqual(["operator:state", end]);
    await run.host.invoke(run.main, "operator:close-hud");
    expect(run.hud()?.isDestroyed).toBe(true);
  });

  it("waits for the person, and only a known answer counts", async () => {
    const run = await openOperator([CLICK, CLICK, CLICK]);
    await run.start({ autonomy: "ask_each" });
    expect((await run.reaches("waiting")).current).toEqual({
      text: "Click at 10, 20",
      why: "open it",
      risky: false,
    });
    // None of these is approve, skip or stop, so the pending decision stays open.
    for (const choice of ["", undefined, "yes"]) await run.decide(choice);
    expect((await run.state()).status).toBe("waiting");

    await run.decide("skip");
    // The status is "waiting" before and after the answer, so the step number is what shows that
    // the run has moved on.
    await vi.waitFor(async () => expect(await run.state()).toMatchObject({ status: "waiting", step: 2 }));
    expect(run.inputs).toEqual([]);
    await run.decide("approve");
    await vi.waitFor(async () => expect(await run.state()).toMatchObject({ status: "waiting", step: 3 }));
    expect(run.inputs).toHaveLength(1);
    await run.decide("stop");
    const end = await run.reaches("stopped");
    expect(end.message).toBe("Stopped.");
    // Stopping at the third question adds no entry, while a skipped action does.
    expect(outcomes(end)).toEqual(["skipped", "clicked"]);
  });

  it("stops by the shortcut while the model thinks", async () => {
    const run = await openOperator(["silence"]);
    await run.start();
    // Waiting for the request makes sure that the shortcut interrupts an unanswered call to the
    // model, not the preparation before it.
    await vi.waitFor(() => expect(run.gateway.requests).toHaveLength(1));
    run.host.shortcuts.get("CommandOrControl+Shift+Escape")?.();
    expect(await run.reaches("stopped")).toMatchObject({ message: "Stopped.", log: [] });
  });

  it("keeps out of blocked applications, also when one comes forward late", async () => {
    let asked = 0;
    // In front: step 1 Safari, but Mail by the time of the click; from step 2 on Mail.
    const frontApp = async () => (asked++ === 0 ? "Safari" : "Mail");
    const replies = [
      CLICK,
      CLICK,
      { action: "open_app", name: "mail" },
      { action: "open_url", url: "https://x.y" },
      DONE,
    ];
    const run = await openOperator(replies, { frontApp });
    await run.start();
    const refused = "refused (blocked app)";
    // Opening "mail" is refused by its name, whatever its case, while opening a web address goes
    // ahead even with Mail in front.
    expect(outcomes(await run.reaches("done"))).toEqual([refused, refused, refused, "opened", "done"]);
    expect(run.inputs).toEqual([]);
  });

  // Each row holds a name, the one reply that the model keeps giving, changes to the control, and
  // the part of the final state that must match.
  it.each<[string, Reply, Partial<ComputerControl>, object]>([
    ["the step limit", CLICK, {}, { status: "stopped", message: "Stopped after 3 steps." }],
    ["a question", { action: "ask", question: "Which?" }, {}, { status: "needs_you", message: "Which?" }],
    [
      "no usage left",
      { status: 402 },
      {},
      { status: "failed", message: "You're out of usage for this model." },
    ],
    [
      "a gateway failure",
      { status: 500 },
      {},
      { status: "failed", message: "The model didn't answer (500)." },
    ],
    [
      "a model that can't see",
      { status: 400, body: '{"detail":"Choose another one."}' },
      {},
      { status: "failed", message: "The model didn't answer (400): Choose another one." },
    ],
    [
      "a streamed error",
      { raw: 'data: {"error":"Too busy."}' },
      {},
      { status: "failed", message: "Too busy." },
    ],
    [
      "a dark screen",
      CLICK,
      { capture: () => Promise.reject(new Error("can't see")) },
      { status: "failed", message: "can't see" },
    ],
  ])("ends with %s", async (_name, reply, control, expected) => {
    const run = await openOperator([reply], control);
    // Three steps are enough for the repeated click to run into the limit; the other rows end
    // earlier.
    await run.start({ maxSteps: 3 });
    await vi.waitFor(async () => expect(await run.state()).toMatchObject(expected));
    // The main window comes back after each of these endings, failures and questions included.
    await vi.waitFor(() => expect(run.main.isFocused()).toBe(true));
  });

  it("refuses to start without what it needs", async () => {
    const run = await openOperator([DONE]);
    const other = run.host.platform.createWindow({ title: "", width: 1, height: 1 }) as FakeWindow;
    // The sender is checked before anything else, so a valid task doesn't help a window other than
    // the main one.
    await expect(run.start({}, other)).rejects.toThrow("Start VARO from the main window.");
    await expect(run.start({ task: "  " })).rejects.toThrow("Describe the task.");
    await expect(run.start({ token: "" })).rejects.toThrow("Describe the task.");
    const elsewhere = await openOperator([DONE], { isSupported: false });
    await expect(elsewhere.start()).rejects.toThrow("Computer use is available on macOS for now.");
    const permissions = async () => ({ platform: "darwin", screen: "denied", accessibility: true });
    const denied = await openOperator([DONE], { permissions });
    await expect(denied.start()).rejects.toThrow(
      "Allow Screen Recording and Accessibility for Tarnwick first.",
    );
  });

  it("bounds the number of steps", async () => {
    // 500 is cut to the upper bound, 0 counts as not given and takes the default, and -3 is raised
    // to 1.
    for (const [asked, allowed] of [
      [500, 100],
      [0, 40],
      [-3, 1],
    ]) {
      const run = await openOperator([DONE]);
      expect(await run.start({ maxSteps: asked })).toMatchObject({ maxSteps: allowed });
      await run.reaches("done");
    }
  });
});
