/** What the views of a very large repository wait for, each beside the bare tool in the same minute. */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { appendFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { getRepository } from "../src/scm/repository/repository.ts";
import { createCheckpoint } from "../src/services/git/checkpoints.ts";
import { getLog, indexHistory } from "../src/services/git/log.ts";
import { stageFile, unstageAll } from "../src/services/git/staging.ts";
import { exec } from "../src/services/orchestrator/workspace.ts";
import { startTestServer } from "../src/services/testing/httpServer.ts";
import { startTestWorkspace } from "../src/services/testing/localService.ts";
import { ChangeRecorder } from "../tarnwick-orchestrator/changes/changeRecorder.ts";
import { KeptFiles } from "../tarnwick-orchestrator/changes/keptFiles.ts";
import {
  killServiceProcesses,
  startServiceProcess,
} from "../tarnwick-orchestrator/testing/serviceProcess.ts";
import { createLargeRepository, fileAt } from "./measure/largeRepository.ts";

const CHANGED = 2000;
const CHANGED_AT_WORK = 100;
const ROUNDS = 9;
const RATIO_GOAL = 1.3;
const LOG_GOAL_MS = 300;
const HEALTH_GOAL_MS = 50;

async function timed(action: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await action();
  return performance.now() - start;
}
/**
 * Appends a line to the first files, as many as asked for. A second call adds another line to the
 * same ones, so their content changes again while the number of changed files doesn't grow.
 */
const change = (root: string, files: number) => {
  for (let n = 0; n < files; n++) appendFileSync(path.join(root, fileAt(n)), "// changed\n");
};
const median = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1] ?? 0;

function tell(text: string, isMet: boolean): void {
  console.log(`${isMet ? "" : "MISSED "}${text}`);
  if (!isMet) process.exitCode = 1;
}

/** In turns, so that whatever else the machine does falls on both alike. */
async function compare(
  title: string,
  ours: () => Promise<unknown>,
  bare: () => Promise<unknown>,
  between: () => Promise<unknown> = async () => {},
): Promise<void> {
  const times = { ours: [] as number[], bare: [] as number[] };
  // Round -1 warms up and is dropped. The step between runs after both sides and outside the
  // times, so that each starts from the same state.
  for (let round = -1; round < ROUNDS; round++) {
    const own = await timed(ours);
    await between();
    const other = await timed(bare);
    await between();
    if (round < 0) continue;
    times.ours.push(own);
    times.bare.push(other);
  }
  const [own, other] = [median(times.ours), median(times.bare)];
  const ratio = own / other;
  tell(
    `${title}: ${own.toFixed(0)} ms, bare ${other.toFixed(0)} ms, ratio ${ratio.toFixed(2)} (goal: at most ${RATIO_GOAL})`,
    ratio <= RATIO_GOAL,
  );
}

/** Until the file stands among the staged ones; the lines are counted afterwards. */
async function stageOne(root: string): Promise<void> {
  // Relies on nothing being staged beforehand, else the first notice would end the wait at once.
  // The subscription comes before the run so that no notice is missed.
  const repository = getRepository(root);
  const staged = Promise.withResolvers<void>();
  const stop = repository.subscribe(() => {
    if (repository.get().status?.changes.some(({ status }) => status.startsWith("M"))) staged.resolve();
  });
  const done = repository.run(() => stageFile(fileAt(0), root));
  await staged.promise;
  stop();
  settled = done;
}
/**
 * The rest of a staging that stageOne no longer waits for; the step between the rounds awaits it.
 * It starts out resolved so that it can be awaited before a staging has taken place.
 */
let settled: Promise<unknown> = Promise.resolve();

async function measureGit(root: string): Promise<void> {
  const shell = (command: string) => exec(command, "", root);
  await indexHistory(root);
  const logs: number[] = [];
  for (let round = 0; round < ROUNDS; round++) logs.push(await timed(() => getLog({}, root)));
  const log = median(logs);
  tell(`commit graph: ${log.toFixed(0)} ms (goal: at most ${LOG_GOAL_MS})`, log <= LOG_GOAL_MS);

  // Both folders lie beside the repository, not in it, else the recorder's own files would show up
  // as changes.
  const recorder = new ChangeRecorder(
    new KeptFiles(path.join(root, "../kept")),
    path.join(root, "../indexes"),
  );
  const listener = { nameOf: (file: string) => file, onDiff() {}, onConflictEnded() {}, onUnclear() {} };
  change(root, CHANGED_AT_WORK);
  // The command does nothing, so what is timed is the recorder's work around it.
  await compare(
    `what a command has changed, beside ${CHANGED_AT_WORK} changed files`,
    () => recorder.during(root, {}, listener, async () => {}),
    () => shell("git status"),
  );

  // The first hundred of these were changed already, so 2,000 files are changed in all, not 2,100.
  change(root, CHANGED);
  // The bare side works on a copy of the index, made anew each round, so its git add leaves the
  // real index as it was.
  await compare(
    `checkpoint of ${CHANGED} changed files`,
    () => createCheckpoint("bench", root),
    // With its time, by which git tells the files that may have changed just after the index was written.
    () => shell("cp -p .git/index .git/bare; export GIT_INDEX_FILE=.git/bare; git add -u && git write-tree"),
  );
  const repository = getRepository(root);
  await repository.refresh();
  await compare(
    `"Stage" of one in ${CHANGED} changed files`,
    () => stageOne(root),
    () => shell(`git add ${fileAt(0)} && git status`),
    async () => {
      // The order matters: unstaging must not run into a staging still under way, and the refresh
      // afterwards takes the staged file out of the status that stageOne watches.
      await settled;
      await unstageAll(root);
      await repository.refresh();
    },
  );
}

