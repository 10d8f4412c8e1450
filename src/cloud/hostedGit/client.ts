/** The hosted git service: repositories, their contents and pull requests, keys for SSH. */
import {
  type CloudRequest,
  cloudRequest,
  controlPlaneBase,
  queryString,
} from "../../services/controlPlane/client.ts";

/**
 * The form for new repositories explains these as “only you” and “the whole workspace”.
 */
export type CoreVisibility = "private" | "internal";

export interface CoreRepository {
  id: string;
  name: string;
  /** Its name in addresses. */
  slug: string;
  description?: string | null;
  default_branch: string;
  visibility: CoreVisibility;
  archived: boolean;
  /** Nothing was pushed yet. */
  empty: boolean;
  open_pulls: number;
  size_bytes: number;
  pushed_at?: string | null;
}

export interface CoreBranch {
  name: string;
  is_default: boolean;
}

export interface CoreCommit {
  sha: string;
  subject: string;
  author_name: string;
  committed_at: string;
}

export interface CoreTreeEntry {
  name: string;
  /** From the top of the repository. */
  path: string;
  /**
   * Git's words: a tree is a folder, a blob the contents of a file.
   */
  type: "tree" | "blob";
  size: number;
}

export interface CoreBlob {
  text: string;
  /** Too long to be shown in full. */
  truncated: boolean;
}

export interface CoreSearchHit {
  repo_id: string;
  repo_name: string;
  path: string;
  line: number;
  text: string;
}

/**
 * When `truncated` is set, `hits` is just the first part, so its length must not be presented as
 * the total.
 */
export interface CoreSearchResult {
  hits: CoreSearchHit[];
  truncated: boolean;
}

/**
 * The type of the filter is derived from this list, so a state added here is at once allowed in
 * the filter and in `CorePullRequest`.
 */
export const PULL_STATES = ["open", "merged", "closed", "all"] as const;
export type CorePullFilter = (typeof PULL_STATES)[number];

export interface CorePullRequest {
  id: string;
  number: number;
  title: string;
  body: string;
  /**
   * “all” is only a choice for listing; no single pull request can be in it.
   */
  state: Exclude<CorePullFilter, "all">;
  source_branch: string;
  target_branch: string;
  additions: number;
  deletions: number;
  changed_files: number;
  created_at: string;
  /** Null when it can't be determined. */
  mergeable?: boolean | null;
  merge_commit?: string | null;
}

export interface CorePullDiff {
  patch: string;
  truncated: boolean;
  /** In the order of the patch. */
  files: { path: string; additions: number; deletions: number }[];
}

export interface CorePullComment {
  id: string;
  body: string;
  /**
   * Null, like `line`, when the comment is tied to no place in the code, as with those that
   * `addCorePullComment` sends.
   */
  path: string | null;
  line: number | null;
  created_at: string;
  author_kind: string;
}

export interface CoreSshKey {
  id: string;
  name: string;
  key_type: string;
  fingerprint: string;
  created_at: string;
  /**
   * Null for a key that was never used.
   */
  last_used_at: string | null;
}

/** Where the user's repositories are found. */
export interface CoreProfile {
  tenant_id: string;
  /** Null where there is no way over SSH. */
  git_ssh_port: number | null;
}

/**
 * One entry of an error detail that comes as a list. Only its message is read.
 */
interface Problem {
  msg?: string;
}

/**
 * Picks the most telling text there is: a detail that is a string, else the messages of a list
 * joined by commas, else the operation and status. Two problems “too long” and “taken” give “too
 * long, taken”; with status 502 and no detail, “list branches failed: 502”.
 */
function errorText(operation: string, status: number, detail: unknown): string {
  const problems = Array.isArray(detail) ? detail.map(({ msg }: Problem) => msg).filter(Boolean) : [];
  // `||` and not `??`, because an empty detail and the empty text of joining no messages must both
  // fall through to the next choice.
  return (typeof detail === "string" && detail) || problems.join(", ") || `${operation} failed: ${status}`;
}

