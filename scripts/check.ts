/** Runs every check and ends with one line that counts the tests, also when something failed. */
import { spawnSync } from "node:child_process";
import { readFileSync, rmSync } from "node:fs";
import path from "node:path";

/** The runtime that the repository brings, whatever Node started this. */
const env: NodeJS.ProcessEnv = {
  ...(process.stdout.isTTY ? {} : { NO_COLOR: "1" }),
  ...process.env,
  PATH: `${path.resolve("node_modules/.bin")}${path.delimiter}${process.env.PATH}`,
};
const REPORT = ".cache/test-report.json";

function run(title: string, command: string, ...args: string[]): boolean {
  const started = Date.now();
  console.log(`\n— ${title}`);
  const { status } = spawnSync(command, args, { stdio: "inherit", env });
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
const checks = [
  run("Types", "node_modules/.bin/tsc"),
  run("Lint", "node_modules/.bin/biome", "ci", "--error-on-warnings", "."),
  run("Build", "scripts/build.sh"),
  run("Tests", "node_modules/.bin/vitest", "run"),
];
const report = readReport();
const ok = checks.every(Boolean) && report?.success === true;
if (!ok) console.log("\nNot everything passed; see above.");
// A file that breaks before its first test counts as one failure.
const failed = report ? Math.max(report.numFailedTests, report.success ? 0 : 1) : 1;
console.log(`${report?.numPassedTests ?? 0} passed, ${failed} failed`);
process.exitCode = ok ? 0 : 1;
