/** Rows for strangers.test.ts. */
import { randomUUID } from "node:crypto";
import { commitFiles } from "../testing/commitFiles.ts";
import { type Ids, type Subject, secretOf } from "../testing/strangers.ts";
import type { TestAccount, TestControlPlane } from "../testing/testControlPlane.ts";
import { makeKeyPair } from "./transfer/sshDoor.ts";

/**
 * Describes things that belong to one account: for each kind, a `make` that creates one as a given
 * account, and the routes that lead to it. The fields that `make` returns bear the names of the
 * path parameters, such as `id`, `tenant` and `number`. `cloud` is a function and called only
 * inside `make`, so the table can be built before the control plane runs.
 */
export function hostedGitSubjects(cloud: () => TestControlPlane): Record<string, Subject> {
  const make = async (who: TestAccount): Promise<Ids> => {
    // The account's secret is in the name, so it shows in any answer that gives the repository
    // away. The random part keeps repeated names apart.
    const name = `${secretOf(who)} ${randomUUID()}`;
    const { id, slug } = await who.json<{ id: string; slug: string }>("/v1/core/repos", { name });
    const folder = cloud().services.git.folderOf(id);
    await commitFiles(folder, "main", { "a.txt": secretOf(who) });
    // Starts from `main`, so it must come second. The one file more gives a pull request from
    // `other` to `main` something to compare.
    await commitFiles(folder, "other", { "b.txt": secretOf(who) }, "main");
    // The commits went straight into the folder, past the routes. Opening the repository once runs
    // `noteChanges`, which lets the database catch up with them.
    await who.json(`/v1/core/repos/${id}`);
    return { id, tenant: who.account.tenantId, repository: `${slug}.git` };
  };
  return {
    "private repositories": {
      make,
      routes: {
        "GET /v1/core/repos": {},
        "GET /v1/core/search": { query: "q=secret" },
        "GET /v1/core/repos/:id": {},
        "PATCH /v1/core/repos/:id": { body: { description: "changed" } },
        "DELETE /v1/core/repos/:id": {},
        "GET /v1/core/repos/:id/branches": {},
        "GET /v1/core/repos/:id/commits": {},
        "GET /v1/core/repos/:id/tree": {},
        "GET /v1/core/repos/:id/blob": { query: "path=a.txt" },
        "GET /v1/core/repos/:id/pulls": {},
        "POST /v1/core/repos/:id/pulls": {
          body: { title: "a", source_branch: "other", target_branch: "main" },
        },
        "GET /v1/core/git/:tenant/:repository/info/refs": { query: "service=git-upload-pack" },
        "POST /v1/core/git/:tenant/:repository/git-upload-pack": { body: {} },
        "POST /v1/core/git/:tenant/:repository/git-receive-pack": { body: {} },
      },
    },
    "pull requests of private repositories": {
      async make(who) {
        const ids = await make(who);
        // The title carries the secret here, as the repository's name does above.
        const pull = { title: secretOf(who), source_branch: "other", target_branch: "main" };
        const { number } = await who.json(`/v1/core/repos/${ids.id}/pulls`, pull);
        // Numbers become text because they end up in a path.
        return { ...ids, number: String(number) };
      },
      routes: {
        "GET /core/:id/pulls/:number": {},
        "GET /v1/core/repos/:id/pulls/:number": {},
        "GET /v1/core/repos/:id/pulls/:number/diff": {},
        "POST /v1/core/repos/:id/pulls/:number/merge": { body: {} },
        "POST /v1/core/repos/:id/pulls/:number/close": {},
        "POST /v1/core/repos/:id/pulls/:number/reopen": {},
        "GET /v1/core/repos/:id/pulls/:number/agent": {},
        "POST /v1/core/repos/:id/pulls/:number/agent": { body: { instruction: "Look" } },
        "DELETE /v1/core/repos/:id/pulls/:number/agent": {},
        "GET /v1/core/repos/:id/pulls/:number/comments": {},
        "POST /v1/core/repos/:id/pulls/:number/comments": { body: { body: "Hello" } },
      },
    },
    "SSH keys": {
      async make(who) {
        // A fresh pair for each call, so two accounts never register the same key. Only the public
        // half is used.
        const public_key = makeKeyPair().public;
        return {
          id: (await who.json<{ id: string }>("/v1/core/ssh-keys", { name: secretOf(who), public_key })).id,
        };
      },
      routes: { "GET /v1/core/ssh-keys": {}, "DELETE /v1/core/ssh-keys/:id": {} },
    },
  };
}
