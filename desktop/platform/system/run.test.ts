/*
 * Checks that programs are found through an absolute folder in PATH but not through a relative
 * one. The same script, which exits with 3, is asked for by its bare name both ways.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { isInstalled, run, runDetached } from "./run.ts";

test("no program is taken from a place that depends on where the application was started", async () => {
  const folder = mkdtempSync(path.join(tmpdir(), "tarnwick-run-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  onTestFinished(() => void vi.unstubAllEnvs());
  const program = path.join(folder, "ask-the-user");
  writeFileSync(program, "#!/bin/sh\nexit 3\n");
  chmodSync(program, 0o755);
  const answers = async (place: string) => {
    vi.stubEnv("PATH", `/usr/bin:/bin:${place}`);
    const name = path.basename(program);
    return [isInstalled(name), (await run(name, [])).code, await runDetached(name, [])];
  };
  expect(await answers(folder)).toEqual([true, 3, 3]);
  // The relative path leads to the same folder, yet nothing starts: `run` reports that as -1 and
  // `runDetached` as null.
  expect(await answers(path.relative("", folder))).toEqual([false, -1, null]);
});
