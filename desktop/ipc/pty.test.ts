/*
 * Runs real programs in terminals through the same channels as the UI and checks what arrives at
 * the page. openWindow supplies a fake host and a page that records its messages, and can make
 * that page slow or have it keep no text. The tests wait for output or an exit to appear instead
 * of counting on fixed times, except where they must show that something does not arrive. They
 * need a Unix system with the usual command line tools.
 */
import { createHash } from "node:crypto";
import { writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { describe, expect, it, onTestFinished, vi } from "vitest";
import type { PtySpawnOptions } from "../../src/lib/bridgeTypes.ts";
import { commandLines } from "../../system/testing/commandLines.ts";
import { tempFolder } from "../../system/testing/tempFolder.ts";
import type { PagePort } from "../platform/types.ts";
import { createFakeHost } from "../testing/fakePlatform.ts";
import { registerPtyIpc } from "./pty.ts";

/** A window whose page takes `busyMs` for every message. */
function openWindow({ busyMs = 0, keep = true } = {}) {
  const userData = tempFolder();
  const host = createFakeHost({ userData });
  const started = new Set<string>();
  const messages: [channel: string, id: string, data?: string][] = [];
  const listeners = new Set<(data: string) => void>();
  const page: PagePort = {
    id: 1,
    url: "app://bundle/index.html",
    isDestroyed: false,
    send(channel, id, data) {
      // With keep off, exits alone are recorded, so a flood of output doesn't pile up in memory;
      // listeners still get the text.
      if (keep || channel === "pty:exit") messages.push([channel, String(id), data as string]);
      for (const listener of listeners) listener(String(data ?? ""));
    },
    async flushed() {
      // Stands for the time the page needs to take in what was sent. Even a page that isn't busy
      // answers in a later turn of the event loop, not at once.
      await (busyMs ? pause(busyMs) : new Promise(setImmediate));
    },
  };
  registerPtyIpc(host.platform, () => page);
  const call = (channel: string, ...args: unknown[]) => host.invoke(null, channel, ...args);
  // Ends whatever the test started, also after a failed expectation, so no shell or sleep outlives
  // it.
  onTestFinished(async () => {
    await Promise.all([...started].map((id) => call("pty:kill", id)));
  });
  const output = (id: string) =>
    messages.map(([channel, from, data]) => (channel === "pty:data" && from === id ? data : "")).join("");
  const exits = (id: string) =>
    messages.filter(([channel, from]) => channel === "pty:exit" && from === id).length;
  return {
    host,
    messages,
    output,
    exits,
    listeners,
    call,
    spawn: (options: PtySpawnOptions) => {
      started.add(options.id);
      // The options come last, so a test can name another folder.
      return call("pty:spawn", { cwd: userData, ...options });
    },
    shows: (id: string, text: string | RegExp) =>
      vi.waitFor(() => expect(output(id)).toMatch(text), { interval: 10 }),
    // Expects exactly one exit, so a terminal that reported its end twice before the check would
    // fail too.
    ended: (id: string, timeout = 60_000) =>
      vi.waitFor(() => expect(exits(id)).toBe(1), { timeout, interval: 10 }),
  };
}

const shell = (id: string, script: string): PtySpawnOptions => ({ id, cmd: "/bin/sh", args: ["-c", script] });

describe("terminals", () => {
  it("ends what runs when the application quits, whoever still holds its device", async () => {
    const { spawn, shows, ended, host } = openWindow();
    // With exec the sleep takes the shell's place. It would run for ten minutes, so an exit within
    // five seconds must come from quitting.
    await spawn(shell("server", "echo ready; exec sleep 600"));
    await shows("server", "ready");
    await host.fire("before-quit");
    await ended("server", 5000);
  });

  it("quits only when nothing is left of a terminal that was closed just before", async () => {
    const { spawn, shows, call, host } = openWindow();
    // The process id keeps this server apart from those of other test runs in the list of command
    // lines.
    const name = `server-${process.pid}`;
    await spawn({ id: "1", cmd: "/bin/sh" });
    // As servers do that read their settings again on a hangup.
    const server = "trap : HUP; echo rea''dy; while :; do sleep 0.05; done";
    await call("pty:write", "1", `sh -c "${server}" ${name}\r`);
    await shows("1", "ready");
    // Makes sure that the server can be found at all; otherwise its absence at the end would prove
    // nothing.
    expect(commandLines().join()).toContain(name);
    await call("pty:kill", "1");
    await host.fire("before-quit");
    expect(commandLines().join()).not.toContain(name);
  });

  it("carries 100 MB of text whole while another terminal goes on answering", async () => {
    // Characters of one to four bytes, so a character torn between two chunks would change the
    // text. One line has 23 × 40 = 920 bytes, which makes 108,696 lines for 100 MB.
    const line = "größe 大きさ 🙂 ".repeat(40);
    const count = Math.ceil(100_000_000 / Buffer.byteLength(line));
    const window = openWindow({ keep: false });
    // Comparing hashes avoids holding the whole text in memory twice.
    const received = createHash("sha1");
    let started = false;
    let begun = () => {};
    const flooding = new Promise<void>((resolve) => {
      begun = resolve;
    });
    let echoed = () => {};
    await window.spawn({ id: "quiet", cmd: "/bin/cat" });
    window.listeners.add((data) => {
      // Leaves the other terminal's answer out of the hash. "ping" is sent without Enter, so what
      // comes back is the terminal's own echo.
      if (data.startsWith("ping")) return echoed();
      started ||= data.startsWith("größe");
      if (started) begun();
      if (data) received.update(data);
    });

    await window.spawn(shell("flood", `yes '${line}' | head -n ${count}`));
    await flooding;
    // The promise must be in place before the write, or a quick answer would call the empty
    // function and the test would wait in vain.
    const answer = new Promise<void>((resolve) => {
      echoed = resolve;
    });
    await window.call("pty:write", "quiet", "ping");
    await answer;
    // The flood is still running here, so the answer did not have to wait for its end.
    expect(window.exits("flood")).toBe(0);
    await window.ended("flood", 150_000);

    const expected = createHash("sha1");
    // The terminal turns the newline of each line into a carriage return and a newline.
    for (let index = 0; index < count; index++) expected.update(`${line}\r\n`);
    expect(received.digest("hex")).toBe(expected.digest("hex"));
  });

  it("makes the program wait for a busy window, and loses nothing when it ends meanwhile", async () => {
    const window = openWindow({ busyMs: 300 });
    // Around the size at which the program is made to wait, some end with output still unread.
    const sizes = Array.from({ length: 16 }, (_, index) => 280_000 + index * 2000);
    const ended = sizes.map(async (size) => {
      // The closing "end" shows whether the last piece arrived: for 280,000 the page must have
      // 280,003 characters.
      await window.spawn(shell(`${size}`, `head -c ${size} /dev/zero | tr '\\0' x; printf end`));
      await window.ended(`${size}`);
    });
    await Promise.all(ended);
    for (const size of sizes) expect(window.output(`${size}`)).toBe(`${"x".repeat(size)}end`);
    // No output may follow the last exit, since the page treats a terminal as finished after it.
    expect(window.messages.at(-1)?.[0]).toBe("pty:exit");
  });

  it("interrupts with Ctrl+C and resizes, to one by one at the least", async () => {
    const window = openWindow();
    await window.spawn({ id: "1", cmd: "/bin/sh" });
    await window.call("pty:write", "1", "echo be''gun; sleep 60\r");
    await window.shows("1", "begun");
    // Asked repeatedly, because "begun" appears shortly before the shell starts the sleep.
    await expect.poll(() => window.call("pty:running", "1")).toEqual(["sleep 60"]);
    // The character that Ctrl+C sends; the terminal turns it into an interrupt for the program in
    // the foreground.
    await window.call("pty:write", "1", "\u0003");
    // What is typed before the shell has its terminal back is thrown away with the interrupt.
    await window.shows("1", /\^C.*[#$] $/s);
    expect(await window.call("pty:running", "1")).toEqual([]);
    // Scripts bear the name of the shell that runs them.
    await window.call("pty:write", "1", "sh -c 'echo scr''ipt; read line; :'\r");
    await window.shows("1", "script");
    expect(await window.call("pty:running", "1")).toHaveLength(1);
    await window.call("pty:write", "1", "\r");
    await expect.poll(() => window.call("pty:running", "1")).toEqual([]);
    // Columns come first here, but stty prints rows first, hence "31 101" below.
    await window.call("pty:resize", "1", 101, 31);
    await window.call("pty:write", "1", "stty size\r");
    await window.shows("1", "31 101");
    await window.call("pty:resize", "1", 0, 0);
    // Values that aren't numbers must be survived as well; the size is read once, after both
    // calls.
    await window.call("pty:resize", "1", "wide", {});
    await window.call("pty:write", "1", "stty size\r");
    // The word boundary keeps a size such as "31 1" from matching.
    await window.shows("1", /\b1 1\r/);
    await window.call("pty:write", "1", "exit\r");
    await window.ended("1");
  });

  it("runs a full-screen program, which follows the window's size", async () => {
    const window = openWindow();
    const file = path.join(tempFolder(), "numbers");
    // The semicolon ends the number, so "line-1;" can't be found in "line-10;".
    writeFileSync(file, Array.from({ length: 500 }, (_, index) => `line-${index + 1};`).join("\n"));
    // Of ten rows less keeps the last for its prompt, so nine lines fit; after the resize to 30
    // rows it is 29.
    await window.spawn({ id: "1", cmd: "less", args: [file], cols: 40, rows: 10 });
    await window.shows("1", "line-9;");
    // The sequence that switches to the alternate screen. Its counterpart, ending in "l", must
    // follow when less quits, or the shell's earlier screen would not come back.
    expect(window.output("1")).toContain("\u001b[?1049h");
    expect(window.output("1")).not.toContain("line-10;");
    await window.call("pty:resize", "1", 40, 30);
    await window.shows("1", "line-29;");
    await window.call("pty:write", "1", "G");
    await window.shows("1", "line-500;");
    await window.call("pty:write", "1", "q");
    await window.ended("1");
    expect(window.output("1")).toContain("\u001b[?1049l");
  });

  it("keeps a new terminal of the same id apart from the ending of its predecessor", async () => {
    const window = openWindow();
    // On the hangup this program waits 0.3 seconds and then writes once more, by which time its
    // successor has the same id.
    await window.spawn(
      shell("tunnel", "trap 'sleep 0.3; echo late; exit' HUP; echo old; while :; do sleep 0.05; done"),
    );
    await window.shows("tunnel", "old");
    await window.call("pty:kill", "tunnel");
    await window.spawn(shell("tunnel", "echo new; exec cat"));
    await window.shows("tunnel", "new");
    // Longer than those 0.3 seconds, so the old program's last words and its exit would have
    // arrived by now.
    await pause(700);
    expect(window.exits("tunnel")).toBe(0);
    expect(window.output("tunnel")).not.toContain("late");

    // This time nothing was killed before: a start under an id in use replaces the running
    // program. The single exit expected at the end belongs to the newest one.
    await window.spawn(shell("tunnel", "echo newest; exec cat"));
    await window.shows("tunnel", "newest");
    await window.call("pty:kill", "tunnel");
    await window.ended("tunnel");
  });

  it("lets a program go on in the next page, after all that it has shown before", async () => {
    const window = openWindow();
    const tab = { cwd: "/" };
    // Switches to the alternate screen, waits for a line, repeats it and then stays alive until it
    // is interrupted.
    const script = "printf '\\033[?1049hone '; read line; echo $line; while :; do sleep 0.05; done";
    await window.spawn({ ...shell("editor-1", script), tab, cols: 100, rows: 30 });
    await window.spawn(shell("tunnel", "exec cat"));
    await window.shows("editor-1", "one ");

    // Terminals started with a tab are handed to the next page, with the tab and size they had.
    // The tunnel has none, so it ends.
    expect(await window.call("pty:takeOver")).toEqual([{ id: "editor-1", tab, cols: 100, rows: 30 }]);
    await window.ended("tunnel");
    // Emptied in place, because output and exits read this same array; what follows counts as the
    // next page's.
    window.messages.length = 0;
    await window.call("pty:write", "editor-1", "größe\r");
    await pause(200);
    expect(window.output("editor-1"), "before the page asks for it").toBe("");
    await window.spawn({ id: "editor-1", tab });
    // A start without a program joins the one that is running. The page gets the output from
    // before the change as well, including the switch to the alternate screen, then the echo of
    // the typed line and the script's answer.
    expect(window.output("editor-1")).toBe("\u001b[?1049hone größe\r\ngröße\r\n");
    await window.call("pty:write", "editor-1", "\u0003");
    await window.ended("editor-1");
  });

  it("hides secrets from the program and says when it can't start", async () => {
    // The name of a secret is recognised in lower case and with a hyphen, while KEYBOARD shows
    // that merely containing "KEY" isn't enough. TERM is set anew, whatever the application itself
    // was started with.
    vi.stubEnv("my_api-key", "hidden");
    vi.stubEnv("KEYBOARD", "kept");
    vi.stubEnv("TERM", "dumb");
    onTestFinished(() => void vi.unstubAllEnvs());
    const window = openWindow();
    await window.spawn({ id: "1", cmd: "env" });
    await window.ended("1");
    expect(window.output("1")).toContain("KEYBOARD=kept");
    expect(window.output("1")).toContain("TERM=xterm-256color");
    expect(window.output("1")).not.toContain("hidden");

    // A failed start rejects the call and names what was missing, the program here and the folder
    // below, so the UI can tell the user.
    await expect(window.spawn({ id: "2", cmd: "no-such-program" })).rejects.toThrow("no-such-program");
    await expect(window.spawn({ id: "2", cmd: "env", cwd: "/no/such/folder" })).rejects.toThrow(
      "/no/such/folder",
    );
  });
});
