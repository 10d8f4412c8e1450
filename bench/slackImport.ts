/** How long a Slack export of 300,000 messages takes, and how long somebody who chats meanwhile waits. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { performance } from "node:perf_hooks";
import { setTimeout as pause } from "node:timers/promises";
import { zipSync } from "fflate";
import { startTestControlPlane } from "../tarnwick-control-plane/testing/testControlPlane.ts";

/**
 * Builds an export of 30 channels with 100 days of 100 messages each, stores it and starts its
 * import as a job. While the job is queued or running, the same user keeps sending messages to
 * another channel, and each wait is noted. The run fails when the 99 % mark of these waits is
 * above the goal; the duration of the import is only printed.
 */
const CHANNELS = 30;
const DAYS = 100;
const A_DAY = 100;
const GOAL_MS = 100;

function makeExport(): Uint8Array {
  const channels = Array.from({ length: CHANNELS }, (_, n) => ({
    id: `C${n}`,
    name: `channel-${n}`,
    members: ["U1"],
  }));
  // The keys become the paths in the archive: two lists at the top, then a folder for each channel
  // with a file for each day.
  const lists: Record<string, object[]> = {
    "users.json": [{ id: "U1", name: "ada", profile: { email: "ada@example.com" } }],
    "channels.json": channels,
  };
  for (const { name } of channels) {
    for (let day = 0; day < DAYS; day++) {
      // Begins at 12:26:40 UTC and moves on by whole days. The 100 messages, a second apart,
      // therefore stay within the date that names their file.
      const start = 1_600_000_000 + day * 86_400;
      const date = new Date(start * 1000).toISOString().slice(0, 10);
      // Every third message, from 0 on, is by U2, whom the list of users doesn't have. Messages 4,
      // 9, 14 and so on are replies in the thread of the one just before: 4 carries the time of 3.
      lists[`${name}/${date}.json`] = Array.from({ length: A_DAY }, (_, n) => ({
        type: "message",
        user: n % 3 ? "U1" : "U2",
        ts: `${start + n}.000100`,
        ...(n % 5 === 4 && { thread_ts: `${start + n - 1}.000100` }),
        text: `Message ${n} of <@U1> about the <https://example.org/${day}|release> and whatever else was on that day`,
      }));
    }
  }
  return zipSync(
    Object.fromEntries(
      Object.entries(lists).map(([name, list]) => [name, Buffer.from(JSON.stringify(list))]),
    ),
  );
}

const folder = mkdtempSync(path.join(tmpdir(), "tarnwick-slack-bench-"));
const cloud = await startTestControlPlane({}, { dataFolder: folder });
try {
  const ada = await cloud.signUp("Ada");
  const file = {
    name: "slack.zip",
    contentType: "application/zip",
    module: "spaces",
    visibility: "private" as const,
  };
  // Goes straight to the file service and happens before the clock starts, so neither packing nor
  // storing counts as import time.
  const { id: file_id } = await cloud.services.files.store(ada.account, file, makeExport());
  const { id: chat } = await ada.json("/v1/spaces/channels", { name: "now" });

  const start = performance.now();
  const { id } = await ada.json<{ id: string }>("/v1/spaces/imports", { file_id });
  const waits: number[] = [];
  // Asks the job service directly, without a request that would add load. A job that isn't found
  // gives an empty status and ends the loop.
  while (/queued|running/.test(cloud.services.jobs.find(id)?.status ?? "")) {
    const before = performance.now();
    await ada.json(`/v1/spaces/channels/${chat}/messages`, { body: "hello" });
    // One message at a time, with 50 ms after each answer, like a single person and not a flood.
    waits.push(performance.now() - before);
    await pause(50);
  }
  const seconds = (performance.now() - start) / 1000;
  waits.sort((a, b) => a - b);
  // With 200 waits, 0.99 gives index 198, the second longest. If the job ended before a message
  // was sent, the answer is infinite and the goal counts as missed.
  const at = (share: number) => waits[Math.floor(waits.length * share)] ?? Number.POSITIVE_INFINITY;
  console.log(`${JSON.stringify(cloud.services.jobs.find(id)?.result)} in ${seconds.toFixed(0)} s`);
  console.log(
    `Sending a message meanwhile: median ${at(0.5).toFixed(0)} ms, 99 of 100 within ${at(0.99).toFixed(0)} ms (goal: at most ${GOAL_MS})`,
  );
  if (at(0.99) > GOAL_MS) process.exitCode = 1;
} finally {
  await cloud.close();
  rmSync(folder, { recursive: true, force: true });
}
