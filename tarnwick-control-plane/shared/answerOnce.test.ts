/*
 * Checks that requests repeated under one idempotency key take effect exactly once, although the
 * server is killed again and again. Eight senders repeat each request until its answer has
 * arrived, while a loop kills the process and starts the next on the same data folder. Afterwards
 * the names in the database must equal those sent.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as pause } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { dice, RUN_SEED, SEEDED } from "../../system/testing/dice.ts";
import { spawnControlPlane } from "../testing/controlPlaneProcess.ts";
import { connectComputer, cookieOf, submit } from "../testing/visitor.ts";

const KILLS = 6;
/** A busy computer starts fewer processes in that time. */
const LONGEST_MS = 40_000;
const SENDERS = 8;

test(`whenever the process is killed, what is sent until it is answered is done once ${SEEDED}`, async () => {
  const random = dice(RUN_SEED).next;
  const data = mkdtempSync(path.join(tmpdir(), "answers-"));
  onTestFinished(() => rmSync(data, { recursive: true, force: true }));

  let running = spawnControlPlane(data);
  const { url } = await running;
  const ada = { name: "Ada", email: "ada@example.com", password: "correct horse" };
  const { api_token } = await connectComputer(url, cookieOf(await submit(url, "/auth/sign-up", ada)));
  // Another program may get the port of one that was killed.
  const send = async (address: string, body: object, id = "") =>
    fetch((await running).url + address, {
      method: "POST",
      headers: {
        authorization: `Bearer ${api_token}`,
        "content-type": "application/json",
        "idempotency-key": id,
      },
      body: JSON.stringify(body),
    });
  const project = await (await send("/v1/manage/it/projects", { key: "WEB", name: "Web" })).json();

  const ways: { path: string; bodyFor(name: string): object }[] = [
    { path: "/v1/manage/it/issues", bodyFor: (title) => ({ project_id: project.id, title }) },
    { path: "/v1/memory", bodyFor: (content) => ({ content }) },
    { path: "/v1/core/repos", bodyFor: (name) => ({ name }) },
  ];
  const sent: string[] = [];
  const refused: string[] = [];
  let isOver = false;
  const sendUntilOver = async (sender: number) => {
    for (let count = 0; !isOver; count++) {
      const name = `s${sender}-${count}`;
      // Spreads senders over the routes: sender 2 at count 2 takes (2 + 2) % 3 = 1, the memories.
      const way = ways[(sender + count) % ways.length];
      if (!way) return;
      for (let isAnswered = false; !isAnswered; ) {
        const reply = await send(way.path, way.bodyFor(name), name).catch(() => null);
        // Only a body read to its end counts as an answer; a reply broken off by a kill is asked
        // for again under the same name.
        isAnswered = (await reply?.text().catch(() => null)) != null;
        if (!isAnswered) await pause(20);
        else if (!reply?.ok) refused.push(`${way.path} ${name}: ${reply?.status}`);
      }
      sent.push(name);
    }
  };
  const senders = Array.from({ length: SENDERS }, (_, sender) => sendUntilOver(sender));
  const begun = Date.now();
  for (let kill = 0; kill < KILLS && Date.now() - begun < LONGEST_MS; kill++) {
    await pause(random() * 500);
    const { child } = await running;
    child.kill("SIGKILL");
    // Replaced without a wait after the kill, so that senders asking for the address from here on
    // wait for the new process.
    running = spawnControlPlane(data);
    await running;
  }
  await pause(100);
  // Senders look at this only between requests, so each still gets its last answer, and `sent`
  // holds whatever was begun.
  isOver = true;
  await Promise.all(senders);

  const db = new DatabaseSync(path.join(data, "control-plane.sqlite"), { readOnly: true });
  const found = db
    .prepare(
      `SELECT title AS name FROM it_issues UNION ALL SELECT content FROM memories
       UNION ALL SELECT name FROM git_repositories`,
    )
    .all()
    .map(({ name }) => String(name));
  db.close();
  expect(refused).toEqual([]);
  // Sorted lists keep duplicates, so a change made twice fails here just as a lost one does.
  expect(found.sort()).toEqual(sent.sort());
  // Two empty lists would be equal as well; each sender must have finished at least one request on
  // average.
  expect(sent.length).toBeGreaterThanOrEqual(SENDERS);
});
