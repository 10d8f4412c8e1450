/** Hosted repositories and their pull requests, as the application and the control plane exchange them. */

export type CoreVisibility = "private" | "internal";

export interface CoreRepository {
  id: string;
  /** Of the workspace, which stands before the slug in addresses. */
  tenant_id: string;
  name: string;
  /** The repository's name in addresses. */
  slug: string;
  description: string;
  default_branch: string;
  visibility: CoreVisibility;
  archived: boolean;
  /** Nothing was pushed yet. */
  empty: boolean;
  open_pulls: number;
  size_bytes: number;
  pushed_at: string | null;
}

export type NewCoreRepository = Pick<
  CoreRepository,
  "name" | "description" | "default_branch" | "visibility"
>;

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

export interface CoreSearchResult {
  hits: CoreSearchHit[];
  truncated: boolean;
}

export const PULL_STATES = ["open", "merged", "closed", "all"] as const;
export type CorePullFilter = (typeof PULL_STATES)[number];

export interface CorePullRequest {
  id: string;
  number: number;
  title: string;
  body: string;
  state: Exclude<CorePullFilter, "all">;
  source_branch: string;
  target_branch: string;
  additions: number;
  deletions: number;
  changed_files: number;
  created_at: string;
  /** Null when it can't be determined. */
  mergeable: boolean | null;
  merge_commit: string | null;
  /** Where its branch stands. */
  source_commit: string | null;
}

export interface CorePullDiff {
  patch: string;
  truncated: boolean;
  /** That is shown. */
  source_commit: string;
  /** In the order of the patch. */
  files: { path: string; additions: number; deletions: number }[];
}

export interface CorePullComment {
  id: string;
  body: string;
  path: string | null;
  line: number | null;
  created_at: string;
  author_kind: "agent" | "person";
}

export interface CoreSshKey {
  id: string;
  name: string;
  key_type: string;
  fingerprint: string;
  created_at: string;
  last_used_at: string | null;
}

/** Where the user's repositories are found. */
export interface CoreProfile {
  tenant_id: string;
  /** Null where there is no way over SSH. */
  git_ssh_port: number | null;
}

export interface CorePullAgentStatus {
  session_id: string | null;
  /** Nothing: none was asked, or it was stopped. */
  state: "queued" | "running" | "succeeded" | "failed" | null;
  started_at: string | null;
  /** The agent's last words, or why it failed. */
  summary: string | null;
}