/**
 * Every request of this service goes through here. Paths are given without the version, which is
 * put in front. `operation` only serves the error text, so it is worded to read well before
 * “failed”. `request` is spread last, so an `errorText` of its own would win.
 */
const call = <T>(path: string, operation: string, request: CloudRequest = {}) =>
  cloudRequest<T>(`/v1${path}`, {
    errorText: (status, _body, detail) => errorText(operation, status, detail),
    ...request,
  });

/**
 * Supplies the tenant and the SSH port that the two functions for clone addresses need.
 */
export const getCoreProfile = () => call<CoreProfile>("/auth/me", "read profile");

/**
 * The parameter is left out rather than sent as false when archived repositories are not wanted.
 */
export const listCoreRepos = (includeArchived = false) =>
  call<CoreRepository[]>(
    `/core/repos${includeArchived ? "?include_archived=true" : ""}`,
    "list repositories",
  );

export const getCoreRepo = (id: string) => call<CoreRepository>(`/core/repos/${id}`, "read repository");

export interface NewCoreRepo {
  name: string;
  description?: string | undefined;
  default_branch: string;
  visibility: CoreVisibility;
}

export const createCoreRepo = (body: NewCoreRepo) =>
  call<CoreRepository>("/core/repos", "create repository", { method: "POST", body });

/**
 * Takes any part of the fields, for instance only `{ archived: true }`. Archiving is possible here
 * but not on creation, as `NewCoreRepo` has no such field.
 */
export const updateCoreRepo = (id: string, body: Partial<NewCoreRepo & { archived: boolean }>) =>
  call<CoreRepository>(`/core/repos/${id}`, "update repository", { method: "PATCH", body });

export const deleteCoreRepo = (id: string) =>
  call<void>(`/core/repos/${id}`, "delete repository", { method: "DELETE" });

export const listCoreBranches = (id: string) =>
  call<CoreBranch[]>(`/core/repos/${id}/branches`, "list branches");

export const listCoreCommits = (id: string, range: { ref?: string; limit?: number; skip?: number } = {}) =>
  call<CoreCommit[]>(`/core/repos/${id}/commits${queryString(range)}`, "list commits");

export const listCoreTree = (id: string, place: { ref?: string; path?: string } = {}) =>
  call<CoreTreeEntry[]>(`/core/repos/${id}/tree${queryString(place)}`, "list files");

export const readCoreBlob = (id: string, path: string, ref?: string) =>
  call<CoreBlob>(`/core/repos/${id}/blob${queryString({ path, ref })}`, "read file");

export const searchCoreCode = (q: string) =>
  call<CoreSearchResult>(`/core/search${queryString({ q })}`, "search code");

/**
 * `rest` counts only together with a number: (“r1”, 7, “/merge”) gives
 * “/core/repos/r1/pulls/7/merge”, and “r1” alone gives “/core/repos/r1/pulls”, used both to list
 * and to open.
 */
const pullsPath = (id: string, number?: number, rest = "") =>
  `/core/repos/${id}/pulls${number === undefined ? "" : `/${number}${rest}`}`;

/**
 * The state needs no escaping, since it can only be one of the plain words in `PULL_STATES`.
 */
export const listCorePulls = (id: string, state: CorePullFilter = "open") =>
  call<CorePullRequest[]>(`${pullsPath(id)}?state=${state}`, "list pull requests");

export const getCorePull = (id: string, number: number) =>
  call<CorePullRequest>(pullsPath(id, number), "read pull request");

type NewCorePull = Pick<CorePullRequest, "title" | "body" | "source_branch" | "target_branch">;

export const openCorePull = (id: string, body: NewCorePull) =>
  call<CorePullRequest>(pullsPath(id), "open pull request", { method: "POST", body });

export const getCorePullDiff = (id: string, number: number) =>
  call<CorePullDiff>(pullsPath(id, number, "/diff"), "read diff");

