/** With the shells that people have: what is named ends with the terminal, and nothing else does. */
import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { tempFolder } from "../../system/testing/tempFolder.ts";
import { startTerminal } from "./terminal.ts";

const OFTEN = { interval: 50 };
/** Names no process but those of this run. */
const sleep = (number: number) => `sleep 60${number}.${process.pid}`;

/** Every `sleep` of this run with its process. */
const sleeping = () =>
  execFileSync("ps", ["-A", "-ww", "-o", "pid=,args="], { encoding: "utf8" })
    .split("\n")
    .flatMap((line) => {
      // A line `812 sleep 603.4242` gives the process 812 if this run is 4242. One digit follows
      // the 60, so `sleep` takes numbers from 0 to 9. The plain `sleep 60` of the settings files
      // below has no dot and is left out.
      const [, id, command = ""] = /^\s*(\d+) (sleep 60\d\.\d+)$/.exec(line) ?? [];
      return id && command.endsWith(`.${process.pid}`) ? [{ id: Number(id), command }] : [];
    });

async function openShell(program: string, host?: string) {
  const home = tempFolder();
  // Prompts keep programs of their own.
  for (const file of [".bashrc", ".zshrc"]) writeFileSync(path.join(home, file), "exec {fd}< <(sleep 60)\n");
  // Each reads the manuals when it is new in a home, for as long as that takes.
  mkdirSync(path.join(home, "fish"));
  // As in the files above, this program is started by the shell's own settings. It must not be
  // named, which `runs()` without arguments checks.
  writeFileSync(path.join(home, "fish/config.fish"), "sleep 60 &\n");
  vi.stubEnv("HOME", home);
  vi.stubEnv("XDG_CONFIG_HOME", home);
  let output = "";
  const { promise: ended, resolve } = Promise.withResolvers<void>();
  const terminal = startTerminal({ cmd: program, cwd: home, ...(host && { host }) }, home, {
    async output(text) {
      output += text;
    },
    ended: resolve,
  });
  // Programs that were detached outlive the terminal on purpose, and would go on for some ten
  // minutes if they weren't ended here. Tests that have closed the terminal themselves call `kill`
  // a second time.
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    terminal.kill();
    await ended;
    for (const { id } of sleeping()) process.kill(id);
  });
  // Asks again until the lists agree, as a shell needs a moment to start or end something. Order
  // doesn't count, but one name too many fails as well.
  const runs = (...commands: string[]) =>
    vi.waitFor(async () => expect((await terminal.running()).toSorted()).toEqual(commands.toSorted()), OFTEN);
  let done = 0;
  return {
    terminal,
    ended,
    runs,
    /** Until the shell has taken the line and is ready for the next one. */
    async enter(line: string) {
      terminal.write(`${line}\r`);
      // The terminal shows the typed line too, but with the quotes in it: `do''ne1` doesn't
      // contain `done1`, so only the output of `echo` does. The rising number keeps earlier output
      // from counting.
      terminal.write(`echo do''ne${++done}\r`);
      await vi.waitFor(() => expect(output).toContain(`done${done}`), OFTEN);
    },
  };
}

