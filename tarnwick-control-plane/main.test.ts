/*
 * Starts the control plane as a process of its own and judges it from outside: by its HTTP
 * answers, its output, its exit code and the files it leaves. Each test has a fresh data folder,
 * and starting twice within a test means a second process on the same data. A test that wants a
 * clean handover must therefore wait for the first process to end before it starts the next.
 */
import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { existsSync, mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { request } from "node:http";
import { tmpdir } from "node:os";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import { afterEach, beforeEach, expect, test } from "vitest";
import { HOPELESS_EXIT } from "../system/hopeless.ts";
import { cookieOf, submit } from "./testing/visitor.ts";

const program = path.join(import.meta.dirname, "main.ts");
let data: string;
const children: ChildProcess[] = [];
beforeEach(() => {
  data = mkdtempSync(path.join(tmpdir(), "control-plane-"));
});
afterEach(() => {
  // Emptying the list while killing keeps one test's processes out of the next one's cleanup.
  for (const child of children.splice(0)) child.kill("SIGKILL");
  rmSync(data, { recursive: true, force: true });
});

async function start(env: Record<string, string> = {}) {
  // Port 0 lets the system choose a free one, so the address has to be read from the output.
  // Variables given by a test come last and win over these.
  const child = spawn(process.execPath, [program], {
    env: {
      ...process.env,
      TARNWICK_CLOUD_PORT: "0",
      TARNWICK_CLOUD_DATA: data,
      TARNWICK_MODELS_URL: "practice",
      TARNWICK_ORCH_BUILD: "2026-01-01T00:00:00.000Z",
      ...env,
    },
  });
  children.push(child);
  // Listened for from the beginning, so that an exit during the start isn't missed.
  const ended = new Promise<number | null>((resolve) => child.once("exit", resolve));
  let output = "";
  // Settles either way: with the address once the program listens, or with an empty string if it
  // ends first. Without the second case, tests of a refused start would hang.
  const url = await new Promise<string>((resolve) => {
    const read = (text: Buffer) => {
      output += text;
      const found = /listening on (\S+)/.exec(output)?.[1];
      if (found) resolve(found);
    };
    child.stdout.on("data", read);
    child.stderr.on("data", read);
    void ended.then(() => resolve(""));
  });
  // The output is handed out as a function because it keeps growing after the start.
  return { child, url, ended, output: () => output };
}

test("ends at once when told to and keeps its accounts for the next start", async () => {
  const first = await start();
  expect(await (await fetch(`${first.url}/health`)).json()).toEqual({
    ok: true,
    pid: first.child.pid,
    build: "2026-01-01T00:00:00.000Z",
  });
  const ada = { name: "Ada", email: "ada@example.com", password: "correct horse" };
  expect((await submit(first.url, "/auth/sign-up", ada)).status).toBe(302);
  // The mask keeps the bits of the group and of others: 0o600 gives 0, while 0o644 would give
  // 0o44.
  expect(statSync(path.join(data, "control-plane.sqlite")).mode & 0o77).toBe(0);
  const stopped = Date.now();
  first.child.kill("SIGTERM");
  // A process that a signal simply killed would report null; 0 shows that it handled the signal
  // and ended by itself.
  expect(await first.ended).toBe(0);
  // Not only once idle connections have run out.
  expect(Date.now() - stopped).toBeLessThan(4500);
  const second = await start();
  expect((await submit(second.url, "/auth/sign-in", ada)).status).toBe(302);
});

test("ends when the application that started it is gone", async () => {
  // Any process with an id will do as the parent. SIGKILL leaves it no chance to announce its end,
  // so the control plane has to notice by itself.
  const application = spawn("sleep", ["60"]);
  children.push(application);
  const { ended } = await start({ TARNWICK_PARENT_PID: String(application.pid) });
  application.kill("SIGKILL");
  expect(await ended).toBe(0);
});

test("says in words what keeps it from starting", async () => {
  writeFileSync(path.join(data, "settings.json"), '{"models": {"url": 5}}');
  const { ended, output } = await start();
  expect(await ended).toBe(1);
  expect(output()).toMatch(/settings\.json can't be used: [\s\S]*models\.url/);
});

test("answers only under the names of this computer", async () => {
  const { url } = await start();
  const status = (host: string) =>
    new Promise((resolve) => {
      // The host header is set apart from the address that is connected to. The unread body is
      // discarded with resume, and the port in the header needn't be the real one.
      request(`${url}/auth/sign-up`, { headers: { host } }, (reply) =>
        resolve(reply.resume().statusCode),
      ).end();
    });
  expect(await status("localhost:1")).toBe(200);
  expect(await status("evil.example")).toBe(403);
});

// Only root can start a process under another user's id, which the check needs.
test.runIf(process.platform === "linux" && process.getuid?.() === 0)(
  "while it serves this computer alone, no other user of it is answered",
  async () => {
    const exitCode = async (url: string, uid: number) => {
      // Exits with 0 for any HTTP answer, whatever its status, and with 1 only if the request
      // itself fails.
      const ask = `fetch("${url}/health").then(() => process.exit(0), () => process.exit(1))`;
      const child = spawn(process.execPath, ["-e", ask], { uid, cwd: "/" });
      return new Promise((resolve) => child.once("exit", resolve));
    };
    const own = await start();
    expect([await exitCode(own.url, 0), await exitCode(own.url, 65_534)]).toEqual([0, 1]);
    own.child.kill("SIGKILL");
    // The next start uses the same data, so this process has to be gone first.
    await own.ended;
    // A web server in front runs as a user of its own.
    const team = await start({ TARNWICK_CLOUD_PUBLIC_URL: "https://tarnwick.example.com" });
    expect(await exitCode(team.url, 65_534)).toBe(0);
  },
);

test("whoever runs the server can give an owner a new password, while it runs", async () => {
  const { url } = await start();
  const ada = { name: "Ada", email: "ada@example.com", password: "forgotten one" };
  // Kept to show below that the new password also ends sessions opened with the old one.
  const cookie = cookieOf(await submit(url, "/auth/sign-up", ada));
  const command = (email: string) =>
    spawnSync(process.execPath, [path.join(import.meta.dirname, "accounts/newPassword.ts"), email], {
      env: { ...process.env, TARNWICK_CLOUD_DATA: data },
      encoding: "utf8",
    });
  // The address is written with a capital here and still finds the account. If no password was
  // printed, the empty string makes the later sign-in fail.
  const password = /password: (\S+)/.exec(command("Ada@example.com").stdout)?.[1] ?? "";
  expect((await submit(url, "/auth/sign-in", ada)).status).toBe(403);
  expect((await submit(url, "/auth/sign-in", { ...ada, password })).status).toBe(302);
  expect((await fetch(`${url}/dashboard`, { headers: { cookie } })).status).toBe(401);
  expect(command("eve@example.com")).toMatchObject({ status: 1, stderr: expect.stringContaining("Nobody") });
});

test("data are converted only by whoever has them alone, after a copy, and never by an earlier version", async () => {
  const file = path.join(data, "control-plane.sqlite");
  // Opens and closes the database for each change, so that the test itself holds no connection
  // while a control plane starts.
  const change = (sql: string) => {
    const db = new DatabaseSync(file);
    db.exec(sql);
    db.close();
  };
  const first = await start();
  const { port } = new URL(first.url);
  // As if the one that runs were of an earlier version, in which a table was still missing.
  change("DROP TABLE feedback; DELETE FROM migrations WHERE \"group\" = 'feedback'");
  // Given the port of the first one, it fails there. The third gets a free port and so comes as
  // far as the data.
  const second = await start({ TARNWICK_CLOUD_PORT: port });
  expect(await second.ended).toBe(1);
  expect(second.output()).toContain("another program uses the port");
  const third = await start();
  expect(await third.ended).toBe(1);
  expect(third.output()).toContain("still works with this data");
  const hasFeedback = () => {
    const db = new DatabaseSync(file);
    const row = db.prepare("SELECT 1 FROM migrations WHERE \"group\" = 'feedback'").get();
    db.close();
    return row !== undefined;
  };
  // Both refusals came before anything was touched: neither a conversion nor a copy took place.
  expect([hasFeedback(), existsSync(`${file}.before-update`)]).toEqual([false, false]);

  first.child.kill("SIGKILL");
  await first.ended;
  // The computer went off without a word, and another program has the number now.
  change(`UPDATE lease SET pid = ${process.pid}, seen_at = seen_at - 3600000`);
  // The lease now names a living process, this test's own, but was last renewed long ago. The
  // start must go by the age, or a reused process id would block the data for good.
  const fourth = await start();
  expect([fourth.url !== "", hasFeedback()]).toEqual([true, true]);
  expect(statSync(`${file}.before-update`).mode & 0o77).toBe(0);
  fourth.child.kill("SIGTERM");
  await fourth.ended;
  // Claims far more finished steps than the program knows for this group.
  change("UPDATE migrations SET done = 1000 WHERE \"group\" = 'feedback'");
  const { ended, output } = await start();
  // Another exit code than the 1 of the refusals above, so whoever starts the program can tell the
  // cases apart.
  expect(await ended).toBe(HOPELESS_EXIT);
  expect(output()).toContain("written by a newer version");
});

test("a second one on the same data doesn't start, nor does one whose data are damaged", async () => {
  const first = await start();
  const second = await start();
  expect(await second.ended).toBe(1);
  expect(second.output()).toContain(`already runs with this data (process ${first.child.pid})`);
  first.child.kill("SIGTERM");
  await first.ended;
  // Text that is no database, and an empty file. SQLite by itself would open the empty one as a
  // new database, so the accounts would seem to have vanished without a word. A missing file is
  // different: the first start in each folder begins that way.
  for (const content of ["no database".repeat(1000), ""]) {
    writeFileSync(path.join(data, "control-plane.sqlite"), content);
    const damaged = await start();
    expect(await damaged.ended).toBe(HOPELESS_EXIT);
    expect(damaged.output()).toContain("control-plane.sqlite is damaged. Put a copy in its place.");
  }
});
