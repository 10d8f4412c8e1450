import { type ChildProcess, spawn } from "node:child_process";
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { tempFolder } from "../system/testing/tempFolder.ts";
import { createOrchestrator, envGet, isManagedAddress, resolveModelEnv } from "./orchestrator.ts";
import { createServiceSupervisor, probeIdentity, type ServiceSpec } from "./serviceSupervisor.ts";

const program = path.join(import.meta.dirname, "testing", "fakeService.ts");

beforeEach(() => {
  for (const method of ["log", "warn", "error"] as const) {
    vi.spyOn(console, method).mockImplementation(() => {});
  }
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

function freePort(): Promise<number> {
  return new Promise((resolve) => {
    const server = createServer().listen(0, "127.0.0.1", () => {
      const address = server.address();
      server.close(() => resolve(typeof address === "object" && address ? address.port : 0));
    });
  });
}

function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch {
    return false;
  }
}

interface Timing {
  startMs?: number;
  endMs?: number;
}

async function setUp(timing: Timing = {}) {
  const folder = tempFolder();
  const port = await freePort();
  const base = `http://127.0.0.1:${port}`;
  const pidFile = path.join(folder, "pids");
  const args = [program, String(port), pidFile, JSON.stringify(timing)];
  const started = () =>
    existsSync(pidFile) ? readFileSync(pidFile, "utf8").trim().split("\n").map(Number) : [];
  const alive = () => started().filter(isAlive);
  const supervise = (changes: Partial<ServiceSpec> = {}) =>
    createServiceSupervisor({
      name: "service",
      base,
      expectedBuild: "new",
      resolveLaunch: () => ({ cmd: process.execPath, args, cwd: folder }),
      environment: () => ({ TARNWICK_ORCH_BUILD: "new" }),
      logFile: path.join(folder, "service.log"),
      ...changes,
    });
  /** One that somebody else started. */
  const startForeign = async (build: string): Promise<ChildProcess> => {
    const env = { ...process.env, TARNWICK_ORCH_BUILD: build };
    const foreign = spawn(process.execPath, args, { env, stdio: "ignore" });
    await vi.waitFor(async () => expect((await probeIdentity(base)).ok).toBe(true), 5000);
    return foreign;
  };
  onTestFinished(() => {
    for (const pid of alive()) process.kill(pid, "SIGKILL");
  });
  return { folder, base, args, started, alive, supervise, startForeign };
}

describe("a service", () => {
  test("is started, logged, and gone once stopped", async () => {
    const { folder, base, alive, supervise } = await setUp();
    const service = supervise();
    await service.start();
    expect(await probeIdentity(base)).toEqual({ ok: true, build: "new", pid: alive()[0] });
    expect(readFileSync(path.join(folder, "service.log"), "utf8")).toMatch(
      /^\n--- \d{4}-.*Z starting service ---\nservice speaking\n/,
    );
    await service.stop();
    expect(alive()).toEqual([]);
  });

  test.each([
    ["the same build", "new", {}],
    ["no build", "", {}],
    ["any build when this one has no stamp", "old", { expectedBuild: "" }],
  ])("that answers with %s is used and never ended", async (_name, build, changes) => {
    const { started, alive, supervise, startForeign } = await setUp();
    await startForeign(build);
    const service = supervise(changes);
    await service.start();
    await service.restart();
    await service.stop();
    expect(started()).toHaveLength(1);
    expect(alive()).toHaveLength(1);
  });

  test("of another build is replaced", async () => {
    const { base, alive, supervise, startForeign } = await setUp({ endMs: 300 });
    const { pid } = await startForeign("old");
    const service = supervise();
    await service.start();
    expect(await probeIdentity(base)).toMatchObject({ build: "new" });
    expect(alive()).toHaveLength(1);
    expect(alive()).not.toContain(pid);
    await service.stop();
  });

  test("that was killed can be started again", async () => {
    const { alive, supervise } = await setUp();
    const service = supervise();
    await service.start();
    process.kill(alive()[0] as number, "SIGKILL");
    await vi.waitFor(() => expect(alive()).toEqual([]));
    await pause(50);
    await service.start();
    expect(alive()).toHaveLength(1);
    await service.stop();
  });

  test("that ends slowly is waited for, so its successor gets the address", async () => {
    const { base, started, alive, supervise } = await setUp({ endMs: 700 });
    const service = supervise();
    await service.start();
    await Promise.all([service.restart(), service.restart()]);
    expect(started()).toHaveLength(2);
    expect((await probeIdentity(base)).pid).toBe(started()[1]);
    await service.stop();
    expect(alive()).toEqual([]);
  });

  test("that doesn't end is killed", async () => {
    const { alive, supervise } = await setUp({ endMs: 60_000 });
    const service = supervise();
    await service.start();
    await service.stop();
    expect(alive()).toEqual([]);
  });

  test.each([0, 20, 150, 400])("is gone when the shell quits %d ms after its start", async (delay) => {
    const { alive, started, supervise } = await setUp({ startMs: 200 });
    const service = supervise();
    const starting = service.start();
    await pause(delay);
    await service.stop();
    await starting;
    const before = started().length;
    await pause(300);
    expect(started()).toHaveLength(before);
    expect(alive()).toEqual([]);
  });

  test("that dies at once ends the wait", async () => {
    const { supervise } = await setUp();
    const began = Date.now();
    await supervise({ resolveLaunch: () => ({ cmd: "/bin/false", args: [], cwd: "/" }) }).start();
    await supervise({ resolveLaunch: () => ({ cmd: "/nowhere", args: [], cwd: "/" }) }).start();
    expect(Date.now() - began).toBeLessThan(3000);
  });
});

describe("signing in", () => {
  async function orchestrator(timing: Timing) {
    const context = await setUp(timing);
    const script = path.join(context.folder, "tarnwick-orchestrator", "run-local.sh");
    mkdirSync(path.dirname(script));
    writeFileSync(script, `exec ${[process.execPath, ...context.args].map((arg) => `'${arg}'`).join(" ")}`);
    chmodSync(script, 0o755);
    vi.stubEnv("OSTREL_MODELS_TOKEN", "");
    const service = createOrchestrator({
      base: context.base,
      root: context.folder,
      resourcesFolder: context.folder,
      userDataFolder: context.folder,
      homeFolder: context.folder,
      controlPlaneBase: "http://127.0.0.1:1",
      expectedBuild: "new",
    });
    const token = async () => (await (await fetch(context.base)).json()).token;
    return { ...context, service, token };
  }

  test.each([0, 100, 500])("%d ms after the start gives the one service the newest token", async (delay) => {
    const { service, token, alive } = await orchestrator({ startMs: 200, endMs: 100 });
    const starting = service.startOrchestrator();
    await pause(delay);
    await Promise.all([service.setModelAuth("first"), service.setModelAuth(" second "), starting]);
    await vi.waitFor(async () => expect(await token()).toBe("second"), 5000);
    expect(alive()).toHaveLength(1);
    await service.setModelAuth("second");
    expect(alive()).toHaveLength(1);
    await service.stopOrchestrator();
    expect(alive()).toEqual([]);
  });

  test("as the page opens starts the service once", async () => {
    const { service, token, started } = await orchestrator({});
    const starting = service.startOrchestrator();
    await pause(300);
    await service.setModelAuth("mine");
    await starting;
    expect(await token()).toBe("mine");
    expect(started()).toHaveLength(1);
    await service.stopOrchestrator();
  });
});

test.each([
  ["http://localhost:8088", true],
  ["https://127.0.0.1/x", true],
  ["http://localhost", true],
  ["http://localhost.evil.test:8088", false],
  ["http://192.168.0.2:8088", false],
])("%s is ours to manage: %s", (base, managed) => {
  expect(isManagedAddress(base)).toBe(managed);
});

test("model settings come from the environment, then the checkout's files, then the build", () => {
  const root = tempFolder();
  const file = path.join(root, ".env");
  writeFileSync(file, 'OSTREL_MODELS_TOKEN = spaced\r\n  OSTREL_MODELS_URL="http://gateway" \r\nEMPTY=\n');
  expect(envGet(file, "OSTREL_MODELS_URL")).toBe("http://gateway");
  expect(envGet(file, "OSTREL_MODELS_TOKEN")).toBeNull();
  const sources = { root, controlPlaneBase: "http://cloud", token: "mine" };
  expect(resolveModelEnv({ ...sources, env: {} })).toEqual({
    OSTREL_MODELS_URL: "http://gateway",
    OSTREL_MODELS_TOKEN: "mine",
  });
  expect(resolveModelEnv({ ...sources, root: "/nowhere", env: { OSTREL_MODELS_TOKEN: "own" } })).toEqual({
    OSTREL_MODELS_URL: "http://cloud",
  });
});
