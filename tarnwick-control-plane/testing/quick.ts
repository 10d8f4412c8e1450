import { existsSync } from "node:fs";
import { QUICK_FORK } from "../../scripts/quickFork.ts";
import type { Settings } from "../settings.ts";

/** For every control plane of a test. */
export const QUICK: Pick<Settings, "passwordCost" | "pauses" | "sandboxes"> = {
  // The passwords are no secrets, and there are hundreds.
  passwordCost: 2,
  // The longest ones stay: a service may ask for them.
  pauses: { moment: [50, 100, 200], outage: [50, 100, 200, 1000, 10_000, 120_000, 300_000] },
  // Nobody sits at this computer, and the test waits for what its sandboxes do.
  sandboxes: { cpuShare: 100, ...(existsSync(QUICK_FORK) && { library: QUICK_FORK }) },
};
