/** A control plane with one job of two steps, which stops where the test wants to kill it. */
import { writeSync } from "node:fs";
import { createAccount, hasAccounts } from "../accounts/accounts.ts";
import { startControlPlane } from "../server.ts";
import { readSettings } from "../settings.ts";

/**
 * Without STOP_AT no point matches, and the job runs through.
 */
const stopAt = process.env.STOP_AT;
const reach = (point: string) => {
  if (point !== stopAt) return;
  // Written synchronously because the thread blocks right afterwards and could not flush anything
  // later.
  writeSync(1, `at ${point}\n`);
  // The thread itself waits: inside of a transaction nothing can be awaited.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 60_000);
};

const { services } = await startControlPlane(readSettings(process.env));
const { db, jobs } = services;
db.run("CREATE TABLE IF NOT EXISTS steps (step INTEGER)");

jobs.define<number, number, number>("count", async ({ input: steps, state, save }) => {
  // The state is the last step saved: with 1 the loop goes on at step 2, with none it begins at
  // step 1.
  for (let step = (state ?? 0) + 1; step <= steps; step++) {
    reach(`${step} begun`);
    await new Promise(setImmediate);
    // The row and the saved state belong to one transaction. A kill at "not yet stored" must leave
    // neither, or a step would be repeated or skipped.
    db.transaction(() => {
      db.run("INSERT INTO steps VALUES (?)", step);
      save(step);
      reach(`${step} not yet stored`);
    });
    reach(`${step} stored`);
  }
  return steps;
});

// Another start on the same data finds the account and so adds no second job.
if (!hasAccounts(db)) {
  const account = await createAccount(services, {
    email: "ada@example.com",
    name: "Ada",
    password: "correct horse",
  });
  jobs.start("count", { accountId: account.id, tenantId: account.tenantId, input: 2 });
}

setInterval(() => {
  const job = db.get<{ status: string }>("SELECT status FROM jobs");
  const steps = db.all<{ step: number }>("SELECT step FROM steps").map(({ step }) => step);
  if (job?.status !== "queued" && job?.status !== "running") writeSync(1, `${job?.status} ${steps}\n`);
}, 50);
