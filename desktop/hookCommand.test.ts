/*
 * Runs real shell commands through runHookCommand and compares the answer it resolves with: exit
 * code, both outputs and the time-out flag. The cases cover a normal end, a time-out, cut output,
 * a failed start and a command killed by a signal. They need a Unix shell, and those that leave
 * files behind work in a temporary folder.
 */
import { readdirSync, rmSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { describe, expect, it, onTestFinished, vi } from "vitest";
import { tempFolder } from "../system/testing/tempFolder.ts";
import { runHookCommand } from "./hookCommand.ts";

describe("runHookCommand", () => {
  it("hands over input and environment, and answers output and exit code", async () => {
    vi.stubEnv("SOME_TOKEN", "hidden");
    onTestFinished(() => void vi.unstubAllEnvs());
    const home = tempFolder();
    // SOME_TOKEN comes out empty because the application's own environment is redacted, while
    // MY_TOKEN is added after that and gets through.
    const command = 'read line; echo "$line|$SOME_TOKEN|$MY_TOKEN|$TERM|$PWD"; echo problem >&2; exit 2';
    const result = await runHookCommand({ command, stdin: "größe\n", env: { MY_TOKEN: "given" } }, home);
    expect(result).toEqual({
      code: 2,
      stdout: `größe||given|xterm-256color|${home}\n`,
      stderr: "problem\n",
      timedOut: false,
    });
  });

  it("answers at the time-out and ends what the command left behind", async () => {
    const home = tempFolder();
    // Both the command and its background job keep the output open.
    const command = "while sleep 0.1; do touch survived; done & echo started; sleep 600";
    const result = await runHookCommand({ command, timeoutMs: 1000 }, home);
    expect(result).toEqual({ code: null, stdout: "started\n", stderr: "", timedOut: true });
    // Throws if the file is missing, so this also proves that the background job had been running.
    // A surviving loop would create it again within about 0.1 seconds, well inside the pause of
    // 500 ms.
    rmSync(path.join(home, "survived"));
    await pause(500);
    expect(readdirSync(home)).toEqual([]);
  });

  it("cuts long output, survives unread input and treats a zero time-out as none given", async () => {
    const flood =
      "head -c 3000000 /dev/zero | tr '\\0' x; head -c 300000 /dev/zero | tr '\\0' y >&2; sleep 0.1";
    // The command ends without reading its million characters of input. Taken literally, a
    // time-out of 0 would be raised to 1 ms and end it at once; being falsy, it becomes 30
    // seconds.
    const result = await runHookCommand(
      { command: flood, stdin: "z".repeat(1e6), timeoutMs: 0 },
      tempFolder(),
    );
    expect(result).toMatchObject({ code: 0, timedOut: false });
    expect([result.stdout.length, result.stderr.length]).toEqual([1_000_000, 200_000]);
  });

  it("answers a failed start and a killed command without a code", async () => {
    const missing = await runHookCommand({ command: "true", cwd: "/no/such/folder" }, "/");
    expect(missing).toMatchObject({ code: null, timedOut: false, stderr: expect.stringContaining("ENOENT") });
    // The shell kills itself, so it closes with a null code, and timedOut is what tells this from
    // a time-out.
    expect(await runHookCommand({ command: "kill -9 $$" }, "/")).toMatchObject({
      code: null,
      timedOut: false,
    });
  });
});