/**
 * Sends no merge message. The answer is the pull request itself, so a caller can take over its new
 * state without reading it again.
 */
export const mergeCorePull = (id: string, number: number, choices: { delete_source: boolean }) =>
  call<CorePullRequest>(pullsPath(id, number, "/merge"), "merge pull request", {
    method: "POST",
    body: { message: null, ...choices },
  });

export const closeCorePull = (id: string, number: number) =>
  call<CorePullRequest>(pullsPath(id, number, "/close"), "close pull request", { method: "POST" });

export const reopenCorePull = (id: string, number: number) =>
  call<CorePullRequest>(pullsPath(id, number, "/reopen"), "reopen pull request", { method: "POST" });

export const listCorePullComments = (id: string, number: number) =>
  call<CorePullComment[]>(pullsPath(id, number, "/comments"), "list comments");

/**
 * Comments on the pull request as a whole: path and line are sent as null, and a caller can't
 * choose them.
 */
export const addCorePullComment = (id: string, number: number, body: string) =>
  call<CorePullComment>(pullsPath(id, number, "/comments"), "add comment", {
    method: "POST",
    body: { body, path: null, line: null },
  });

export interface CorePullAgentStatus {
  session_id: string | null;
  /** Nothing: none was asked, or it was stopped. */
  state?: string | null;
  started_at?: string | null;
  summary?: string | null;
}

/**
 * Reading, assigning and unassigning share this path and differ only by the method.
 */
export const getCorePullAgent = (id: string, number: number) =>
  call<CorePullAgentStatus>(pullsPath(id, number, "/agent"), "read agent status");

/**
 * The instruction may be null, for an assignment without special wishes. The class of model is not
 * offered as a choice, so null is sent.
 */
export const assignCorePullAgent = (id: string, number: number, instruction: string | null) =>
  call<CorePullAgentStatus>(pullsPath(id, number, "/agent"), "assign an agent", {
    method: "POST",
    body: { instruction, model_class: null },
  });

/**
 * The answer may have no content, so callers must check for undefined before reading a status from
 * it.
 */
export const unassignCorePullAgent = (id: string, number: number) =>
  call<CorePullAgentStatus | undefined>(pullsPath(id, number, "/agent"), "unassign the agent", {
    method: "DELETE",
  });

export const listCoreSshKeys = () => call<CoreSshKey[]>("/core/ssh-keys", "list SSH keys");

export const addCoreSshKey = (name: string, publicKey: string) =>
  call<CoreSshKey>("/core/ssh-keys", "add SSH key", {
    method: "POST",
    body: { name, public_key: publicKey },
  });

export const revokeCoreSshKey = (id: string) =>
  call<void>(`/core/ssh-keys/${id}`, "revoke SSH key", { method: "DELETE" });

/**
 * Needs the slug, not the name: tenant “acme” and slug “payments-api” end in
 * “/v1/core/git/acme/payments-api.git”.
 */
export const coreHttpsCloneUrl = (tenant: string, slug: string) =>
  `${controlPlaneBase()}/v1/core/git/${tenant}/${slug}.git`;

/** The short form knows no port. Empty where there is no way over SSH. */
export function coreSshCloneUrl(tenant: string, slug: string, port: number | null): string {
  // `URL.parse` answers null instead of throwing when the base is no valid address, which then
  // leads to the empty text. `hostname` leaves out the port of the control plane, as SSH has its
  // own.
  const host = URL.parse(controlPlaneBase())?.hostname;
  if (!host || !port) return "";
  // In the short form, whatever follows the colon is the path, so a port there would be taken for
  // a folder. Port 2222 therefore needs the long form, where “:2222/acme/app.git” follows the
  // host.
  return port === 22
    ? `git@${host}:${tenant}/${slug}.git`
    : `ssh://git@${host}:${port}/${tenant}/${slug}.git`;
}
