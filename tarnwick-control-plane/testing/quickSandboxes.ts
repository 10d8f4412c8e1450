/** Loaded by every control plane of a test, which waits for what its sandboxes do. */
import { existsSync } from "node:fs";
import { QUICK_FORK } from "../../scripts/quickFork.ts";
import { cpuShare } from "../sandbox/machine.ts";
import { startLibrary } from "../sandbox/walls.ts";

// Nobody sits at this computer.
cpuShare.percent = 100;
if (existsSync(QUICK_FORK)) startLibrary.file = QUICK_FORK;
