/** Runs every check and ends with one line that counts the tests, also when something failed. */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFileSync, rmSync } from "node:fs";
import path from "node:path";
import { text } from "node:stream/consumers";

/** The runtime that the repository brings, whatever Node started this. */
const env: NodeJS.ProcessEnv = {
  ...(process.stdout.isTTY ? {} : { NO_COLOR: "1" }),
  ...process.env,
  PATH: `${path.resolve("node_modules/.bin")}${path.delimiter}${process.env.PATH}`,
};
const REPORT = ".cache/test-report.json";

type Output = "inherit" | "pipe";

/** With "pipe" its words come at the end, all together. */
async function run(output: Output, title: string, command: string, ...args: string[]): Promise<boolean> {
  const started = Date.now();
  if (output === "inherit") console.log(`\n— ${title}`);
  const child = spawn(command, args, { stdio: ["ignore", output, output], env });
  const ended = once(child, "close");
  const [words, complaints] = await Promise.all([child.stdout, child.stderr].map((one) => one && text(one)));
  const [status] = await ended;
  if (output === "pipe") console.log(`\n— ${title}\n${words}${complaints}`.trimEnd());
  console.log(
    `${title}: ${status === 0 ? "ok" : "FAILED"} (${((Date.now() - started) / 1000).toFixed(1)} s)`,
  );
  return status === 0;
}

interface TestReport {
  numPassedTests: number;
  numFailedTests: number;
  numFailedTestSuites: number;
  success: boolean;
}

function readReport(): TestReport | null {
  try {
    return JSON.parse(readFileSync(REPORT, "utf8")) as TestReport;
  } catch {
    return null;
  }
}

rmSync(REPORT, { force: true });
const building = run("pipe", "Build", "scripts/build.sh");
// The agents of cloud runs can't keep what they compile, and start from what is there.
const compiled = `NODE_COMPILE_CACHE=${path.resolve(".cache/compiled")}`;
const agent = "tarnwick-orchestrator/unattended/main.ts";
const compiling = run("pipe", "Compile", "env", compiled, "node", agent);
const checks = [
  await run("inherit", "Types", "node_modules/.bin/tsc"),
  await run("inherit", "Lint", "node_modules/.bin/biome", "ci", "--error-on-warnings", "."),
  await building,
  await compiling,
  await run("inherit", "Tests", "node_modules/.bin/vitest", "run"),
];
const report = readReport();
const ok = checks.every(Boolean) && report?.success === true;
if (!ok) console.log("\nNot everything passed; see above.");
// A file that breaks before its first test counts as one failure.
const failed = report ? Math.max(report.numFailedTests, report.success ? 0 : 1) : 1;
console.log(`${report?.numPassedTests ?? 0} passed, ${failed} failed`);
process.exitCode = ok ? 0 : 1;
