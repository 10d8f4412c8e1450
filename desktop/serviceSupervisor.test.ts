/*
 * Runs supervisors against real child processes on free local ports and checks who answers, how
 * many processes were started and which still live. A call of setUp gives a test its own folder,
 * port and pid file; started and alive are read from that file, so they also cover processes the
 * supervisor doesn't know. The order matters: a foreign service must answer before supervise
 * claims the address, and start comes after that. The sign-in tests take the same path through
 * createOrchestrator, with a token on top, and the last tests check address and environment rules
 * without a process.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { HOPELESS_EXIT } from "../system/hopeless.ts";
import { freePort } from "../system/testing/freePort.ts";
import { tempFolder } from "../system/testing/tempFolder.ts";
import { createOrchestrator, envGet, isManagedAddress, resolveModelEnv } from "./orchestrator.ts";
import { claimServiceAddress } from "./serviceAddress.ts";
import { probeIdentity } from "./serviceIdentity.ts";
import { createServiceSupervisor, type ServiceSpec } from "./serviceSupervisor.ts";

const program = path.join(import.meta.dirname, "testing", "fakeService.ts");

// The supervisor reports through the console. The spies keep the output quiet and are what the
// test about giving up reads.
beforeEach(() => {
  for (const method of ["log", "warn", "error"] as const) {
    vi.spyOn(console, method).mockImplementation(() => {});
  }
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

/**
 * Signal 0 delivers nothing, it just checks that the pid exists. A throw counts as dead, which
 * suits processes of the same user.
 */
function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch {
    return false;
  }
}

/**
 * Passed to the fake service as JSON. The supervisor kills after 20 * 150 = 3000 ms, so an endMs
 * of 700 stays below that limit and 60 000 goes beyond it.
 */
interface Timing {
  startMs?: number;
  endMs?: number;
  failsWith?: number;
}

async function setUp(timing: Timing = {}) {
  const folder = tempFolder();
  const port = await freePort();
  const base = `http://127.0.0.1:${port}`;
  const pidFile = path.join(folder, "pids");
  const args = [program, String(port), pidFile, JSON.stringify(timing)];
  // One pid per line in order of start, so started()[1] is the second process. Before the first
  // start there is no file, and reading it would throw.
  const started = () =>
    existsSync(pidFile) ? readFileSync(pidFile, "utf8").trim().split("\n").map(Number) : [];
  const alive = () => started().filter(isAlive);
  // With `named` set, a service without an instance, or with "mine", keeps this address and the
  // claim holds no port. One of another instance moves the claim to the port 10 higher.
  const claim = () => claimServiceAddress(base, { instance: "mine", named: true });
  // The address is claimed during this call, so whatever should be found there must already be
  // running. `changes` come last and replace the defaults.
  const supervise = async (changes: Partial<ServiceSpec> = {}) => {
    const service = createServiceSupervisor({
      name: "service",
      address: await claim(),
      instance: "mine",
      expectedBuild: "new",
      resolveLaunch: () => ({ cmd: process.execPath, args, cwd: folder }),
      environment: () => ({ TARNWICK_ORCH_BUILD: "new" }),
      logFile: path.join(folder, "service.log"),
      ...changes,
    });
    onTestFinished(service.stop);
    return service;
  };
  /** One that somebody else started. */
  const startForeign = async (build: string, instance?: string): Promise<ChildProcess> => {
    // spawn leaves out variables that are undefined, so without an `instance` the child also
    // doesn't inherit one from the test's environment.
    const env = { ...process.env, TARNWICK_ORCH_BUILD: build, TARNWICK_INSTANCE: instance };
    const foreign = spawn(process.execPath, args, { env, stdio: "ignore" });
    // Without this wait the claim could get the port before the foreign service listens on it.
    await vi.waitFor(async () => expect((await probeIdentity(base)).ok).toBe(true));
    return foreign;
  };
  // Vitest runs these hooks in reverse order. This one is registered before a supervisor exists,
  // so the supervisors are stopped first and don't start anew what is killed here.
  onTestFinished(() => {
    for (const pid of alive()) process.kill(pid, "SIGKILL");
  });
  return { folder, base, args, claim, started, alive, supervise, startForeign };
}

