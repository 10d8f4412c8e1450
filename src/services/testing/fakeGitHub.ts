/**
 * A GitHub for tests, on this computer: the REST, GraphQL and sign-in answers that the application reads,
 * over repositories held in memory. Connect to it with `setGitHubHost(fake.host)`.
 */
import { createHash } from "node:crypto";
import type { ServerResponse } from "node:http";
import { type RecordedRequest, sendJson, startTestServer } from "./httpServer.ts";

/**
 * A repository counts as empty when it has no branches; a branch without files is enough to make
 * it not empty.
 */
export interface FakeRepository {
  private?: boolean;
  defaultBranch?: string;
  /** Files by branch and path. */
  branches: Record<string, Record<string, string | Buffer>>;
}
/**
 * The handlers read these fields anew at each request, so a test may change them between two
 * calls. Commits change `repos` in place.
 */
export interface FakeGitHub {
  /** For `setGitHubHost`. */
  host: string;
  url: string;
  /**
   * The server's own array, in order of arrival. Refused requests are in it too, since they are
   * noted before they are answered.
   */
  requests: RecordedRequest[];
  repos: Record<string, FakeRepository>;
  /** Login by token. */
  tokens: Record<string, string>;
  /** Answers of the token call of the device sign-in, in order; the last one stays. */
  deviceAnswers: Record<string, string>[];
  /** Refuses every request, as when the hourly limit is used up. */
  rateLimited: boolean;
  /** "lost": the answer to a commit doesn't arrive. "resent": the browser then asks once more by itself. */
  commitAnswers: "sent" | "lost" | "resent";
  /** Objects of Git LFS by SHA-256. */
  lfs: Record<string, string>;
  /** Other answers, tried first: undefined leaves the request to the fake. */
  override?: (request: RecordedRequest, response: ServerResponse) => unknown;
  close(): Promise<void>;
}

const MB = 1024 * 1024;
/**
 * Hashes the bare bytes, without the header that Git puts before a blob, so these ids differ from
 * Git's own. A string and a Buffer with the same UTF-8 bytes get the same id.
 */
const sha = (data: string | Buffer) => createHash("sha1").update(data).digest("hex");

/**
 * The oid is the key under which `lfs` must hold the same text; otherwise the batch answer offers
 * no download for it.
 */
export const lfsPointer = (text: string): string =>
  `version https://git-lfs.github.com/spec/v1\noid sha256:${createHash("sha256").update(text).digest("hex")}\nsize ${text.length}\n`;

export async function startFakeGitHub(): Promise<FakeGitHub> {
  const server = await startTestServer((request, response) => {
    const special = fake.override?.(request, response);
    // An override that wrote the response itself may return undefined, so the sent headers are
    // checked as well, or the fake would answer a second time. A promise counts as an answer, even
    // one that resolves to undefined.
    return special === undefined && !response.headersSent ? answer(fake, request, response) : special;
  });
  const fake: FakeGitHub = {
    host: server.url.replace("http://", ""),
    url: server.url,
    requests: server.requests,
    repos: {},
    tokens: {},
    deviceAnswers: [],
    rateLimited: false,
    commitAnswers: "sent",
    lfs: {},
    close: server.close,
  };
  return fake;
}

/**
 * Thrown from the functions below `answer`, which turns it into a JSON message with this status.
 * Other errors pass through and become a 500 in the test server.
 */
