import { execFile } from "node:child_process";
import { mkdirSync, readdirSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { promisify } from "node:util";
import { afterEach, expect, it, vi } from "vitest";
import { freePort } from "../../system/testing/freePort.ts";
import { tempFolder } from "../../system/testing/tempFolder.ts";

const started = new Set<number>();
afterEach(() => {
  for (const pid of started)
    try {
      process.kill(pid, "SIGKILL");
    } catch {
      // It has ended by itself.
    }
  started.clear();
});

/** A user's account on a host, as its programs see it. */
function createHost() {
  const home = tempFolder();
  const server = path.join(home, ".tarnwick-server");
  /** As a computer does it that is about to start that version. */
  const install = (version: string, computer: string) => {
    const own = path.join(server, "computers", computer);
    for (const folder of [own, path.join(server, version)]) mkdirSync(folder, { recursive: true });
    writeFileSync(path.join(own, "version"), `${version}\n`);
    symlinkSync(path.join(import.meta.dirname, "hostMain.ts"), path.join(server, version, "service.ts"));
  };
  const start = async (version: string, computer = "laptop", port = 0) => {
    const program = path.join(server, version, "service.ts");
    const { stdout } = await promisify(execFile)(
      process.execPath,
      [program, "start", computer, String(port)],
      {
        env: { ...process.env, HOME: home },
      },
    );
    const place = JSON.parse(/__tw_up__ (.*)/.exec(stdout)?.[1] ?? "") as { pid: number; port: number };
    started.add(place.pid);
    return place;
  };
  return { home, server, install, start };
}

it("removes versions that no computer uses, but none that another one is about to start", async () => {
  const { server, install, start } = createHost();
  install("1-cccccccccccc", "laptop");
  install("1-aaaaaaaaaaaa", "laptop");
  install("1-bbbbbbbbbbbb", "office");
  await start("1-aaaaaaaaaaaa");
  expect(readdirSync(server).sort()).toEqual(["1-aaaaaaaaaaaa", "1-bbbbbbbbbbbb", "computers"]);
}, 60_000);

it("starts two computers' services at the same moment, though both would like the same port", async () => {
  const { install, start } = createHost();
  const port = await freePort();
  install("1-aaaaaaaaaaaa", "laptop");
  install("1-bbbbbbbbbbbb", "office");
  const both = await Promise.all([
    start("1-aaaaaaaaaaaa", "laptop", port),
    start("1-bbbbbbbbbbbb", "office", port),
  ]);
  expect(new Set(both.map((place) => place.port)).size).toBe(2);
}, 60_000);

it("replaces an updated computer's service once no agent works there", async () => {
  const { home, install, start } = createHost();
  install("1-aaaaaaaaaaaa", "laptop");
  const former = await start("1-aaaaaaaaaaaa");
  const sessions = `http://127.0.0.1:${former.port}/v1/orchestrator/sessions`;
  const post = (url: string, body: object) =>
    fetch(url, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify(body),
    });
  // It waits for its models, which no window brings.
  const agents = [{ key: "a", name: "A", role: "", goal: "Wait" }];
  const reply = await post(sessions, { goal: "Wait", agents, root: home, model_class: "frontier" });
  const { session_id } = (await reply.json()) as { session_id: string };
  install("2-bbbbbbbbbbbb", "laptop");
  expect(await start("2-bbbbbbbbbbbb")).toEqual(former);
  await post(`${sessions}/${session_id}/cancel`, {});
  await vi.waitFor(async () => expect((await start("2-bbbbbbbbbbbb")).pid).not.toBe(former.pid), 20_000);
  await expect(fetch(sessions)).rejects.toThrow();
}, 60_000);
