/*
 * Runs real shell commands and checks with `ps` that their programs end, even from another process
 * group or session. Each command first prints a process id, and the tests wait for it before they
 * end or inspect anything.
 */
import { spawnSync } from "node:child_process";
import { once } from "node:events";
import { expect, onTestFinished, test } from "vitest";
import { groupsOfSession } from "../../system/processes.ts";
import { endGroup, hasLeftBehind } from "./processGroups.ts";
import { runShell } from "./shell.ts";

/** One that has ended may keep its number until somebody asks for its end. */
const isRunning = (id: unknown) => {
  const { stdout } = spawnSync("ps", ["-o", "stat=", "-p", String(id).trim()], { encoding: "utf8" });
  // A zombie's state begins with Z and an unknown id gives no output, so both count as ended.
  return /^[^Z\s]/.test(stdout);
};

/** `timeout` puts its program into a process group of its own, and `setsid` into a session. */
test.each([
  ["in the foreground", "timeout 600 sh -c 'echo $$; sleep 601; echo late'; echo after"],
  ["in a session of its own", "setsid sh -c 'echo $$; sleep 602; echo late'"],
])("a program %s ends with its command", async (_, text) => {
  const command = runShell(text, { cwd: "/" });
  onTestFinished(command.end);
  const [started] = await once(command.stdout, "data");
  command.end();
  await command.finished;
  await expect.poll(() => isRunning(started)).toBe(false);
});

test("a program that a command has left behind is known, and ended when asked", async () => {
  // Without the redirect the background program would hold the command's output open. `$!` is the
  // id of `timeout`.
  const command = runShell("timeout 600 sleep 603 >/dev/null 2>&1 & echo $!", { cwd: "/" });
  const [started] = await once(command.stdout, "data");
  await command.finished;
  // The service may start others meanwhile.
  await runShell("true", { cwd: "/" }).finished;
  // `timeout` has left the command's group, so it is found through the session.
  expect(hasLeftBehind(command.group)).toBe(true);
  endGroup(command.group);
  await expect.poll(() => isRunning(started)).toBe(false);
  expect(hasLeftBehind(command.group)).toBe(false);
});

test("whoever has got the number of an ended command keeps what runs beside it", async () => {
  const other = runShell("sleep 604 & echo $!; wait", { cwd: "/" });
  onTestFinished(other.end);
  const [started] = await once(other.stdout, "data");
  // This id belongs to a child that leads no session, so `endGroup` would find nothing to signal
  // under it.
  expect(groupsOfSession(Number(String(started)))).toEqual([]);
  expect(groupsOfSession(other.group)).toEqual([other.group]);
});
