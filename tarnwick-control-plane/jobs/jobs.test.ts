import { type ChildProcess, spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { createInterface } from "node:readline";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import { createAccount } from "../accounts/accounts.ts";
import { type ControlPlane, startControlPlane } from "../server.ts";
import { makeSettings } from "../settings.ts";
import { failure, PassingFailure } from "../shared/errors.ts";

const ada = { name: "Ada", email: "ada@example.com", password: "correct horse" };
const WAIT = { interval: 20 };

describe("in one process", () => {
  let cloud: ControlPlane;
  let owner: { accountId: string; tenantId: string };
  beforeAll(async () => {
    cloud = await startControlPlane(makeSettings());
    const { id, tenantId } = await createAccount(cloud.services, ada);
    owner = { accountId: id, tenantId };
  });
  afterAll(() => cloud.close());
  const ended = (id: string) =>
    vi.waitFor(() => {
      const job = cloud.services.jobs.find(id);
      expect(job?.endedAt).toBeTruthy();
      return job;
    }, WAIT);

  test("keeps the result, or the reason of the failure", async () => {
    const { jobs } = cloud.services;
    const failures: unknown[] = [];
    const add = async ({ input }: { input: number[] }) => {
      if (input.length === 0) throw failure(422, "There is nothing to add.");
      return input.reduce((sum, value) => sum + value);
    };
    jobs.define<number[], null, number>("add", add, { onFailure: (...failed) => failures.push(failed) });
    const run = (input: number[]) => ended(jobs.start("add", { ...owner, input }));
    expect(await run([1, 2])).toMatchObject({ status: "done", result: 3, error: null });
    expect(await run([])).toMatchObject({
      status: "failed",
      result: null,
      error: "There is nothing to add.",
    });
    expect(failures).toEqual([[[], "There is nothing to add.", owner]]);
  });

  test("a stopped job can't save any more, even when it goes on", async () => {
    const { jobs } = cloud.services;
    const after: string[] = [];
    jobs.define<null, string>("stubborn", async ({ save, signal }) => {
      save("begun");
      await new Promise((resolve) => signal.addEventListener("abort", resolve));
      try {
        save("after the stop");
      } catch {
        after.push("refused");
      }
    });
    const id = jobs.start("stubborn", { ...owner, input: null });
    await vi.waitFor(() => expect(jobs.find(id)?.state).toBe("begun"), WAIT);
    jobs.stop(id);
    await vi.waitFor(() => expect(after).toEqual(["refused"]), WAIT);
    expect(await ended(id)).toMatchObject({ status: "stopped", state: "begun" });
  });

  test("runs no more beside each other than allowed, and nothing that was taken back", async () => {
    const { jobs, db } = cloud.services;
    let running = 0;
    const most: number[] = [];
    const work = async () => {
      most.push(++running);
      await new Promise((resolve) => setTimeout(resolve, 5));
      running--;
    };
    jobs.define("narrow", work, { atOnce: 2 });
    const start = () => jobs.start("narrow", { ...owner, input: null });
    expect(() =>
      db.transaction(() => {
        start();
        throw new Error("taken back");
      }),
    ).toThrow("taken back");
    await Promise.all([start(), start(), start(), start(), start()].map(ended));
    expect([most.length, Math.max(...most)]).toEqual([5, 2]);
  });

  test("what ends with somebody's access doesn't begin after that either, and whoever waits is told", async () => {
    const { jobs, db } = cloud.services;
    const told: string[] = [];
    const work = async () => void told.push("worked");
    jobs.define("own", work, { endsWithAccess: true, onFailure: (_input, reason) => told.push(reason) });
    const { id, tenantId } = await createAccount(cloud.services, { ...ada, email: "bob@example.com" });
    db.run("UPDATE accounts SET ended_at = '2026-01-01' WHERE id = ?", id);
    const job = jobs.start("own", { accountId: id, tenantId, input: null });
    expect(await ended(job)).toMatchObject({ status: "failed" });
    expect(told).toEqual(["Whoever had this done has left the workspace."]);
  });
});

describe("with several processes", () => {
  let data: string;
  const children: ChildProcess[] = [];
  beforeEach(() => {
    data = mkdtempSync(path.join(tmpdir(), "jobs-"));
  });
  afterEach(() => {
    for (const child of children.splice(0)) child.kill("SIGKILL");
    rmSync(data, { recursive: true, force: true });
  });

  /** Answers the first line that the process writes; it is killed then. */
  async function runUntilLine(stopAt = ""): Promise<string> {
    const program = path.join(import.meta.dirname, "../testing/jobProcess.ts");
    const env = { ...process.env, TARNWICK_CLOUD_PORT: "0", TARNWICK_CLOUD_DATA: data, STOP_AT: stopAt };
    const child = spawn(process.execPath, [program], { env, stdio: ["ignore", "pipe", "inherit"] });
    children.push(child);
    for await (const line of createInterface({ input: child.stdout })) {
      const gone = new Promise((resolve) => child.once("exit", resolve));
      child.kill("SIGKILL");
      await gone;
      return line;
    }
    throw new Error("The process ended by itself.");
  }

  test("a job killed before, during and after each of its steps does every step once", async () => {
    for (const step of [1, 2]) {
      for (const point of ["begun", "not yet stored", "stored"]) {
        expect(await runUntilLine(`${step} ${point}`)).toBe(`at ${step} ${point}`);
      }
    }
    expect(await runUntilLine()).toBe("done 1,2");
    expect(await runUntilLine(), "nothing is left to do").toBe("done 1,2");
  });

  test("what fails for a passing reason is tried again after its pauses, also by the next process", async () => {
    const settings = makeSettings({}, { dataFolder: data });
    const runs: [string, string | null][] = [];
    const failures: string[] = [];
    const start = async (name: string) => {
      const cloud = await startControlPlane(settings);
      cloud.services.jobs.define<null, string>(
        "send",
        async ({ state, save }) => {
          runs.push([name, state]);
          save("half");
          throw new PassingFailure(502, "Nobody answers.");
        },
        { retryAfter: [10, 1500], onFailure: (_input, reason) => failures.push(reason) },
      );
      return cloud;
    };
    const first = await start("first");
    const { id: accountId, tenantId } = await createAccount(first.services, ada);
    const id = first.services.jobs.start("send", { accountId, tenantId, input: null });
    await vi.waitFor(() => expect(runs).toHaveLength(2), WAIT);
    await first.close();
    const second = await start("second");
    expect(second.services.jobs.find(id)?.status).toBe("queued");
    await vi.waitFor(() => expect(second.services.jobs.find(id)?.status).toBe("failed"), WAIT);
    expect(runs).toEqual([
      ["first", null],
      ["first", "half"],
      ["second", "half"],
    ]);
    expect(failures).toEqual(["Nobody answers."]);
    await second.close();
  });

  test("a second control plane on the same data leaves the work alone until the first has ended", async () => {
    const settings = makeSettings({}, { dataFolder: data });
    const [first, second] = [await startControlPlane(settings), await startControlPlane(settings)];
    const runs: string[] = [];
    for (const [name, { services }] of Object.entries({ first, second })) {
      services.jobs.define("wait", async ({ signal }) => {
        runs.push(name);
        if (name === "first") await new Promise((resolve) => signal.addEventListener("abort", resolve));
      });
    }
    const { id: accountId, tenantId } = await createAccount(second.services, ada);
    const id = second.services.jobs.start("wait", { accountId, tenantId, input: null });
    // The first looks for work when its own kinds or jobs change.
    first.services.jobs.define("another", async () => {});
    await vi.waitFor(() => expect(runs).toEqual(["first"]), WAIT);
    await first.close();
    await vi.waitFor(() => expect(second.services.jobs.find(id)?.status).toBe("done"), WAIT);
    expect(runs).toEqual(["first", "second"]);
    await second.close();
  });
});