describe("a service", () => {
  test("is started, logged, and gone once stopped", async () => {
    const { folder, base, alive, supervise } = await setUp();
    const service = await supervise();
    await service.start();
    expect(await probeIdentity(base)).toEqual({ ok: true, build: "new", pid: alive()[0], instance: "mine" });
    // The header is written before the spawn, and the child appends to the same file, so its words
    // must follow directly.
    expect(readFileSync(path.join(folder, "service.log"), "utf8")).toMatch(
      /^\n--- \d{4}-.*Z starting service ---\nservice speaking\n/,
    );
    await service.stop();
    expect(alive()).toEqual([]);
  });

  test("that can't start tells why and what to do, and isn't started again when that can't help", async () => {
    const { started, supervise } = await setUp({ failsWith: HOPELESS_EXIT });
    const troubles: (string | null)[] = [];
    const service = await supervise({ onTrouble: (words) => troubles.push(words) });
    await service.start();
    const words = "no room for the data. Once that is mended, start Tarnwick again.";
    await vi.waitFor(() => expect(troubles).toEqual([words]));
    // Longer than the first retry delay of 250 ms: a retry scheduled by mistake would show up as a
    // second pid.
    await pause(600);
    expect(started()).toHaveLength(1);
  });

  // In each case the build check finds nothing stale: the builds are equal, or one of the two is
  // empty. The supervisor then has no child, so restart and stop have nothing to end.
  test.each([
    ["the same build", "new", {}],
    ["no build", "", {}],
    ["any build when this one has no stamp", "old", { expectedBuild: "" }],
  ])("that answers with %s is used and never ended", async (_name, build, changes) => {
    const { started, alive, supervise, startForeign } = await setUp();
    await startForeign(build);
    const service = await supervise(changes);
    await service.start();
    await service.restart();
    await service.stop();
    expect(started()).toHaveLength(1);
    expect(alive()).toHaveLength(1);
  });

  // The foreign service has no instance but another build, so it gets a SIGTERM. The supervisor
  // probes until the address is silent before it takes the port and starts its own.
  test("of another build is replaced", async () => {
    const { base, alive, supervise, startForeign } = await setUp({ endMs: 300 });
    const { pid } = await startForeign("old");
    const service = await supervise();
    await service.start();
    expect(await probeIdentity(base)).toMatchObject({ build: "new" });
    expect(alive()).toHaveLength(1);
    expect(alive()).not.toContain(pid);
    await service.stop();
  });

  test("that was killed comes back, and requests of that time wait for it", async () => {
    const { base, started, alive, supervise } = await setUp({ startMs: 300 });
    await (await supervise()).start();
    for (let count = 2; count < 4; count++) {
      process.kill(alive()[0] as number, "SIGKILL");
      await vi.waitFor(() => expect(alive()).toEqual([]));
      // Tries to take the port in the gap between two children. It must fail because the
      // supervisor's process holds the port itself, which is also why the fetch below waits
      // instead of being refused.
      const thief = createServer().listen(Number(new URL(base).port), "127.0.0.1");
      expect(await once(thief, "error")).toMatchObject([{ code: "EADDRINUSE" }]);
      const { pid } = await (await fetch(base)).json();
      expect(alive()).toEqual([pid]);
      expect(started()).toHaveLength(count);
    }
  });

  test("that dies again and again is given up, and whoever asks hears it at once", async () => {
    const { base, supervise } = await setUp();
    // Date stays real, so the skipped time doesn't count as running time. Otherwise a run could
    // seem longer than 60 s and reset the retries.
    vi.useFakeTimers({ toFake: ["setTimeout"] });
    onTestFinished(() => void vi.useRealTimers());
    let launches = 0;
    const service = await supervise({
      resolveLaunch: () => ({ cmd: launches++ < 99 ? "/bin/false" : "", args: [], cwd: "/" }),
    });
    await service.start();
    await vi.waitFor(
      () => {
        // The longest delay is 250 * 2^6 = 16 000 ms, so one step of 20 s fires whichever retry is
        // pending.
        vi.advanceTimersByTime(20_000);
        expect(console.error).toHaveBeenCalledWith(expect.stringContaining("stays away"));
      },
      { interval: 20 },
    );
    // The first start and seven retries.
    expect(launches).toBe(8);
    // The held port has been told to refuse, so a caller fails instead of waiting for a service
    // that won't come.
    await expect(fetch(base)).rejects.toThrow();
  });

  // The builds match in the first half, so it is the instance alone that marks the service as left
  // over. In the second half the build differs, yet the foreign instance protects it.
  test("of an earlier start of this instance is replaced, that of another one left alone", async () => {
    const left = await setUp();
    const { pid } = await left.startForeign("new", "mine");
    await (await left.supervise()).start();
    expect(left.alive()).toHaveLength(1);
    expect(left.alive()).not.toContain(pid);

    const others = await setUp();
    await others.startForeign("old", "theirs");
    expect((await others.claim()).base).not.toBe(others.base);
    expect(others.alive()).toHaveLength(1);
  });

  test("that ends slowly is waited for, so its successor gets the address", async () => {
    const { base, started, alive, supervise } = await setUp({ endMs: 700 });
    const service = await supervise();
    await service.start();
    // The second call gets the promise of the first, so two requests make one new process. The 700
    // ms fit into the 3 s before a kill.
    await Promise.all([service.restart(), service.restart()]);
    expect(started()).toHaveLength(2);
    expect((await probeIdentity(base)).pid).toBe(started()[1]);
    await service.stop();
    expect(alive()).toEqual([]);
  });

  test("that doesn't end is killed", async () => {
    const { alive, supervise } = await setUp({ endMs: 60_000 });
    const service = await supervise();
    await service.start();
    await service.stop();
    expect(alive()).toEqual([]);
  });

  // The delays lie on both sides of the 200 ms start, so stop comes in while start still waits as
  // well as later.
  test.each([0, 20, 150, 400])("is gone when the shell quits %d ms after its start", async (delay) => {
    const { alive, started, supervise } = await setUp({ startMs: 200 });
    const service = await supervise();
    const starting = service.start();
    await pause(delay);
    await service.stop();
    await starting;
    const before = started().length;
    // Outlasts the first retry delay of 250 ms, so a retry that survived stop would be counted.
    await pause(300);
    expect(started()).toHaveLength(before);
    expect(alive()).toEqual([]);
  });

  test("that dies at once ends the wait", async () => {
    const { supervise } = await setUp();
    const began = Date.now();
    // The first command exits by itself, the second can't be spawned and reports an error event.
    // Both must clear the child, as waiting out all 200 health rounds takes at least 20 s.
    for (const cmd of ["/bin/false", "/nowhere"]) {
      const service = await supervise({ resolveLaunch: () => ({ cmd, args: [], cwd: "/" }) });
      await service.start();
      await service.stop();
    }
    expect(Date.now() - began).toBeLessThan(10_000);
  });
});

