/** A program of its own for each order, which it reads from its input: it goes on when the service dies. */
import { readFileSync } from "node:fs";
import type { GitOrder, GitProcedures } from "../../src/lib/gitOrders.ts";
import { messageOf } from "../../src/lib/messageOf.ts";
import { beside } from "./beside.ts";

const PROCEDURES: GitProcedures = { beside };

// Whoever stops it stops what git does now; what has to be put right afterwards still is.
for (const signal of ["SIGTERM", "SIGINT", "SIGHUP"] as const) process.on(signal, () => {});

try {
  const { name, order } = JSON.parse(readFileSync(0, "utf8")) as GitOrder;
  process.exitCode = PROCEDURES[name](order);
} catch (error) {
  console.log(messageOf(error));
  process.exitCode = 1;
}
