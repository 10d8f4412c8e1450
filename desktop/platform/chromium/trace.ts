/*
 * Records a trace of the whole browser for a given time, then copies it to a file piece by piece,
 * so this process needn't hold all of it at once.
 */
import { createWriteStream } from "node:fs";
import { mkdir } from "node:fs/promises";
import path from "node:path";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { setTimeout as delay } from "node:timers/promises";
import type { CDPSession } from "./browser.ts";

async function* readStream(session: CDPSession, handle: string): AsyncGenerator<Buffer> {
  for (;;) {
    const { data, base64Encoded, eof } = await session.send("IO.read", { handle, size: 1 << 20 });
    // The last reply can carry data together with eof, so the data is passed on before the loop
    // may end.
    yield Buffer.from(data, base64Encoded ? "base64" : "utf8");
    if (eof) break;
  }
  await session.send("IO.close", { handle });
}

/** Records everything that the browser can tell about its processes. */
export async function recordTrace(session: CDPSession, file: string, durationMs: number): Promise<void> {
  await session.send("Tracing.start", {
    transferMode: "ReturnAsStream",
    traceConfig: { includedCategories: ["*"], recordMode: "recordUntilFull" },
  });
  await delay(durationMs);
  // Listens before asking for the end: the event could otherwise arrive while that command is
  // still awaited, and the wait for it would never finish.
  const complete = new Promise<string | undefined>((resolve) =>
    session.once("Tracing.tracingComplete", ({ stream }) => resolve(stream)),
  );
  await session.send("Tracing.end");
  const handle = await complete;
  // Thrown before the folder and file are made, so a failed recording leaves no empty file.
  if (!handle) throw new Error("The browser gave no trace.");
  await mkdir(path.dirname(file), { recursive: true });
  await pipeline(Readable.from(readStream(session, handle)), createWriteStream(file));
}
