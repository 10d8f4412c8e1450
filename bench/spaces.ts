/** How long a channel of 100,000 messages takes to open and to be searched, beside as many in other channels. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { createChannel, join } from "../tarnwick-control-plane/spaces/channels.ts";
import { addMessage } from "../tarnwick-control-plane/spaces/writing.ts";
import { startTestControlPlane } from "../tarnwick-control-plane/testing/testControlPlane.ts";
import { measureMedian } from "./measure/median.ts";

/**
 * Fills a test control plane with 200,000 messages, half of them in one channel, and then times
 * typical requests of a second user who has joined that channel. The messages are written directly
 * to the database, while the measured reads go through the API. `measureMedian` gets each request
 * together with the common goal. The data must be complete before the first measurement, since all
 * of them share it.
 */
const MESSAGES = 100_000;
const GOAL_MS = 200;
const WORDS =
  "the build of release fails again please look at invoice server door coffee monday thanks".split(" ");

const folder = mkdtempSync(path.join(tmpdir(), "tarnwick-spaces-bench-"));
const cloud = await startTestControlPlane({}, { dataFolder: folder });
try {
  const ada = await cloud.signUp("Ada");
  const bob = await cloud.signUp("Bob", ada);
  const { db } = cloud.services;
  const newChannel = (name: string) =>
    createChannel(db, ada.account, { name, private: false, topic: "", member_ids: [] });
  const { id } = newChannel("busy");
  const others = Array.from({ length: 50 }, (_, n) => newChannel(`other ${n}`).id);
  join(db, bob.account.id, id);
  // An id is a time in microseconds. Starting 200,000 back makes the last id fall just before now,
  // and dividing an id by 1000 gives `created_at` in milliseconds.
  const start = Date.now() * 1000 - 2 * MESSAGES;
  // Picks words by arithmetic, so that each run gets the same text. 7919 has no factor in common
  // with the 15 words, so seeds in a row reach every one of them: 0 gives "the", 1 gives index 14,
  // "thanks".
  const word = (seed: number) => WORDS[(seed * 7919) % WORDS.length];
  // One transaction for all messages, instead of a commit for each.
  db.transaction(() => {
    for (let n = 0; n < 2 * MESSAGES; n++) {
      // Odd numbers go to the busy channel, even ones to the others. Replies have odd numbers too,
      // so the message before them in their channel is two back: 11 answers 9. Number 1 is left
      // out, as its root would lie before the first message.
      addMessage(db, {
        id: start + n,
        tenant_id: ada.account.tenantId,
        channel_id: n % 2 ? id : (others[n % others.length] ?? id),
        // Every fifth is a reply to the one before it.
        thread_root_id: n % 10 === 1 && n > 2 ? start + n - 2 : null,
        author_id: ada.account.id,
        author_name: "Ada",
        author_kind: "user",
        body: `${Array.from({ length: 12 }, (_, place) => word(n + place * place)).join(" ")} ticket${n}`,
        created_at: new Date((start + n) / 1000).toISOString(),
      });
    }
  });

  // Several paths are fetched one after the other and count as one time, their sum.
  const measure = (name: string, paths: string[]) =>
    measureMedian(name, GOAL_MS, async () => {
      for (const each of paths) await bob.json(`/v1/spaces/${each}`);
    });
  console.log(`${MESSAGES.toLocaleString("en-US")} messages in the channel; goal: at most ${GOAL_MS} ms`);
  await measure("Open it, with the list of channels", ["channels", `channels/${id}/messages`]);
  await measure("Search for a word in nearly every message", ["search?q=invoice"]);
  // Message 12345 has an odd number, so it is in the busy channel that the reader has joined.
  await measure("Search for a rare one", ["search?q=ticket12345"]);
  await measure("Search for two common ones", ["search?q=coffee%20mon"]);
  await measure("Search for one letter", ["search?q=t"]);
  // This id is one past the newest message, so no message comes after it.
  await measure("Ask for what is new", [`updates?poll=1&after_id=${start + 2 * MESSAGES}&changes_after=0`]);
} finally {
  await cloud.close();
  rmSync(folder, { recursive: true, force: true });
}