it.each(["bash", "zsh", "fish"])(
  "%s: what a closed terminal ends is named before, and only that",
  async (program) => {
    const { terminal, ended, runs, enter } = await openShell(program);
    await enter("");
    await runs();
    const detached = [`nohup ${sleep(1)} > out &`, `setsid ${sleep(2)} &`];
    for (const line of detached) await enter(line);
    // First both must be there. Otherwise the empty list below might only mean that they hadn't
    // started yet.
    await vi.waitFor(() => expect(sleeping()).toHaveLength(2), OFTEN);
    await runs();

    // Nothing of this job reads from or writes to the terminal, yet it belongs to it and has to be
    // named.
    await enter(`${sleep(3)} > out 2>&1 < /dev/null &`);
    await runs(sleep(3));
    // Written directly, since `enter` would wait for an `echo` that can't run while this program
    // is in front.
    terminal.write(`${sleep(4)}\r`);
    await runs(sleep(3), sleep(4));
    // Ctrl+Z. A stopped job is still one that closing the terminal would end.
    terminal.write("\u001a");
    await enter("");
    await runs(sleep(3), sleep(4));
    // Whoever works in a shell within the shell is told of what runs there.
    terminal.write(`${program}\r`);
    await runs(program, sleep(3), sleep(4));
    await enter("");
    await runs(program, sleep(3), sleep(4));
    // Once something runs in the inner shell, that is named in its place. The expected name is the
    // program's, even where a copy of the shell runs the line.
    await enter(`cd / && ${sleep(5)} &`);
    await runs(sleep(3), sleep(4), sleep(5));

    terminal.kill();
    await ended;
    await vi.waitFor(
      () => expect(sleeping().map(({ command }) => command)).toEqual([sleep(1), sleep(2)]),
      OFTEN,
    );
  },
);

it.each([
  ["bash", `X=$(${sleep(7)})`, "while true; do :; done"],
  ["zsh", `X=$(${sleep(7)})`, "while true; do :; done"],
  ["fish", `set X (${sleep(7)})`, "while true; end"],
])("%s: what it runs without a job is named until it is at its prompt again", async (program, line, loop) => {
  const { terminal, runs, enter } = await openShell(program);
  await enter("");
  terminal.write(`${line}\r`);
  await runs(sleep(7));
  terminal.write("\u0003");
  await enter("");
  await runs();
  terminal.write(`${loop}\r`);
  // The loop starts no program, so the one entry can only stand for the shell itself.
  await vi.waitFor(async () => expect(await terminal.running()).toHaveLength(1), OFTEN);
  terminal.write("\u0003");
  await enter("");
  await runs();
  terminal.write(`${program}\r`);
  await runs(program);
  terminal.write(`${line}\r`);
  await runs(sleep(7));
});

it("ends what runs in a shell that waits for the rest of a key", async () => {
  const { terminal, ended, runs, enter } = await openShell("bash");
  await enter(`${sleep(8)} &`);
  await runs(sleep(8));
  // A lone Escape may be the start of a longer key, so bash holds it and waits for more.
  terminal.write("\u001b");
  // Until it has read that.
  await new Promise((resolve) => setTimeout(resolve, 300));
  terminal.kill();
  await ended;
  await vi.waitFor(() => expect(sleeping().filter(({ command }) => command === sleep(8))).toEqual([]), OFTEN);
});

it("ends a server that takes a hangup for the wish that it reads its settings again", async () => {
  const { terminal, enter } = await openShell("bash");
  await enter("");
  // The `sh` survives a hangup and starts the next `sleep` whenever one ends, so ending the
  // `sleep` alone wouldn't do.
  terminal.write(`sh -c 'trap : HUP; while :; do ${sleep(9)}; done'\r`);
  const served = () => sleeping().filter(({ command }) => command === sleep(9));
  await vi.waitFor(() => expect(served()).toHaveLength(1), OFTEN);
  // Checked at once and without `waitFor`: `kill` may resolve only when all of it has ended.
  await terminal.kill();
  expect(served()).toEqual([]);
});

it.each([
  ["bash", "zsh"],
  ["zsh", "bash"],
])("%s: a program in its place is named, another shell isn't", async (program, other) => {
  const { terminal, runs, enter } = await openShell(program);
  await enter("");
  // The new shell has a prompt, so it counts as the terminal's shell though its name differs. The
  // `sleep` that takes its place further down has none, and is named.
  terminal.write(`exec ${other}\r`);
  await enter("");
  await runs();
  terminal.write(`exec ${sleep(6)}\r`);
  await runs(sleep(6));
});

it("takes what was entered on another computer for running, as it can't look there", async () => {
  const { runs, enter } = await openShell("bash", "ada@devbox");
  // Nothing is named before the first line. After it the `ssh` command stands for whatever may run
  // there, even once that line is done.
  await runs();
  await enter("");
  await runs("ssh ada@devbox");
});