describe("signing in", () => {
  async function orchestrator(timing: Timing) {
    const context = await setUp(timing);
    const script = path.join(context.folder, "tarnwick-orchestrator", "run-local.sh");
    mkdirSync(path.dirname(script));
    // exec replaces the shell, so the pid that the supervisor signals is that of the service
    // itself. The quotes keep paths with spaces whole.
    writeFileSync(script, `exec ${[process.execPath, ...context.args].map((arg) => `'${arg}'`).join(" ")}`);
    chmodSync(script, 0o755);
    // A token in the developer's own environment would win over the one that the tests set.
    vi.stubEnv("OSTREL_MODELS_TOKEN", "");
    const service = createOrchestrator({
      address: await context.claim(),
      instance: "mine",
      root: context.folder,
      resourcesFolder: context.folder,
      userDataFolder: context.folder,
      homeFolder: context.folder,
      settings: { controlPlaneBase: "http://127.0.0.1:1" },
      expectedBuild: "new",
    });
    onTestFinished(service.stopOrchestrator);
    const token = async () => (await (await fetch(context.base)).json()).token;
    return { ...context, service, token };
  }

  test.each([0, 100, 500])("%d ms after the start gives the one service the newest token", async (delay) => {
    const { service, token, alive } = await orchestrator({ startMs: 200, endMs: 100 });
    const starting = service.startOrchestrator();
    await pause(delay);
    await Promise.all([service.setModelAuth("first"), service.setModelAuth(" second "), starting]);
    // The newest token wins, trimmed, whether it arrives before, during or after the start.
    await vi.waitFor(async () => expect(await token()).toBe("second"));
    expect(alive()).toHaveLength(1);
    await service.setModelAuth("second");
    expect(alive()).toHaveLength(1);
    await service.stopOrchestrator();
    expect(alive()).toEqual([]);
  });

  test("starts the service, once", async () => {
    const { service, token, started } = await orchestrator({});
    const starting = service.startOrchestrator();
    await service.setModelAuth(null);
    await pause(300);
    // Without a token the start stays pending, which is why `starting` is awaited only after the
    // next call.
    expect(started()).toEqual([]);
    await service.setModelAuth("mine");
    await starting;
    expect(await token()).toBe("mine");
    // Whatever the service starts can read what the service was started with.
    const [pid = 0] = started();
    // Linux shows the environment a process was started with under /proc. The token must have come
    // another way: the supervisor hands secrets over through stdin.
    if (process.platform === "linux")
      expect(readFileSync(`/proc/${pid}/environ`, "latin1")).not.toMatch(/_TOKEN=/);
    expect(started()).toHaveLength(1);
    await service.stopOrchestrator();
  });
});

