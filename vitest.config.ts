import { chmodSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { defineConfig } from "vitest/config";
import { quickFork } from "./scripts/quickFork.ts";
import { TestOrder } from "./scripts/testOrder.ts";

/** Only tests that fail wait so long. A machine that has other work needs it, for real processes and large views. */
const PATIENCE = {
  testTimeout: 300_000,
  hookTimeout: 300_000,
  expect: { poll: { timeout: 60_000 } },
};

/** Whose modules keep nothing between two tests. Loading them anew for each file would take longer than many tests. */
const SERVICES = "{desktop,system,src/lib,tarnwick-orchestrator,tarnwick-control-plane}/**/*.test.ts";

/** The application's tests keep many programs at work beside their worker, and those get in each other's way. */
const WITH_APPLICATION = { maxWorkers: "75%", sequence: { groupOrder: 1 } };

const ENVIRONMENT = { GIT_CONFIG_SYSTEM: path.resolve("scripts/tests.gitconfig") };

const UNIT = {
  setupFiles: "scripts/testSetup.ts",
  // As the application does for its services: compiling is half of each start.
  env: { ...ENVIRONMENT, NODE_COMPILE_CACHE: path.resolve(".cache/compiled") },
  ...PATIENCE,
};

// Inherited by the processes that the tests run in, and by nothing that these start.
Object.assign(process.env, quickFork());

// Browsers and killed programs leave files behind; these go with the folder. Its name is short, as sockets lie in it.
const temporary = mkdtempSync(path.join(tmpdir(), "tw-"));
// Some servers run as users of their own.
chmodSync(temporary, 0o1777);
process.env.TMPDIR = temporary;
process.once("exit", () => rmSync(temporary, { recursive: true, force: true, maxRetries: 3 }));

export default defineConfig({
  test: {
    // Most of a file's time goes into loading the modules that it needs.
    experimental: { fsModuleCache: true },
    sequence: { sequencer: TestOrder },
    reporters: ["default", ["json", { outputFile: ".cache/test-report.json" }]],
    projects: [
      {
        test: {
          name: "unit",
          include: ["{src,scripts}/**/*.test.{ts,tsx}"],
          exclude: [SERVICES],
          // Stored values are there without a document, whose loading takes longer than most tests.
          execArgv: [
            "--experimental-webstorage",
            "--localstorage-file=:memory:",
            "--disable-warning=ExperimentalWarning",
          ],
          ...WITH_APPLICATION,
          ...UNIT,
        },
      },
      {
        // These mostly wait.
        test: { name: "services", include: [SERVICES], isolate: false, maxWorkers: "150%", ...UNIT },
      },
      {
        // The real application with real services; each file starts its own.
        test: {
          name: "e2e",
          include: ["e2e/**/*.e2e.ts"],
          setupFiles: "scripts/testSetup.ts",
          env: ENVIRONMENT,
          ...WITH_APPLICATION,
          ...PATIENCE,
        },
      },
    ],
  },
});
