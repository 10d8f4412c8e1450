/**
 * What the status of a repository costs, against `git status --porcelain` in the same shell of the local
 * service: the views ask for it every second or two.
 */
import path from "node:path";
import { getGitStatus } from "../src/services/git/status.ts";
import { exec } from "../src/services/orchestrator/workspace.ts";
import { createRepository, startTestWorkspace, writeFiles } from "../src/services/testing/localService.ts";

const GOAL = 2;
const ROUNDS = 30;

/**
 * The paths depend on the number alone, so a second call with a smaller count names the first
 * files of the earlier one again: number 205 is file 205.ts in folder 5 each time.
 */
const files = (count: number, text: string) =>
  Object.fromEntries(
    Array.from({ length: count }, (_, n) => [path.join(`folder ${n % 200}`, `file ${n}.ts`), text]),
  );

async function timed(action: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await action();
  return performance.now() - start;
}
const median = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1] ?? 0;

/** In turns, so that whatever else the machine does falls on both alike. */
async function compare(title: string, root: string): Promise<boolean> {
  const times = { bare: [] as number[], status: [] as number[] };
  // Rounds -2 and -1 warm up and are dropped, which leaves 30 pairs; the median then takes index
  // 15 of the sorted times.
  for (let round = -2; round < ROUNDS; round++) {
    const bare = await timed(() => exec("git status --porcelain", "", root));
    const status = await timed(() => getGitStatus(root));
    if (round < 0) continue;
    times.bare.push(bare);
    times.status.push(status);
  }
  const [bare, status] = [median(times.bare), median(times.status)];
  const ratio = status / bare;
  console.log(
    `${title}: ${status.toFixed(1)} ms, bare ${bare.toFixed(1)} ms, ratio ${ratio.toFixed(2)} (goal: at most ${GOAL})`,
  );
  return ratio <= GOAL;
}

const workspace = await startTestWorkspace();
try {
  const untracked = createRepository(workspace, "untracked", { "a.txt": "1\n" });
  writeFiles(
    untracked,
    Object.fromEntries(Array.from({ length: 300 }, (_, n) => [`new ${n}.ts`, "line\n".repeat(50)])),
  );
  const large = createRepository(workspace, "large", files(50_000, "export {};\n"));
  // Overwrites files 0 to 19 of the 50,000, so they show as changed and no new ones appear.
  writeFiles(large, files(20, "export const changed = 1;\n"));
  // The awaits run one after another, so the comparisons don't disturb each other, and the second
  // runs even when the first misses its goal.
  const results = [
    await compare("300 untracked files", untracked),
    await compare("50,000 files, 20 changed", large),
  ];
  if (results.includes(false)) process.exitCode = 1;
} finally {
  await workspace.close();
}