// The host must match as a whole: a name that merely begins with localhost is somebody else's.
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
  // Indentation, quotes and Windows line ends are accepted; spaces around the equals sign are not,
  // so the token line counts as absent.
  writeFileSync(file, 'OSTREL_MODELS_TOKEN = spaced\r\n  OSTREL_MODELS_URL="http://gateway" \r\nEMPTY=\n');
  expect(envGet(file, "OSTREL_MODELS_URL")).toBe("http://gateway");
  expect(envGet(file, "OSTREL_MODELS_TOKEN")).toBeNull();
  const sources = { root, controlPlaneBase: "http://cloud", token: "mine" };
  const resolve = (env: Record<string, string>, folder = root) =>
    Object.values(resolveModelEnv({ ...sources, root: folder, env }));
  // The results are address and token. The user's token is for the control plane's host and must
  // not go to the gateway.
  expect(resolve({})).toEqual(["http://gateway", ""]);
  expect(resolve({}, "/nowhere")).toEqual(["http://cloud", "mine"]);
  expect(resolve({ OSTREL_MODELS_URL: "http://cloud/v1" })).toEqual(["http://cloud/v1", "mine"]);
  // Begins like the control plane's address but is another host, so it gets no token.
  expect(resolve({ OSTREL_MODELS_URL: "http://cloud.example.org" })).toEqual([
    "http://cloud.example.org",
    "",
  ]);
  expect(resolve({ OSTREL_MODELS_TOKEN: "own" }, "/nowhere")).toEqual(["http://cloud", "own"]);
  writeFileSync(file, "OSTREL_MODELS_URL=http://gateway\nOSTREL_MODELS_TOKEN=gateway's\n");
  expect(resolve({})).toEqual(["http://gateway", "gateway's"]);
  // The token in the file belongs to the address in the file and doesn't follow one from the
  // environment.
  expect(resolve({ OSTREL_MODELS_URL: "http://other" })).toEqual(["http://other", ""]);
});
