/*
 * Runs real programs on pseudo-terminals through `startOnPty` and checks that nothing gets lost in
 * either direction. One test reads late from a shell that has already exited, one sends a large
 * text through `cat` and back, and one writes to a program that never reads.
 */
import { setTimeout as delay } from "node:timers/promises";
import { expect, it } from "vitest";
import { startOnPty } from "./ptyProgram.ts";

const STALL_MS = 300;

/** A computer with too much to do: each turn of the event loop takes longer than the library waits after an end. */
function stallEachTurn(): () => void {
  const stalls = setInterval(() => {
    // Spins without yielding; at a 1 ms interval the next stall is due as soon as one ends.
    for (const end = performance.now() + STALL_MS; performance.now() < end; );
  }, 1);
  return () => clearInterval(stalls);
}

it.each([false, true])(
  "hands over all that an ended program has written, however late (paused: %s)",
  async (isPaused) => {
    const script = "i=0; while [ $i -lt 1500 ]; do echo $i größe; i=$((i+1)); done; exit 3";
    // The terminal turns each "\n" of the program into "\r\n".
    const expected = Array.from({ length: 1500 }, (_, index) => `${index} größe\r\n`).join("");
    let output = "";
    const goOn = stallEachTurn();
    const pty = startOnPty("/bin/sh", ["-c", script], { env: { LC_ALL: "C.UTF-8", PATH: process.env.PATH } });
    pty.onData((text) => {
      output += text;
      // Nothing resumes it, so the rest must come through the reads made at closing.
      if (isPaused) pty.pause();
    });
    const { exitCode } = await new Promise<{ exitCode: number }>((resolve) => pty.onExit(resolve));
    goOn();
    expect(exitCode).toBe(3);
    expect(output).toBe(expected);
  },
);

it("writes any amount, also to a program that reads on only when its own output has been read", async () => {
  const text = Array.from({ length: 20_000 }, (_, index) => `${index} größe`).join("\n");
  // Raw mode stops echo and line editing; the `echo` after it tells the test that the mode is set.
  const pty = startOnPty("/bin/sh", ["-c", "stty raw -echo; echo; exec cat"], {
    env: { PATH: process.env.PATH },
  });
  let output = "";
  await new Promise<void>((resolve) => pty.onData(() => resolve()));
  const isBack = new Promise<void>((resolve) => {
    pty.onData((data) => {
      output += data;
      if (output.endsWith("end")) resolve();
    });
  });
  pty.write(text);
  pty.write("end");
  await isBack;
  // Compared outside `expect`, so that a failure doesn't print 20,000 lines.
  expect(output === `${text}end`).toBe(true);
  pty.kill();
});

it("goes on while a program doesn't read what was written to it, and can end that", async () => {
  const pty = startOnPty("/bin/sleep", ["600"], {});
  const ended = new Promise<{ signal?: number }>((resolve) => pty.onExit(resolve));
  pty.write("line\n".repeat(100_000));
  await delay(100);
  pty.kill();
  expect((await ended).signal).toBe(1);
});
