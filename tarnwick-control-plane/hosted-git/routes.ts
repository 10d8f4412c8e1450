/*
 * Registers the HTTP routes for hosted repositories, their contents, pull requests, pull agents
 * and SSH keys, and offers them with their migrations as one group. Where a route takes a body or
 * typed query, a schema checks it first, fills in defaults and trims some texts. The handler then
 * resolves the repository or pull request that the path names, for the signed-in account, and
 * leaves the work to the imported functions. Repository data lives in two places, database rows
 * and a git folder for each repository, so the order in which a handler touches them matters.
 */
import { z } from "zod";
import { PULL_STATES } from "../../src/lib/hostedGit/records.ts";
import type { Account } from "../accounts/accounts.ts";
import type { App, Group, Services } from "../group.ts";
import { changeWhole, keepAnswer, requireSender } from "../shared/answerOnce.ts";
import { audit, nameInLog } from "../shared/audit.ts";
import { failure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";
import { applyChange, withRead } from "../shared/joinChanges.ts";
import { valid } from "../shared/validation.ts";
import { searchCode } from "./codeSearch.ts";
import { listChangedFiles, readPatch } from "./comparison.ts";
import {
  findBranch,
  listBranches,
  listCommits,
  listTree,
  noteChanges,
  readFile,
  requireBranch,
  requireBranchName,
  setDefaultBranch,
} from "./contents.ts";
import {
  assignPullAgent,
  definePullAgent,
  pullAgentMigrations,
  pullAgentStatus,
  stopPullAgent,
} from "./pullAgent.ts";
import { tellInvolved } from "./pullNotices.ts";
import { mountPullPage } from "./pullPage.ts";
import { addPullComment, listPullComments, type Pull, pullMigrations, requirePull } from "./pulls.ts";
import {
  addRepository,
  changeRepository,
  listRepositories,
  removeRepository,
  repositoryMigrations,
  requireKeeper,
  requireRepository,
} from "./repositories.ts";
import {
  bringUpToDate,
  listCurrentPulls,
  mergePull,
  type OpenRepository,
  openPull,
  setPullState,
} from "./review.ts";
import { addSshKey, listSshKeys, removeSshKey, sshKeyMigrations } from "./transfer/sshKeys.ts";

/**
 * Trimming comes before the length checks, so a name of spaces alone is refused as empty.
 */
const name = z.string().trim().min(1, "Give the repository a name.").max(100, "The name is too long.");
const description = z.string().trim().max(1000, "The description is too long.");
/**
 * Checks the length only. Whether git accepts the name, or the branch exists, is settled later by
 * `requireBranchName` and `requireBranch`.
 */
const branch = z.string().min(1).max(250);
const visibility = z.enum(["private", "internal"]);
/**
 * A body of just `{"name": "x"}` becomes a private repository with an empty description and the
 * default branch `main`.
 */
const newRepository = z.object({
  name,
  description: description.default(""),
  default_branch: branch.default("main"),
  visibility: visibility.default("private"),
});
/**
 * Has no defaults on purpose of meaning: a missing field stays undefined and is left alone, while
 * an empty description is a value and clears the old one.
 */
const repositoryChanges = z.object({
  name: name.optional(),
  description: description.optional(),
  default_branch: branch.optional(),
  visibility: visibility.optional(),
  archived: z.boolean().optional(),
});
const place = z.object({ ref: branch.optional(), path: z.string().max(4000).default("") });
/**
 * Query values arrive as text, hence the coercion: `25` becomes 25, and `abc` is refused. A limit
 * of 501 is refused too, not cut down to 500.
 */
const page = z.object({
  ref: branch.optional(),
  limit: z.coerce.number().int().min(1).max(500).default(50),
  skip: z.coerce.number().int().min(0).default(0),
});
const search = z.object({
  q: z.string().trim().min(2, "Search for at least two characters.").max(200),
  repo_id: z.string().optional(),
  limit: z.coerce.number().int().min(1).max(500).default(200),
});
const newPull = z.object({
  title: z.string().trim().min(1, "Give the pull request a title.").max(300, "The title is too long."),
  body: z.string().max(60_000, "The description is too long.").default(""),
  source_branch: branch,
  target_branch: branch,
});
/**
 * An empty object is a valid body here. A message of spaces alone is refused; null or no message
 * at all is the way to give none.
 */
const merge = z.object({
  message: z.string().trim().min(1).max(60_000).nullable().default(null),
  delete_source: z.boolean().default(false),
  source_commit: z.string().nullable().default(null),
});
const newComment = z.object({
  body: z.string().trim().min(1, "Write something first.").max(60_000, "The comment is too long."),
  path: z.string().max(4000).nullable().default(null),
  line: z.int().min(1).nullable().default(null),
});
const newPullAgent = z.object({
  instruction: z.string().trim().max(20_000).nullish(),
  model_class: z.string().max(200).nullish(),
});
/**
 * A public key copied from its file usually ends in a line break, which the trimming takes off.
 */
const newKey = z.object({
  name: z.string().trim().min(1, "Give the key a name.").max(120, "The name is too long."),
  public_key: z.string().trim().max(20_000),
});

export const hostedGitGroup: Group = {
  migrations: [repositoryMigrations, pullMigrations, pullAgentMigrations, sshKeyMigrations],
  mount(app, services) {
    mountRepositories(app, services);
    mountContents(app, services);
    mountPulls(app, services);
    mountPullPage(app, services);
    mountPullAgent(app, services);
    mountSshKeys(app, services);
  },
};

/**
 * The small part of a route's context that the helpers need, so that one helper fits routes with
 * different paths. The account must have been set by the sign-in before.
 */
type Named = { var: { account: Account }; req: { param(name: "id"): string } };

/** The repository that a route names, if the account may see it. */
const repositoryOf =
  ({ db, git }: Services) =>
  (c: Named): OpenRepository => {
    // Throws before a folder is worked out, so a handler gets the folder only of a repository that
    // this account was allowed to look up.
    const repository = requireRepository(db, c.var.account, c.req.param("id"));
    return { ...repository, folder: git.folderOf(repository.id) };
  };

function mountRepositories(app: App, services: Services): void {
  const { db, git, live } = services;
  const open = repositoryOf(services);

  app.get("/v1/core/repos", (c) => {
    const archived = c.req.query("include_archived") === "true";
    return c.json(listRepositories(db, c.var.account, { archived }));
  });
  app.post("/v1/core/repos", valid("json", newRepository), async (c) => {
    const { account } = c.var;
    const fields = c.req.valid("json");
    // Checked before an id or a folder exists, so a bad branch name leaves nothing to tidy up.
    await requireBranchName(fields.default_branch);
    const id = newId("repo");
    try {
      // The folder is made before the row, so no row can name a repository whose folder is still
      // to come. A failure of either step ends in the catch below, because a database can't take
      // back what was written to disk.
      await git.createFolder(id, fields.default_branch);
      return changeWhole(db, () => c.json(addRepository(db, account, id, fields), 201));
    } catch (error) {
      await git.removeFolder(id);
      throw error;
    }
  });
  app.get("/v1/core/repos/:id", async (c) => {
    const repository = open(c);
    await noteChanges(db, repository.folder, repository);
    // Read again instead of answering with `repository`, which was loaded before `noteChanges` ran
    // and may be out of date by now.
    return c.json(requireRepository(db, c.var.account, repository.id));
  });
  app.patch("/v1/core/repos/:id", valid("json", withRead(repositoryChanges)), async (c) => {
    const { account } = c.var;
    const repository = open(c);
    requireKeeper(repository, account);
    // Takes out the two fields that need their own treatment; `sent` keeps the name, description,
    // default branch and archived mark, as far as they were sent.
    const { visibility, read, ...sent } = c.req.valid("json");
    const { name, description, default_branch: branch } = repository;
    // A missing description counts as an empty one, which is how a form would show and send it.
    const now = { name, description: description ?? "", default_branch: branch };
    const texts = read ? applyChange(now, { ...sent, read }) : sent;
    // A form that was open for long, as in earlier applications, saves its texts with the visibility that it knew: that
    // opens nothing which was closed meanwhile.
    const isOwnRequest = Object.keys(texts).length === 0;
    // Visibility alone, `internal`, is applied. With a new name beside it, `internal` is dropped
    // and only the name is saved, whereas `private` is saved along with the name. An `archived`
    // field counts as one of the texts here.
    const changes = isOwnRequest || visibility === "private" ? { ...texts, visibility } : texts;
    const { default_branch } = changes;
    // Being a keeper isn't enough for this: the account must be the owner itself. The test stands
    // before the first write, so a refusal changes neither folder nor row.
    if (visibility === "private" && repository.owner_id !== account.id) {
      throw failure(403, "Only the person who made this repository can make it private.");
    }
    // An empty repository has no branches to look for, so only the form of the name can be
    // checked. Otherwise the branch must exist.
    if (default_branch && default_branch !== repository.default_branch) {
      await (repository.empty
        ? requireBranchName(default_branch)
        : requireBranch(repository.folder, default_branch));
      // The last check before the folder is changed, placed after the awaited ones because time
      // passes while they run.
      requireSender();
      await setDefaultBranch(repository.folder, default_branch);
    }
    return changeWhole(db, () => {
      // The rights are checked once more: during the awaits above, another request may have
      // changed or removed the repository.
      requireKeeper(requireRepository(db, account, repository.id), account);
      changeRepository(db, account, repository.id, changes);
      // Comes after the change of the row, so that the recheck meets the new visibility.
      live.recheckAll();
      return c.json(requireRepository(db, account, repository.id));
    });
  });
  app.delete("/v1/core/repos/:id", async (c) => {
    const { account } = c.var;
    const repository = open(c);
    requireKeeper(repository, account);
    // The row goes first, so later requests no longer find the repository while its folder is
    // being deleted. The log entry and the folder's removal work from the copy loaded above.
    removeRepository(db, repository.id);
    audit(
      db,
      account,
      "deleted",
      nameInLog("repository", repository.name, repository.visibility === "internal"),
    );
    await git.removeFolder(repository.id);
    return c.body(null, 204);
  });
}

function mountContents(app: App, services: Services): void {
  const { db, git } = services;
  const open = repositoryOf(services);
  /** Of an empty repository there is nothing to show, which is no mistake. */
  const commitOf = ({ folder, empty, default_branch }: OpenRepository, ref = default_branch) =>
    empty ? findBranch(folder, ref) : requireBranch(folder, ref);

  app.get("/v1/core/repos/:id/branches", async (c) => {
    const { folder, default_branch } = open(c);
    return c.json(await listBranches(folder, default_branch));
  });
  app.get("/v1/core/repos/:id/commits", valid("query", page), async (c) => {
    const repository = open(c);
    const { ref, ...range } = c.req.valid("query");
    const commit = await commitOf(repository, ref);
    // In an empty repository a branch that isn't found gives an empty list with status 200. Once
    // there are commits, `commitOf` goes through `requireBranch` instead, for an unknown branch
    // too.
    return c.json(commit ? await listCommits(repository.folder, commit, range) : []);
  });
  app.get("/v1/core/repos/:id/tree", valid("query", place), async (c) => {
    const repository = open(c);
    const { ref, path } = c.req.valid("query");
    const commit = await commitOf(repository, ref);
    return c.json(commit ? await listTree(repository.folder, commit, path) : []);
  });
  app.get("/v1/core/repos/:id/blob", valid("query", place), async (c) => {
    const repository = open(c);
    const { ref = repository.default_branch, path } = c.req.valid("query");
    // Uses `requireBranch` even for an empty repository, unlike the lists above: a single file has
    // no empty form to answer with.
    return c.json(await readFile(repository.folder, await requireBranch(repository.folder, ref), path));
  });
  app.get("/v1/core/search", valid("query", search), async (c) => {
    const { q, repo_id, limit } = c.req.valid("query");
    const all = listRepositories(db, c.var.account, { archived: true });
    // The id only narrows the list of what this account may see. The id of a hidden repository
    // therefore searches nothing, and looks the same as one that doesn't exist.
    const searched = repo_id ? all.filter(({ id }) => id === repo_id) : all;
    const repositories = searched.map((repository) => ({
      ...repository,
      folder: git.folderOf(repository.id),
    }));
    return c.json(await searchCode(repositories, q, limit));
  });
}

type Numbered = Named & { req: { param(name: "number"): string } };
const numberOf = (c: Numbered) => Number(c.req.param("number"));
/** The pull request that a route names, in a repository that the account may see. */
const pullIn =
  ({ db }: Services) =>
  (c: Numbered) =>
    requirePull(db, requireRepository(db, c.var.account, c.req.param("id")), numberOf(c));

function mountPulls(app: App, services: Services): void {
  const { db } = services;
  const open = repositoryOf(services);
  // Without a state in the query only open pull requests are listed; a word outside `PULL_STATES`
  // is refused.
  const pullsState = z.object({ state: z.enum(PULL_STATES).default("open") });
  const pullOf = pullIn(services);

  app.get("/v1/core/repos/:id/pulls", valid("query", pullsState), async (c) =>
    c.json(await listCurrentPulls(db, open(c), c.req.valid("query").state)),
  );
  app.post("/v1/core/repos/:id/pulls", valid("json", newPull), async (c) => {
    const answer = (pull: Pull) => c.json(pull, 201);
    // Handed to `openPull`, which decides when the answer is kept. The kept answer and the
    // returned one are built separately, as the body of a response can be read only once.
    const keep = (pull: Pull) => keepAnswer(answer(pull));
    return answer(await openPull(db, open(c), c.var.account, c.req.valid("json"), keep));
  });
  app.get("/v1/core/repos/:id/pulls/:number", async (c) =>
    c.json(await bringUpToDate(db, open(c), pullOf(c))),
  );
  app.get("/v1/core/repos/:id/pulls/:number/diff", async (c) => {
    const repository = open(c);
    const { folder } = repository;
    // Brought up to date first, so that the comparison uses the current commits. The answer names
    // `source_commit`, which tells the client what state the diff shows; a merge request can carry
    // a commit under the same name.
    const { base_commit, source_commit } = await bringUpToDate(db, repository, pullOf(c));
    if (!base_commit || !source_commit) throw failure(409, "This pull request has nothing to compare.");
    const [files, patch] = await Promise.all([
      listChangedFiles(folder, base_commit, source_commit),
      readPatch(folder, base_commit, source_commit),
    ]);
    // `files` and `source_commit` stand after the spread, so they win over fields of the same name
    // in the patch.
    return c.json({ ...patch, files, source_commit });
  });
  app.post("/v1/core/repos/:id/pulls/:number/merge", valid("json", merge), async (c) => {
    const repository = open(c);
    const pull = await mergePull(db, repository, numberOf(c), c.var.account, c.req.valid("json"));
    // Reached only when the merge went through: a refused one throws above, and nobody is told.
    tellInvolved(db, repository, pull, c.var.account, "merged");
    return c.json(pull);
  });
  app.post("/v1/core/repos/:id/pulls/:number/close", async (c) => {
    const repository = open(c);
    const pull = await setPullState(db, repository, numberOf(c), c.var.account, "closed");
    tellInvolved(db, repository, pull, c.var.account, "closed");
    return c.json(pull);
  });
  app.post("/v1/core/repos/:id/pulls/:number/reopen", async (c) => {
    const repository = open(c);
    const pull = await setPullState(db, repository, numberOf(c), c.var.account, "open");
    tellInvolved(db, repository, pull, c.var.account, "reopened");
    return c.json(pull);
  });
  app.get("/v1/core/repos/:id/pulls/:number/comments", (c) => c.json(listPullComments(db, pullOf(c))));
  app.post("/v1/core/repos/:id/pulls/:number/comments", valid("json", newComment), (c) => {
    const pull = pullOf(c);
    // The author's kind is set after the spread and isn't part of the schema, so a client can't
    // pass its comment off as another kind.
    const comment = { ...c.req.valid("json"), author_kind: "person" as const };
    const added = addPullComment(db, pull, c.var.account, comment);
    tellInvolved(db, open(c), pull, c.var.account, "commented on", added.body);
    return c.json(added, 201);
  });
}

function mountPullAgent(app: App, services: Services): void {
  // Runs once while mounting, before a request can reach the routes that assign or stop an agent.
  definePullAgent(services);
  const open = repositoryOf(services);
  const pullOf = pullIn(services);
  const route = "/v1/core/repos/:id/pulls/:number/agent";
  app.get(route, (c) => c.json(pullAgentStatus(services, pullOf(c))));
  app.post(route, valid("json", newPullAgent), async (c) =>
    c.json(await assignPullAgent(services, c.var.account, open(c), pullOf(c), c.req.valid("json")), 201),
  );
  app.delete(route, (c) => {
    const pull = pullOf(c);
    stopPullAgent(services, c.var.account, pull);
    // Read after the stop, so the client gets the state that resulted and needs no second request.
    return c.json(pullAgentStatus(services, pull));
  });
}

function mountSshKeys(app: App, { db, live }: Services): void {
  app.get("/v1/core/ssh-keys", (c) => c.json(listSshKeys(db, c.var.account)));
  app.post("/v1/core/ssh-keys", valid("json", newKey), async (c) => {
    const { name, public_key } = c.req.valid("json");
    return c.json(await addSshKey(db, c.var.account, name, public_key), 201);
  });
  app.delete("/v1/core/ssh-keys/:id", (c) => {
    removeSshKey(db, c.var.account, c.req.param("id"));
    // Must follow the removal: a recheck before it would still find the key.
    live.recheckAll();
    return c.body(null, 204);
  });
}