const BARE_SERVER = `const server = require("node:http").createServer((_, reply) => reply.end());
server.listen(0, "127.0.0.1", () => console.log(server.address().port));`;

/** Tells what the machine itself has everybody wait for. */
async function startBareServer(): Promise<{ port: number; stop: () => void }> {
  // Runs in a process of its own, as the service does. The first thing it prints is its port, and
  // Number ignores the line break after it.
  const child = spawn(process.execPath, ["-e", BARE_SERVER], { stdio: ["ignore", "pipe", "inherit"] });
  const [port] = await once(child.stdout, "data");
  return { port: Number(port), stop: () => child.kill() };
}

/** The longest time without an answer while files change and the code index follows them. */
async function measureHealth(root: string, data: string): Promise<void> {
  // Answers GET with an empty list and other methods with an empty object, and keeps the requests,
  // whose number tells how far the index is.
  const cloud = await startTestServer(({ method }) => (method === "GET" ? [] : {}));
  const { client } = await startServiceProcess(
    { base: data, root, data, remove: () => {} },
    { TARNWICK_CLOUD_URL: cloud.url, TARNWICK_CLOUD_TOKEN: "any" },
  );
  const follow = (address: string) =>
    new WebSocket(`${client.base.replace("http", "ws")}${address}?root=${encodeURIComponent(root)}&new=true`);
  const sockets = [follow("/v1/code-index/follow"), follow("/v1/workspace/watch")];
  const bare = await startBareServer();
  // Else the start of the watch and of the index would be measured.
  await new Promise((resolve) => sockets[1]?.addEventListener("message", resolve, { once: true }));
  // Two requests at the cloud are taken as the sign that indexing is under way. The answers
  // fetched meanwhile aren't counted but warm up both servers.
  while (cloud.requests.length < 2)
    await Promise.all([client.get("/health"), fetch(`http://127.0.0.1:${bare.port}`), pause(20)]);
  const waits: number[] = [];
  const bareWaits: number[] = [];
  // At least 12 seconds, given the pause of 20 ms. Files change in 12 of the 600 rounds: one file
  // in eleven of them, 2,000 in round 300.
  for (let n = 0; n < 600; n++) {
    // Somebody saves a file now and then, and once switches the branch.
    if (n % 50 === 0) change(root, n === 300 ? CHANGED : 1);
    // Asked at the same moment, so a stall of the whole machine, or of this process, lengthens
    // both times.
    const [own, other] = await Promise.all([
      timed(() => client.get("/health")),
      timed(() => fetch(`http://127.0.0.1:${bare.port}`)),
    ]);
    waits.push(own);
    bareWaits.push(other);
    await pause(20);
  }
  bare.stop();
  for (const socket of sockets) socket.close();
  await killServiceProcesses();
  await cloud.close();
  // The bare server's longest wait raises the goal where it exceeds 50 ms: with 70 ms there, 65 ms
  // for /health still passes.
  const [longest, bareLongest] = [Math.max(...waits), Math.max(...bareWaits)];
  tell(
    `/health while files change and ${cloud.requests.length} parts go into the index: median ${median(waits).toFixed(0)} ms, longest ${longest.toFixed(0)} ms (goal: at most ${HEALTH_GOAL_MS}; a server that does nothing else: ${bareLongest.toFixed(0)} ms)`,
    longest <= Math.max(HEALTH_GOAL_MS, bareLongest),
  );
}

const workspace = await startTestWorkspace();
try {
  const root = path.join(workspace.folder, "large");
  await createLargeRepository(root);
  await measureGit(root);
  await measureHealth(root, path.join(workspace.folder, "data"));
} finally {
  await workspace.close();
}