class Refusal extends Error {
  readonly status: number;
  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

function answer(fake: FakeGitHub, request: RecordedRequest, response: ServerResponse): unknown {
  const url = new URL(request.url, fake.url);
  try {
    // Sign-in and LFS come before the access check, so they work without a token and while
    // `rateLimited` is set.
    if (url.pathname.startsWith("/login/")) return answerSignIn(fake, url.pathname);
    if (url.pathname.endsWith("/info/lfs/objects/batch")) return answerLfs(fake, request);
    const object = /^\/lfs\/(\w+)$/.exec(url.pathname)?.[1];
    if (object) return void response.end(fake.lfs[object]);
    const login = checkAccess(fake, request, response);
    if (url.pathname === "/api/graphql") {
      // The commit is carried out before its answer gets lost. For "resent" it runs again below,
      // where the branch has moved on from `expectedHeadOid`, so the client is told of an outdated
      // head although its changes are in.
      if (fake.commitAnswers !== "sent") answerGraphql(fake, request, login);
      if (fake.commitAnswers === "lost") throw new Refusal(504, "");
      return answerGraphql(fake, request, login);
    }
    return answerRest(fake, request, url, response, login);
  } catch (error) {
    if (error instanceof Refusal) return sendJson(response, error.status, { message: error.message });
    throw error;
  }
}

/** The login behind the token; "" without one. */
function checkAccess(fake: FakeGitHub, request: RecordedRequest, response: ServerResponse): string {
  if (fake.rateLimited) {
    response.setHeader("x-ratelimit-remaining", "0");
    response.setHeader("x-ratelimit-reset", String(Math.floor(Date.now() / 1000) + 600));
    throw new Refusal(403, "API rate limit exceeded");
  }
  // Takes the second word, so "Bearer abc" and "token abc" both give "abc". A missing header means
  // an anonymous caller, while an unknown token is refused.
  const token = request.headers.authorization?.split(" ")[1];
  if (!token) return "";
  const login = fake.tokens[token];
  if (!login) throw new Refusal(401, "Bad credentials");
  return login;
}

function answerSignIn(fake: FakeGitHub, path: string): unknown {
  if (path === "/login/device/code") {
    const verification_uri = `${fake.url}/login/device`;
    return { device_code: "dev", user_code: "AB-CD", verification_uri, interval: 1, expires_in: 900 };
  }
  // The default serves an empty list. With two answers, the first poll gets the first and removes
  // it; the second then answers each later poll.
  const [next = { error: "authorization_pending" }] = fake.deviceAnswers;
  if (fake.deviceAnswers.length > 1) fake.deviceAnswers.shift();
  return next;
}

function answerLfs(fake: FakeGitHub, request: RecordedRequest): unknown {
  const { objects } = request.body as { objects: { oid: string; size: number }[] };
  return {
    objects: objects.map(({ oid, size }) => {
      // JSON leaves out undefined values, so an unknown object comes back with empty `actions` and
      // not as an error.
      const download = oid in fake.lfs ? { href: `${fake.url}/lfs/${oid}` } : undefined;
      return { oid, size, actions: { download } };
    }),
  };
}

function answerRest(
  fake: FakeGitHub,
  request: RecordedRequest,
  url: URL,
  response: ServerResponse,
  login: string,
): unknown {
  // Splits before decoding, so an encoded slash stays within its part:
  // "/api/v3/repos/o/r/branches/a%2Fb" gives "repos", "o", "r", "branches" and "a/b".
  const [kind, ...rest] = url.pathname
    .replace("/api/v3/", "")
    .split("/")
    .map((part) => decodeURIComponent(part));
  if (kind === "user" && !login) throw new Refusal(401, "Requires authentication");
  if (kind === "user" && !rest.length) return { login };
  if (kind === "user" && rest[0] === "repos") {
    if (request.method === "POST") return createRepository(fake, login, request.body as { name: string });
    return page(
      Object.keys(fake.repos).map((name) => describe(fake, name)),
      url,
    );
  }
  if (kind === "search") {
    const query = url.searchParams.get("q") ?? "";
    const names = Object.keys(fake.repos).filter((name) => name.includes(query));
    return { items: names.map((name) => describe(fake, name)) };
  }
  if (kind !== "repos") throw new Refusal(403, "Resource not accessible by this token");

  const [owner, name, topic, ...path] = rest;
  const fullName = `${owner}/${name}`;
  const repo = findRepository(fake, fullName, login);
  const target = path.join("/");
  if (!topic) return describe(fake, fullName);
  if (topic === "forks") {
    // A deep copy, so that commits to the fork leave its source as it was.
    fake.repos[`${login}/${name}`] = structuredClone(repo);
    return describe(fake, `${login}/${name}`);
  }
  const isEmpty = Object.keys(repo.branches).length === 0;
  if (isEmpty && topic === "commits") throw new Refusal(409, "Git Repository is empty.");
  // Stops reads but lets writes go on, because a PUT of contents can make the first branch.
  if (isEmpty && request.method === "GET") throw new Refusal(404, "This repository is empty.");
  if (topic === "git" && path[0] === "refs") {
    const { ref, sha: commit } = request.body as { ref: string; sha: string };
    const branch = ref.replace("refs/heads/", "");
    if (repo.branches[branch]) throw new Refusal(422, "Reference already exists");
    // Copied, because branches are changed in place and two of them would otherwise share each
    // later commit.
    repo.branches[branch] = { ...filesOf(repo, commit) };
    return { ref };
  }
  if (topic === "branches" && !target) return Object.keys(repo.branches).map((branch) => ({ name: branch }));
  if (topic === "branches" || topic === "commits") {
    const ref = target === "HEAD" ? defaultBranch(repo) : target;
    if (topic === "commits" && !repo.branches[ref] && !commits.has(ref))
      throw new Refusal(422, `No commit found for SHA: ${ref}`);
    const head = headOf(filesOf(repo, ref));
    // Parents and message come from `made`; a head that is not in there goes without them.
    // `commit` is written last so that it holds the id beside the message.
    return request.headers.accept?.endsWith(".sha")
      ? void response.end(head)
      : { name: target, sha: head, ...made.get(head), commit: { sha: head, ...made.get(head)?.commit } };
  }
  if (topic === "git" && path[0] === "trees") {
    const [ref = "", folder = ""] = path.slice(1).join("/").split(":");
    const files = filesOf(repo, ref);
    const isWhole = url.searchParams.has("recursive");
    const paths = isWhole ? Object.keys(files) : listFolder(files, folder).map(({ name }) => name);
    // A name with no file behind it is a folder: with "src/a.ts" and "src/lib/b.ts", the ref
    // "main:src" lists "a.ts" as a blob and "lib" as a tree.
    return { tree: paths.map((file) => describeEntry(file, files[folder ? `${folder}/${file}` : file])) };
  }
  if (topic === "git" && path[0] === "blobs") {
    const branches = Object.values(repo.branches).flatMap((files) => Object.values(files));
    const data = branches.find((file) => sha(file) === path[1]);
    return { encoding: "base64", content: Buffer.from(data ?? "").toString("base64") };
  }
  if (topic === "contents") return answerContents(repo, target, request, url, response);
  throw new Refusal(404, "Not Found");
}

function answerContents(
  repo: FakeRepository,
  path: string,
  request: RecordedRequest,
  url: URL,
  response: ServerResponse,
): unknown {
  const body = request.body as { branch: string; content: string; sha?: string };
  // A GET without a body is recorded with the text "", whose `branch` is undefined, so it falls
  // through to the default branch.
  const ref = url.searchParams.get("ref") ?? body.branch ?? defaultBranch(repo);
  // The first file of an empty repository creates the default branch. A PUT that names a branch
  // there gets 404 from `filesOf` instead.
  const isFirst = request.method === "PUT" && !body.branch && Object.keys(repo.branches).length === 0;
  if (isFirst) repo.branches[ref] = {};
  const files = filesOf(repo, ref);
  if (request.method === "PUT" || request.method === "DELETE") {
    const current = files[path];
    // Replacing or deleting a file needs the id of its present content, or nothing changes. For a
    // new path no id is checked.
    if (current !== undefined && body.sha !== sha(current)) throw new Refusal(409, "sha does not match");
    if (request.method === "PUT") files[path] = Buffer.from(body.content, "base64");
    else delete files[path];
    return { commit: { sha: headOf(files) } };
  }
  const data = files[path];
  // A path without a file is taken for a folder, and the empty path for the root. `listFolder`
  // refuses it when nothing lies below.
  if (data === undefined) return listFolder(files, path).slice(0, 1000);
  if (request.headers.accept?.includes("raw")) return void response.end(data);
  const bytes = Buffer.from(data);
  const large = bytes.length > MB;
  return {
    type: "file",
    name: path.split("/").pop(),
    path,
    sha: sha(data),
    size: bytes.length,
    encoding: large ? "none" : "base64",
    content: large ? "" : bytes.toString("base64").replace(/.{60}/g, "$&\n"),
  };
}

/** In a list of git's own; a folder has no content. */
const describeEntry = (path: string, data?: string | Buffer) =>
  data === undefined
    ? { path, mode: "040000", type: "tree", sha: sha(path) }
    : { path, mode: "100644", type: "blob", sha: sha(data), size: Buffer.byteLength(data) };

/**
 * Derives folders from file paths, as none are stored. The slash in the prefix keeps "src2/a.ts"
 * out of "src", and the map lists "lib" once for both "lib/a.ts" and "lib/b.ts".
 */
function listFolder(files: Record<string, unknown>, folder: string) {
  const prefix = folder ? `${folder}/` : "";
  const below = Object.keys(files).filter((path) => path.startsWith(prefix));
  if (!below.length) throw new Refusal(404, "Not Found");
  const names = new Map(
    below.map((path) => {
      const [name = "", ...deeper] = path.slice(prefix.length).split("/");
      return [name, deeper.length ? "dir" : "file"];
    }),
  );
  return [...names].map(([name, type]) => ({ name, path: prefix + name, type }));
}

interface CommitInput {
  message: { headline: string; body?: string };
  branch: { repositoryNameWithOwner: string; branchName: string };
  expectedHeadOid: string;
  fileChanges: { additions?: { path: string; contents: string }[]; deletions?: { path: string }[] };
}

/**
 * Takes each request for a commit to one branch, without looking at the query text. An outdated
 * head is reported in the body with status 200 and leaves the files untouched.
 */
function answerGraphql(fake: FakeGitHub, request: RecordedRequest, login: string): unknown {
  if (!login) throw new Refusal(401, "This endpoint requires you to be authenticated.");
  const { input } = (request.body as { variables: { input: CommitInput } }).variables;
  const repo = findRepository(fake, input.branch.repositoryNameWithOwner, login);
  const files = filesOf(repo, input.branch.branchName);
  if (headOf(files) !== input.expectedHeadOid) {
    return { data: { createCommitOnBranch: null }, errors: [{ message: "Expected branch to point to…" }] };
  }
  for (const { path, contents } of input.fileChanges.additions ?? [])
    files[path] = Buffer.from(contents, "base64");
  // Deletions come last, so a path in both lists ends up gone.
  for (const { path } of input.fileChanges.deletions ?? []) delete files[path];
  const { headline, body } = input.message;
  const commit = { message: body ? `${headline}\n\n${body}` : headline };
  // The files have changed by now, so this is the new head, with the expected one as its parent.
  made.set(headOf(files), { parents: [{ sha: input.expectedHeadOid }], commit });
  return { data: { createCommitOnBranch: { commit: { oid: headOf(files) } } } };
}

function createRepository(fake: FakeGitHub, login: string, { name }: { name: string }): unknown {
  if (fake.repos[`${login}/${name}`]) {
    throw new Refusal(422, "name already exists on this account");
  }
  // One branch without files, so the new repository is not refused as empty and its head can be
  // asked for at once.
  fake.repos[`${login}/${name}`] = { branches: { main: {} } };
  return describe(fake, `${login}/${name}`);
}

function findRepository(fake: FakeGitHub, fullName: string, login: string): FakeRepository {
  const repo = fake.repos[fullName];
  if (!repo || (repo.private && !login)) throw new Refusal(404, "Not Found");
  return repo;
}

/**
 * Branch names go before commit ids. For a branch this is the live record, and writing to it is
 * how a commit is made; for an id it is the copy that `headOf` kept.
 */
function filesOf(repo: FakeRepository, ref: string): Record<string, string | Buffer> {
  const files = repo.branches[ref] ?? commits.get(ref);
  if (!files) throw new Refusal(404, "No commit found for the ref");
  return files;
}

const defaultBranch = (repo: FakeRepository) => repo.defaultBranch ?? "main";

/** What is told of commits that were made by GraphQL, by their id. */
const made = new Map<string, { parents: { sha: string }[]; commit: { message: string } }>();
/** Files by the id of a commit that somebody was told of. */
const commits = new Map<string, Record<string, string | Buffer>>();
/**
 * The id follows from paths and contents in their order, so two branches with equal records share
 * a head. Asking for it also stores a copy, which keeps the id usable as a ref after the branch
 * moves on.
 */
function headOf(files: Record<string, string | Buffer>): string {
  const id = sha(JSON.stringify(Object.entries(files).map(([path, data]) => [path, sha(data)])));
  commits.set(id, { ...files });
  return id;
}

/**
 * Pages count from 1: page 2 with 30 per page gives the items from index 30 to 59, and a page past
 * the end is empty.
 */
function page<T>(items: T[], url: URL): T[] {
  const size = Number(url.searchParams.get("per_page") ?? 30);
  const from = (Number(url.searchParams.get("page") ?? 1) - 1) * size;
  return items.slice(from, from + size);
}

function describe(fake: FakeGitHub, fullName: string) {
  const repo = fake.repos[fullName];
  return {
    full_name: fullName,
    name: fullName.split("/")[1],
    description: null,
    private: repo?.private ?? false,
    pushed_at: "2026-01-01T00:00:00Z",
    ssh_url: `git@${fake.host}:${fullName}.git`,
    html_url: `${fake.url}/${fullName}`,
    clone_url: `${fake.url}/${fullName}.git`,
    default_branch: repo && defaultBranch(repo),
  };
}
