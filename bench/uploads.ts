/** What ten streamed chats notice of a 2 GB upload, and how much memory the control plane takes for it. */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { UploadTicket } from "../tarnwick-control-plane/files/fileStore.ts";
import { chunk, startModelServer } from "../tarnwick-control-plane/testing/modelServer.ts";
import { startTestControlPlane } from "../tarnwick-control-plane/testing/testControlPlane.ts";

/**
 * Runs ten chats against a control plane whose model sends a small delta every 20 ms, first alone
 * and then beside a 2 GB upload. Since each delta carries its sending time, `readChat` can tell
 * how long it was on its way. `measure` gathers these delays and the growth of this process's
 * memory while the given work goes on. The first run is printed for comparison; the second decides
 * the exit code.
 */
const SIZE = 2 * 1024 ** 3;
const CHATS = 10;
const DELTA_EVERY_MS = 20;
const MEMORY_GOAL_MB = 100;
const DELAY_GOAL_MS = 50;

/** Each delta carries the time at which it was sent. */
const model = await startModelServer(async ({ closed }, reply) => {
  // Cleared when the connection closes. Without it the loop below would write for ever.
  let isOpen = true;
  void closed.then(() => {
    isOpen = false;
  });
  reply.writeHead(200, { "content-type": "text/event-stream" });
  while (isOpen) {
    // Sender and readers run in this process and share one clock, so the two times can be
    // subtracted.
    reply.write(chunk({ content: `<${performance.now()}>` }));
    await pause(DELTA_EVERY_MS);
  }
});
const folder = mkdtempSync(path.join(tmpdir(), "bench-uploads-"));
const cloud = await startTestControlPlane({ models: { url: model.url } }, { dataFolder: folder });
const ada = await cloud.signUp("Bench");

async function readChat(delays: number[], signal: AbortSignal): Promise<void> {
  const reply = await fetch(`${cloud.url}/v1/chat`, {
    method: "POST",
    headers: { "content-type": "application/json", authorization: `Bearer ${ada.apiToken}` },
    body: JSON.stringify({ messages: [{ role: "user", content: "go" }] }),
    signal,
  });
  const decoder = new TextDecoder();
  for await (const bytes of reply.body ?? []) {
    const now = performance.now();
    // One read may bring several deltas. Each gets a delay of its own, measured from the same
    // arrival time.
    for (const [, sent] of decoder.decode(bytes).matchAll(/<([\d.]+)>/g)) delays.push(now - Number(sent));
  }
}

async function measure(name: string, work: () => Promise<unknown>) {
  const delays: number[] = [];
  const end = new AbortController();
  // Aborting makes the reading fail on purpose. The error is swallowed here, so that waiting for
  // all chats below doesn't throw.
  const chats = Array.from({ length: CHATS }, () => readChat(delays, end.signal).catch(() => {}));
  await pause(1000);
  // Drops what was noted while the chats started. The array is emptied and not replaced, because
  // the readers keep adding to this very one.
  delays.length = 0;
  // Taken with the chats already running, so that their own memory doesn't count as growth.
  const before = process.memoryUsage.rss();
  let peak = before;
  const watch = setInterval(() => {
    // Looks every 50 ms; a shorter peak in between can go unnoticed.
    peak = Math.max(peak, process.memoryUsage.rss());
  }, 50);
  const started = performance.now();
  await work();
  const seconds = (performance.now() - started) / 1000;
  clearInterval(watch);
  end.abort();
  // All readers must have ended before the sorting, as they write to the same array.
  await Promise.all(chats);
  delays.sort((one, other) => one - other);
  // Counts from length - 1, so that a share of 1 is the longest delay and not a place past the
  // end. With 1001 delays, 0.99 gives index 990.
  const at = (share: number) => delays[Math.floor((delays.length - 1) * share)] ?? Number.NaN;
  const grown = (peak - before) / 1024 ** 2;
  console.log(
    `${name}: ${seconds.toFixed(1)} s, memory +${grown.toFixed(0)} MB; a piece of an answer takes ` +
      `${at(0.5).toFixed(1)} ms, 99 of 100 at most ${at(0.99).toFixed(1)} ms, the longest ${at(1).toFixed(0)} ms`,
  );
  return { grown, delay: at(0.99) };
}

/** In a process of its own, as the application is, and with the least possible work: `fetch` takes longer than the server. */
const UPLOADER = `
  import { createReadStream } from "node:fs";
  import { request } from "node:http";
  const [file, url, ticket] = process.argv.slice(1);
  const headers = { "content-type": "multipart/form-data; boundary=x" };
  const sending = request(url, { method: "POST", headers }, (reply) => process.exit(reply.statusCode === 204 ? 0 : 1));
  const field = (name) => '--x\\r\\ncontent-disposition: form-data; name="' + name + '"';
  sending.write(field("ticket") + "\\r\\n\\r\\n" + ticket + "\\r\\n" + field("file") + '; filename="large"\\r\\n\\r\\n');
  const content = createReadStream(file, { highWaterMark: 1024 * 1024 });
  content.on("end", () => sending.end("\\r\\n--x--\\r\\n")).pipe(sending, { end: false });
`;

async function upload(): Promise<void> {
  const file = path.join(folder, "large");
  writeFileSync(file, "");
  // Stretches the empty file to 2 GB that read as zeros, without writing them from here.
  truncateSync(file, SIZE);
  const registration = { name: "large", size_bytes: SIZE, content_type: "", module: "bench" };
  // Three steps in this order: register the file and get a ticket, send the bytes to the address
  // that came with it, then report it complete.
  const { file: record, upload } = await ada.json<UploadTicket>("/v1/files", registration);
  const args = ["--input-type=module", "-e", UPLOADER, file, upload.url, upload.fields.ticket ?? ""];
  // The child ends with 0 for a reply of 204 and with 1 for any other. If a signal kills it, the
  // code is null, which counts as a failure too.
  const [code] = await once(spawn(process.execPath, args, { stdio: "inherit" }), "exit");
  if (code !== 0) throw new Error("The upload failed.");
  await ada.json(`/v1/files/${record.id}/complete`, undefined, "POST");
}

try {
  await measure(`${CHATS} chats alone`, () => pause(3000));
  const { grown, delay } = await measure(`${CHATS} chats and a 2 GB upload`, upload);
  console.log(`(goals: at most +${MEMORY_GOAL_MB} MB and ${DELAY_GOAL_MS} ms for 99 of 100)`);
  if (grown > MEMORY_GOAL_MB || delay > DELAY_GOAL_MS) process.exitCode = 1;
} finally {
  // The servers are closed before the folder goes, since the control plane keeps its data there.
  await cloud.close();
  await model.close();
  rmSync(folder, { recursive: true });
}
