import { existsSync } from "node:fs";
import { QUICK_FORK } from "../../scripts/quickFork.ts";
import type { Settings } from "../settings.ts";

/** For every control plane of a test. */
export const QUICK: Pick<Settings, "passwordCost" | "sandboxes"> = {
  // The passwords are no secrets, and there are hundreds.
  passwordCost: 2,
  // Nobody sits at this computer, and the test waits for what its sandboxes do.
  sandboxes: { cpuShare: 100, ...(existsSync(QUICK_FORK) && { library: QUICK_FORK }) },
};
