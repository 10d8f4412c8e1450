/** Runs every check and ends with one line that counts the tests, also when something failed. */
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { globSync, readFileSync, rmSync } from "node:fs";
import path from "node:path";
import { text } from "node:stream/consumers";

/** The runtime that the repository brings, whatever Node started this. */
const env: NodeJS.ProcessEnv = {
  ...(process.stdout.isTTY ? {} : { NO_COLOR: "1" }),
  ...process.env,
  PATH: `${path.resolve("node_modules/.bin")}${path.delimiter}${process.env.PATH}`,
};
const SCRIPTS = [
  "-S",
  "warning",
  "check",
  "tarnwick",
  ".ci/run",
  ...globSync("{scripts,tarnwick-orchestrator}/*.sh"),
];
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

interface FileReport {
  name: string;
  status: "passed" | "failed";
  assertionResults: { status: string; fullName: string }[];
}

/** What the tests of each file came to; none where they ended too early to say so. */
function readReport(): FileReport[] {
  try {
    return (JSON.parse(readFileSync(REPORT, "utf8")) as { testResults: FileReport[] }).testResults;
  } catch {
    return [];
  } finally {
    rmSync(REPORT, { force: true });
  }
}

const hasFailed = ({ status }: FileReport) => status === "failed";
const count = ({ assertionResults }: FileReport, status: string) =>
  assertionResults.filter((test) => test.status === status).length;
const sum = (numbers: number[]) => numbers.reduce((total, one) => total + one, 0);

/** More than these don't fail by chance. */
const MOST_AGAIN = 10;

/**
 * Real processes on a busy machine miss their moment now and then. So the files that failed run once more, anew and
 * with the machine to themselves: what is broken fails twice.
 */
async function runTests(): Promise<{ ok: boolean; files: FileReport[]; repeated: FileReport[] }> {
  const vitest = "node_modules/.bin/vitest";
  const ok = await run("inherit", "Tests", vitest, "run");
  const files = readReport();
  const failed = files.filter(hasFailed);
  if (ok || failed.length === 0 || failed.length > MOST_AGAIN) return { ok, files, repeated: [] };
  const names = failed.map(({ name }) => name);
  const okAgain = await run("inherit", "Tests that failed, once more", vitest, "run", ...names);
  return {
    ok: okAgain,
    files: [...files.filter((file) => !hasFailed(file)), ...readReport()],
    repeated: failed,
  };
}

/** One line each; a file that broke before its first test stands for itself. */
const failuresOf = ({ name, assertionResults }: FileReport): string[] => {
  const failed = assertionResults.filter(({ status }) => status === "failed");
  const file = path.relative(".", name);
  return failed.length > 0 ? failed.map(({ fullName }) => `${file}: ${fullName}`) : [file];
};

/** Where shellcheck isn't installed, its check is left out. */
const hasNoShellcheck = spawnSync("shellcheck", ["--version"]).error !== undefined;

/** The name in which git would commit here. */
const identity = () =>
  spawnSync("git", ["var", "GIT_COMMITTER_IDENT"], { encoding: "utf8" }).stdout.split(">")[0];

rmSync(REPORT, { force: true });
const building = run("pipe", "Build", "scripts/build.sh");
// Each test process would otherwise begin with compiling its modules.
const compiled = `NODE_COMPILE_CACHE=${path.resolve(".cache/compiled")}`;
const packing = run("pipe", "Pack", "env", compiled, "node", "scripts/packPrograms.ts", ".cache/programs");
const checks = [
  await run("inherit", "Types", "node_modules/.bin/tsc"),
  await run("inherit", "Lint", "node_modules/.bin/biome", "ci", "--error-on-warnings", "."),
  hasNoShellcheck || (await run("inherit", "Shell scripts", "shellcheck", ...SCRIPTS)),
  await building,
  await packing,
];
const committer = identity();
const tests = await runTests();
const isCommitterKept = identity() === committer;
if (!isCommitterKept) {
  console.log(
    "\nA test has changed the name in which you commit here: look at `git config --show-origin user.name`.",
  );
}
const ok = checks.every(Boolean) && tests.ok && tests.files.length > 0 && isCommitterKept;
if (!ok) console.log("\nNot everything passed; see above.");
if (tests.repeated.length > 0) {
  console.log(`\nFailed in the first run:\n${tests.repeated.flatMap(failuresOf).join("\n")}\n`);
}
const passed = sum(tests.files.map((file) => count(file, "passed")));
// A file that breaks before its first test counts as one failure.
const failed = sum(tests.files.filter(hasFailed).map((file) => Math.max(1, count(file, "failed"))));
console.log(`${passed} passed, ${ok ? 0 : Math.max(1, failed)} failed`);
process.exitCode = ok ? 0 : 1;
