/*
 * Checks which addresses `openSource` accepts and how failures of a repository's host reach the
 * caller. Two control planes are shared by the tests: `own` takes its owner's folders and local
 * network, `team` has a public address and doesn't. Hosts that hang or are busy are played by
 * small local servers.
 */
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { afterAll, beforeAll, expect, test } from "vitest";
import { listen } from "../../system/testing/listen.ts";
import { commitFiles } from "../testing/commitFiles.ts";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../testing/testControlPlane.ts";
import { newestCommit, openSource, transfer } from "./source.ts";

let own: TestControlPlane;
let team: TestControlPlane;
let ada: TestAccount;
beforeAll(async () => {
  own = await startTestControlPlane();
  team = await startTestControlPlane({}, { publicUrl: "https://tarnwick.example.com" });
  ada = await own.signUp("Ada");
});
afterAll(() => Promise.all([own.close(), team.close()]));

test("a repository may lie on the computer or in the network only of whoever owns the control plane", async () => {
  const open = (cloud: TestControlPlane, address: string) => openSource(cloud.services, ada.account, address);
  // Opening contacts none of them, so nothing has to listen on port 1. `team` turns down the first
  // two for not being http, the third for its loopback address.
  for (const address of ["/srv/git/totals.git", "git@10.0.0.5:ada/totals", "http://127.0.0.1:1/a/b"]) {
    expect((await open(own, address)).url).toBe(address);
    await expect(open(team, address)).rejects.toThrow();
  }
  for (const cloud of [own, team])
    for (const address of ["--upload-pack=id", "my totals", "totals"])
      await expect(open(cloud, address)).rejects.toThrow("is no address of a repository");
});

test("a server reaches its own repositories without its public name", async () => {
  const eva = await team.signUp("Eva");
  const { id, slug } = await eva.json<{ id: string; slug: string }>("/v1/core/repos", { name: "Totals" });
  await commitFiles(team.services.git.folderOf(id), "main", { "a.txt": "one" });
  const address = `https://tarnwick.example.com/v1/core/git/${eva.account.tenantId}/${slug}`;
  const source = await openSource(team.services, eva.account, address);
  // Read straight from the hosted folder, so the public name is never looked up.
  expect(await newestCommit(source, "main", AbortSignal.timeout(10_000))).toMatch(/^[0-9a-f]{40}$/);
});

test("a host that never answers isn't taken for one with nothing to give", async () => {
  const { url, close } = await listen(createServer(() => {}));
  await expect(transfer(tmpdir(), ["ls-remote", `${url}/a.git`], { timeoutMs: 500 })).rejects.toThrow(
    "took too long",
  );
  await close();
});

test("only long work waits until a busy host has time", async () => {
  let isBusy = true;
  const { url, close } = await listen(
    createServer((_request, response) => {
      // Busy once, then 404: only a caller that asks again gets to see the second answer.
      response.writeHead(isBusy ? 503 : 404).end();
      isBusy = false;
    }),
  );
  const { signal } = new AbortController();
  const look = async (opening: { signal?: AbortSignal }) => {
    isBusy = true;
    // `newestCommit` gets a signal either way; it is the one in `opening` that gives the source
    // its pauses.
    return newestCommit(await openSource(own.services, ada.account, `${url}/a.git`, opening), "main", signal);
  };
  await expect(look({})).rejects.toThrow("is busy");
  await expect(look({ signal })).rejects.toThrow("There is no such repository");
  await close();
});
