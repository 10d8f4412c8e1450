/** A flood of terminal output through the real bridge into the real window. */
import { afterAll, beforeAll, expect, it } from "vitest";
import type { TarnwickBridge } from "../src/lib/bridge.ts";
import { startTarnwick, type Tarnwick } from "./harness.ts";

/**
 * Lets a shell print a known line over and over and checks in the page that each copy arrives
 * unchanged. The same script runs a short timer beside it, whose longest gap tells how long the
 * window stood still. Both listeners are in place before the shell is spawned, and counting ends
 * with its exit, so all output has to arrive before that is reported.
 */
let app: Tarnwick;
beforeAll(async () => {
  app = await startTarnwick();
});
afterAll(() => app?.stop());

it("takes 100 MB of output whole while the window goes on living", async () => {
  // Characters of one to four bytes, so that a piece cut inside one would show. The line has 920
  // bytes, which makes 108,696 lines.
  const line = "größe 大きさ 🙂 ".repeat(40);
  const count = Math.ceil(100_000_000 / Buffer.byteLength(line));
  const result = await app.page.evaluate(
    async (line, count) => {
      const { pty } = (window as unknown as { tarnwick: TarnwickBridge }).tarnwick;
      let expected = 0;
      let wrong = 0;
      let rest = "";
      // The terminal turns the newline into `\r\n`.
      const whole = `${line}\r\n`;
      pty.onData((id, data) => {
        if (id !== "flood") return;
        const lines = (rest + data).split("\n");
        // A piece may end within a line: "ab\r\ncd" counts one line and keeps "cd" for the next
        // piece.
        rest = lines.pop() ?? "";
        expected += lines.length;
        for (const got of lines) if (`${got}\n` !== whole) wrong++;
      });
      let longestPause = 0;
      const begun = performance.now();
      let last = begun;
      const pulse = setInterval(() => {
        longestPause = Math.max(longestPause, performance.now() - last);
        last = performance.now();
      }, 10);
      const ended = new Promise<void>((resolve) => {
        pty.onExit((id) => id === "flood" && resolve());
      });
      await pty.spawn({ id: "flood", cmd: "/bin/sh", args: ["-c", `yes '${line}' | head -n ${count}`] });
      await ended;
      clearInterval(pulse);
      return { lines: expected, wrong, rest, longestPause, tookMs: performance.now() - begun };
    },
    line,
    count,
  );
  expect(result).toMatchObject({ lines: count, wrong: 0, rest: "" });
  // After 20 seconds in all, a pause may last up to 1000 ms; below 10 seconds the limit stays at
  // 500 ms.
  expect(result.longestPause).toBeLessThan(Math.max(500, result.tookMs / 20));
});
