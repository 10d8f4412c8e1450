/*
 * Runs the real server as a child process on a 24 MB disk of its own, fills that disk and checks
 * what two members of a workspace see. Reads must go on, refused messages must appear nowhere, and
 * writes must succeed once there is room. The disk outlives the server, so the last part can kill
 * it and start another on the same data.
 */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { appendFileSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { SpacesMessage } from "../src/lib/spaces/records.ts";
import { openLive } from "./testing/liveClient.ts";
import { connectComputer, cookieOf, submit } from "./testing/visitor.ts";

const SOON = { timeout: 10_000, interval: 100 };

/** A disk of its own, which is gone with the last process that sees it. */
async function makeDisk() {
  const folder = mkdtempSync(path.join(tmpdir(), "disk-"));
  // The script gets the folder as $0. Its echo tells that the mount is done, and cat then waits on
  // its open input, which keeps the mount alive. As each program replaces the one before,
  // holder.pid stays valid for nsenter.
  const holder = spawn("unshare", [
    "-m",
    "sh",
    "-c",
    'mount -t tmpfs -o size=24m none "$0" && echo there && exec cat',
    folder,
  ]);
  onTestFinished(() => {
    holder.kill("SIGKILL");
    rmSync(folder, { recursive: true, force: true });
  });
  // Whoever enters before that is on the computer's own disk.
  await once(holder.stdout, "data");
  // The mount is invisible from the test's own process, which reaches it through the holder's root
  // in /proc.
  const filler = path.join(`/proc/${holder.pid}/root`, folder, "filler");
  const within = ["-m", "-t", String(holder.pid)];
  const start = async () => {
    const program = path.join(import.meta.dirname, "main.ts");
    const child = spawn("nsenter", [...within, process.execPath, program], {
      env: {
        ...process.env,
        NODE_DISABLE_COMPILE_CACHE: "1",
        TARNWICK_CLOUD_PORT: "0",
        TARNWICK_CLOUD_DATA: path.join(folder, "data"),
        TARNWICK_MODELS_URL: "practice",
      },
    });
    onTestFinished(() => void child.kill("SIGKILL"));
    let output = "";
    for (const stream of [child.stdout, child.stderr]) stream.on("data", (text) => (output += text));
    // Port 0 lets the system choose, so the address is known only from the output. Until it
    // appears there, expect.fail makes waitFor try again and finally shows what was printed.
    const url = () => vi.waitFor(() => /listening on (\S+)/.exec(output)?.[1] ?? expect.fail(output), SOON);
    return { child, url, output: () => output };
  };
  return {
    start,
    change(sql: string) {
      const program = `new (require("node:sqlite").DatabaseSync)(process.argv[1]).exec(process.argv[2])`;
      const file = path.join(folder, "data/control-plane.sqlite");
      execFileSync("nsenter", [...within, process.execPath, "-e", program, file, sql]);
    },
    fill() {
      // Halves the piece whenever one no longer fits, from 1 MiB down to a single byte, so that in
      // the end not even one byte can be added.
      for (let size = 1024 * 1024; size >= 1; size /= 2)
        try {
          for (;;) appendFileSync(filler, Buffer.alloc(size));
        } catch {}
    },
    free: () => rmSync(filler),
  };
}

// Mounting in a namespace of its own takes Linux and root; elsewhere the test is skipped.
test.runIf(process.platform === "linux" && process.getuid?.() === 0)(
  "a server whose disk is full is read from, tells nobody what it didn't store, and is well once there is room",
  async () => {
    const disk = await makeDisk();
    const server = await disk.start();
    const url = await server.url();
    const signUp = async (name: string, invitation = "") => {
      const form = { name, email: `${name}@example.com`, password: "correct horse", invitation };
      const cookie = cookieOf(await submit(url, "/auth/sign-up", form));
      const { api_token } = await connectComputer(url, cookie);
      const send = (address: string, body?: object) =>
        fetch(url + address, {
          method: body ? "POST" : "GET",
          headers: { authorization: `Bearer ${api_token}`, "content-type": "application/json" },
          body: body ? JSON.stringify(body) : null,
        });
      const ask = async (address: string, body?: object) => {
        const reply = await send(address, body);
        return { status: reply.status, body: await reply.json().catch(() => null) };
      };
      return { cookie, send, ask };
    };
    const ada = await signUp("Ada");
    const page = await submit(url, "/dashboard/invite", { email: "Bob@example.com" }, ada.cookie);
    const bob = await signUp("Bob", /invitation=([\w-]+)/.exec(await page.text())?.[1]);
    const channel = await ada.ask("/v1/spaces/channels", { name: "lamps" });
    const messages = `/v1/spaces/channels/${channel.body.id}/messages`;
    const read = async () => (await bob.ask(messages)).body.messages as SpacesMessage[];
    const live = await openLive((await bob.ask("/v1/spaces/live/ticket", {})).body.url);
    const told: unknown[] = [];
    // Not awaited: it collects the ids of announced messages while the test goes on.
    void (async () => {
      for (;;) {
        const frame = await live.next();
        if (frame.message) told.push((frame.message as SpacesMessage).id);
      }
    })();

    const stored: unknown[] = [];
    for (const { ask } of [ada, bob]) stored.push((await ask(messages, { body: "first" })).body.id);
    // Noted again with the next question.
    disk.change("UPDATE tokens SET used_at = '2026-01-01'");
    disk.fill();
    expect((await read()).map(({ id }) => id)).toEqual(stored);
    const refusals = new Set<string>();
    // Some messages may still fit at first, so it goes on past 200 until one is refused. Ada sends
    // on even counts, Bob on odd ones.
    for (let count = 0; count < 200 || refusals.size === 0; count++) {
      const { status, body } = await (count % 2 ? ada : bob).ask(messages, { body: "x".repeat(8000) });
      if (status === 201) stored.push(body.id);
      else refusals.add(`${status} ${body.detail}`);
    }
    expect([...refusals]).toEqual([expect.stringMatching(/^507 The disk is full/)]);
    // The list holds the newest 50 at most, so only the end of what was acknowledged is compared.
    expect((await read()).map(({ id }) => id)).toEqual(stored.slice(-50));
    disk.free();
    // A retry may store Ada's message a second time, so the ids are read anew below instead of
    // being added to the stored ones.
    await vi.waitFor(async () => {
      for (const { ask } of [ada, bob])
        expect(await ask(messages, { body: "again" })).toMatchObject({ status: 201 });
    }, SOON);
    const now = (await read()).map(({ id }) => id);
    // News come by a line of their own, perhaps after the answers.
    await vi.waitFor(() => expect(told.slice(-now.length)).toEqual(now), SOON);

    // A model's answers come whole, also when they can't be booked. There may be room for the first ones.
    disk.fill();
    // Uses up what room the database still finds, until a message is refused.
    while ((await ada.ask(messages, { body: "x".repeat(8000) })).status === 201);
    const question = { messages: [{ role: "user", content: 'say "all of it"' }] };
    for (let count = 0; count < 8; count++)
      expect(await (await ada.send("/v1/chat", question)).text()).toContain("[DONE]");
    disk.free();

    // As after a cut of power, while nobody makes room.
    server.child.kill("SIGKILL");
    // Filling waits for the exit, so that the old server can't write any more when the next one
    // starts.
    await once(server.child, "exit");
    disk.fill();
    const next = await disk.start();
    // With the disk still full, the new server has to say so and keep waiting; only after room is
    // made is its address asked for.
    await vi.waitFor(() => expect(next.output()).toMatch(/disk is full.*once there is room/), SOON);
    disk.free();
    expect((await fetch(`${await next.url()}/health`)).status).toBe(200);
  },
);
