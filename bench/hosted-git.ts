/** How quickly a hosted repository of 100,000 commits and one of 1 GB are browsed, and how fast the large one travels. */
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { Readable } from "node:stream";
import { startGit } from "../tarnwick-control-plane/hosted-git/git.ts";
import { createGitClient, httpAddress } from "../tarnwick-control-plane/testing/gitClient.ts";
import { startTestControlPlane } from "../tarnwick-control-plane/testing/testControlPlane.ts";
import { measureMedian } from "./measure/median.ts";

const COMMITS = 100_000;
const FILES = 20_000;
const LARGE_FILES = 256;
const LARGE_FILE = 4 * 1024 * 1024;
const GOAL_MS = 200;

/**
 * Writes the history as a stream for git fast-import, piece by piece, so it needn't stand in
 * memory whole. Commit 20,007 rewrites src/part7/module7.ts, which commit 7 made: each of the
 * 20,000 files gets five versions.
 */
function* manyCommits() {
  for (let n = 0; n < COMMITS; n++) {
    const text = `export const value${n % FILES} = ${n};\n`.repeat(5);
    yield `commit refs/heads/main\ncommitter Ada <ada@example.com> ${1_600_000_000 + n * 60} +0000\n`;
    // fast-import reads exactly as many bytes as announced: "Change " and five digits are 12. A
    // number of six digits would break the stream, so COMMITS can't go above 100,000 without
    // changing this.
    yield `data 12\nChange ${String(n).padStart(5, "0")}\n`;
    // The length in characters serves as the length in bytes because the text is plain ASCII.
    yield `M 100644 inline src/part${n % 100}/module${n % FILES}.ts\ndata ${text.length}\n${text}\n`;
  }
}
function* largeFiles() {
  yield "commit refs/heads/main\ncommitter Ada <ada@example.com> 1600000000 +0000\ndata 5\nLarge\n";
  yield "M 100644 inline readme.md\ndata 5\nHello\n";
  for (let n = 0; n < LARGE_FILES; n++) {
    yield `M 100644 inline media/clip${n}.mp4\ndata ${LARGE_FILE}\n`;
    // Random bytes hardly compress, so 256 files of 4 MB really make 1 GB to store and send.
    yield randomBytes(LARGE_FILE);
    yield "\n";
  }
}

const folder = mkdtempSync(path.join(tmpdir(), "tarnwick-git-bench-"));
const cloud = await startTestControlPlane({}, { dataFolder: folder });
const client = createGitClient();
try {
  const ada = await cloud.signUp("Ada");
  const create = async (name: string, history: Iterable<string | Buffer>) => {
    const repository = await ada.json<{ id: string; slug: string }>("/v1/core/repos", { name });
    const place = cloud.services.git.folderOf(repository.id);
    const child = startGit(place, ["-c", "core.compression=1", "fast-import", "--quiet"]);
    // The pipe closes the input when the history ends, upon which fast-import finishes; the close
    // event then tells that the process is done.
    Readable.from(history).pipe(child.stdin);
    await once(child, "close");
    // A first request, made here so that it isn't part of what is measured.
    await ada.json(`/v1/core/repos/${repository.id}`);
    return { slug: repository.slug, path: `/v1/core/repos/${repository.id}` };
  };
  const old = await create("old", manyCommits());
  const large = await create("large", largeFiles());
  const measure = (name: string, paths: string[]) =>
    measureMedian(name, GOAL_MS, () => Promise.all(paths.map((each) => ada.json(each))));

  console.log(`${COMMITS.toLocaleString("en-US")} commits, 1 GB; goal: at most ${GOAL_MS} ms`);
  for (const [name, { path: base }] of Object.entries({ old, large })) {
    await measure(`${name}: open it`, [base, `${base}/branches`, `${base}/tree`]);
    await measure(`${name}: its history`, [`${base}/commits?limit=100`]);
  }
  await measure("old: a folder", [`${old.path}/tree?path=src/part7`]);
  await measure("old: a file", [`${old.path}/blob?path=src/part7/module7.ts`]);
  await measure("large: a folder", [`${large.path}/tree?path=media`]);
  await measure("Search in both", ["/v1/core/search?q=value777"]);

  // The work is already running when it is handed over, so the call must start it in its own
  // arguments, as those below do.
  const time = async (name: string, work: Promise<unknown>) => {
    const before = performance.now();
    await work;
    console.log(`${name}: ${((performance.now() - before) / 1000).toFixed(1)} s`);
  };
  await time("Clone 1 GB", client.git("", "clone", "-q", httpAddress(cloud, ada, large.slug), "large"));
  const copy = await ada.json<{ slug: string }>("/v1/core/repos", { name: "copy" });
  await time("Push 1 GB", client.git("large", "push", "-q", httpAddress(cloud, ada, copy.slug), "main"));
  // The control plane runs in this process; the git processes it starts aren't in the figure.
  console.log(`Memory of the control plane: ${(process.memoryUsage.rss() / 1024 ** 2).toFixed(0)} MB`);
} finally {
  client.remove();
  await cloud.close();
  rmSync(folder, { recursive: true, force: true });
}
