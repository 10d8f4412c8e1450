/** The hosted git service: repositories, their contents and pull requests, keys for SSH. */
import type {
  CoreBlob,
  CoreBranch,
  CoreCommit,
  CoreProfile,
  CorePullAgentStatus,
  CorePullComment,
  CorePullDiff,
  CorePullFilter,
  CorePullRequest,
  CoreRepository,
  CoreSearchResult,
  CoreSshKey,
  CoreTreeEntry,
  NewCoreRepository,
} from "../../lib/hostedGit/records.ts";
import { type CloudRequest, cloudRequest, controlPlaneBase, queryString } from "../controlPlane/client.ts";

interface Problem {
  msg?: string;
}

/**
 * Turns the error detail of a reply into one line. A list such as [{msg: "too long"}, {msg: "bad
 * name"}] becomes "too long, bad name", and entries without a message are dropped. A detail with
 * neither text nor messages falls back to the operation and status, as in "read file failed: 404".
 */
function errorText(operation: string, status: number, detail: unknown): string {
  const problems = Array.isArray(detail) ? detail.map(({ msg }: Problem) => msg).filter(Boolean) : [];
  return (typeof detail === "string" && detail) || problems.join(", ") || `${operation} failed: ${status}`;
}

/**
 * The functions below that send requests go through here, so the version prefix and the error
 * wording are set in one place. `request` is spread last: an `errorText` given by a caller would
 * replace the default. `T` is the caller's expectation; this wrapper doesn't check the reply
 * against it.
 */
const call = <T>(path: string, operation: string, request: CloudRequest = {}) =>
  cloudRequest<T>(`/v1${path}`, {
    errorText: (status, _body, detail) => errorText(operation, status, detail),
    ...request,
  });

export const getCoreProfile = () => call<CoreProfile>("/auth/me", "read profile");

/**
 * The parameter is sent only when archived repositories are wanted; otherwise the service's own
 * default applies.
 */
export const listCoreRepos = (includeArchived = false) =>
  call<CoreRepository[]>(
    `/core/repos${includeArchived ? "?include_archived=true" : ""}`,
    "list repositories",
  );

export const getCoreRepo = (id: string) => call<CoreRepository>(`/core/repos/${id}`, "read repository");

export const createCoreRepo = (body: NewCoreRepository) =>
  call<CoreRepository>("/core/repos", "create repository", { method: "POST", body });

/**
 * Partial covers the whole intersection, so a change may carry a single field, such as { archived:
 * true }.
 */
type RepoChange = Partial<NewCoreRepository & { archived: boolean }>;
/** `read`: what the changes were based on. */
export const updateCoreRepo = (id: string, body: RepoChange & { read?: RepoChange }) =>
  call<CoreRepository>(`/core/repos/${id}`, "update repository", { method: "PATCH", body });

export const deleteCoreRepo = (id: string) =>
  call<void>(`/core/repos/${id}`, "delete repository", { method: "DELETE" });

export const listCoreBranches = (id: string) =>
  call<CoreBranch[]>(`/core/repos/${id}/branches`, "list branches");

export const listCoreCommits = (id: string, range: { ref?: string; limit?: number; skip?: number } = {}) =>
  call<CoreCommit[]>(`/core/repos/${id}/commits${queryString(range)}`, "list commits");

export const listCoreTree = (id: string, place: { ref?: string; path?: string } = {}) =>
  call<CoreTreeEntry[]>(`/core/repos/${id}/tree${queryString(place)}`, "list files");

/**
 * The file path travels as a query parameter, so its slashes don't become segments of the address.
 */
export const readCoreBlob = (id: string, path: string, ref?: string) =>
  call<CoreBlob>(`/core/repos/${id}/blob${queryString({ path, ref })}`, "read file");

export const searchCoreCode = (q: string) =>
  call<CoreSearchResult>(`/core/search${queryString({ q })}`, "search code");

/**
 * pullsPath("a", 7, "/diff") gives "/core/repos/a/pulls/7/diff"; without a number it gives the
 * list's address and ignores `rest`. The comparison with undefined means that 0 would still count
 * as a number.
 */
const pullsPath = (id: string, number?: number, rest = "") =>
  `/core/repos/${id}/pulls${number === undefined ? "" : `/${number}${rest}`}`;

/**
 * The state is put in as it stands, not through queryString, so the filter's values must need no
 * escaping.
 */
export const listCorePulls = (id: string, state: CorePullFilter = "open") =>
  call<CorePullRequest[]>(`${pullsPath(id)}?state=${state}`, "list pull requests");

export const getCorePull = (id: string, number: number) =>
  call<CorePullRequest>(pullsPath(id, number), "read pull request");

/**
 * Picked from the record so that field names and types follow it; hence the snake_case in what
 * callers pass.
 */
type NewCorePull = Pick<CorePullRequest, "title" | "body" | "source_branch" | "target_branch">;

export const openCorePull = (id: string, body: NewCorePull) =>
  call<CorePullRequest>(pullsPath(id), "open pull request", { method: "POST", body });

export const getCorePullDiff = (id: string, number: number) =>
  call<CorePullDiff>(pullsPath(id, number, "/diff"), "read diff");

/**
 * Callers must decide both choices, though the commit may be null. They are spread after
 * `message`, so a property of that name in `choices` would replace the null.
 */
export const mergeCorePull = (
  id: string,
  number: number,
  choices: { delete_source: boolean; source_commit: string | null },
) =>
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
 * `path` and `line` go out as null, so a comment added here names no place in the diff.
 */
export const addCorePullComment = (id: string, number: number, body: string) =>
  call<CorePullComment>(pullsPath(id, number, "/comments"), "add comment", {
    method: "POST",
    body: { body, path: null, line: null },
  });

export const getCorePullAgent = (id: string, number: number) =>
  call<CorePullAgentStatus>(pullsPath(id, number, "/agent"), "read agent status");

/**
 * Posts to the same address that getCorePullAgent reads and unassignCorePullAgent deletes. The
 * instruction may be null, but the caller has to say so.
 */
export const assignCorePullAgent = (id: string, number: number, instruction: string | null) =>
  call<CorePullAgentStatus>(pullsPath(id, number, "/agent"), "assign an agent", {
    method: "POST",
    body: { instruction, model_class: null },
  });

/**
 * The type allows for a reply without a status, so callers must handle undefined.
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
 * The base is read at each call, so don't keep the result if the control plane's address can
 * change. Tenant and slug are inserted unescaped.
 */
export const coreHttpsCloneUrl = (tenant: string, slug: string) =>
  `${controlPlaneBase()}/v1/core/git/${tenant}/${slug}.git`;

/** The short form knows no port. Empty where there is no way over SSH. */
export function coreSshCloneUrl(tenant: string, slug: string, port: number | null): string {
  // URL.parse gives null for an address it can't read instead of throwing, which leaves `host`
  // undefined. `hostname` excludes the port of the web address, which would be wrong for SSH.
  const host = URL.parse(controlPlaneBase())?.hostname;
  if (!host || !port) return "";
  return port === 22
    ? `git@${host}:${tenant}/${slug}.git`
    : `ssh://git@${host}:${port}/${tenant}/${slug}.git`;
}
