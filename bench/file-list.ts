/** What "@" and prompts with rules wait for in a large repository: the list of its files, and its rules. */
import { buildRulesContext } from "../src/agents/rules/index.ts";
import { exec } from "../src/services/orchestrator/index.ts";
import { createRepository, startTestWorkspace } from "../src/services/testing/localService.ts";
import { listAllFiles } from "../src/services/workspace/files.ts";

const FILES = 50_000;
const GOAL_MS = 1000;
/** Times what the bare listing takes on the same way. */
const GOAL_RATIO = 2;

/**
 * Nine rounds sorted, of which index 4 is the middle, so a single slow round hardly counts.
 */
async function median(action: () => Promise<unknown>): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < 9; round++) {
    const start = performance.now();
    await action();
    times.push(performance.now() - start);
  }
  return times.sort((a, b) => a - b)[4] ?? 0;
}

/**
 * The worst of five rounds, the first one included, so what a cold start costs is held against the
 * goal in milliseconds.
 */
async function slowest(action: () => Promise<unknown>): Promise<number> {
  let worst = 0;
  for (let round = 0; round < 5; round++) {
    const start = performance.now();
    await action();
    worst = Math.max(worst, performance.now() - start);
  }
  return worst;
}

const workspace = await startTestWorkspace();
try {
  // Spreads the files over 300 packages; the running number keeps the paths apart. Number 1000
  // becomes packages/p100/src/part6/file1000.ts.
  const files = Object.fromEntries(
    Array.from({ length: FILES }, (_, n) => [`packages/p${n % 300}/src/part${n % 7}/file${n}.ts`, ""]),
  );
  const root = createRepository(workspace, "large", { ...files, ".tarnwick/rules/a.mdc": "Rule." });
  const listing = await slowest(() => listAllFiles(undefined, root));
  const rules = await slowest(() => buildRulesContext("Do it", ["a.ts"], root));
  console.log(
    `${FILES.toLocaleString("en")} files: listed in ${listing.toFixed(0)} ms, rules in ${rules.toFixed(0)} ms (goal: at most ${GOAL_MS})`,
  );
  // Both medians are taken in the same repository and the same run, so the ratio depends less on
  // the machine than the milliseconds do.
  const bare = await median(() => exec("rg --files", "", root));
  const ratio = (await median(() => listAllFiles(undefined, root))) / bare;
  console.log(`${ratio.toFixed(1)} × "rg --files" of ${bare.toFixed(0)} ms (goal: at most ${GOAL_RATIO})`);
  // Either goal missed fails the run: 400 ms against a bare 150 ms is within the first but gives a
  // ratio of 2.7.
  if (Math.max(listing, rules) > GOAL_MS || ratio > GOAL_RATIO) process.exitCode = 1;
} finally {
  await workspace.close();
}
