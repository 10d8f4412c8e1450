/** The machines that cloud runs get, and which repositories on GitHub they reach. */
import type { CloudEnvironment, EnvironmentSpec, MachineSize } from "../../lib/cloudRuns/records.ts";
import { type CloudRequest, cloudCall, cloudRemoval, cloudRequest } from "./client.ts";

/** A new record each time: it is edited. */
export const defaultEnvironmentSpec = (): EnvironmentSpec => ({
  repos: [{ url: "", branch: "", path: "" }],
  setup_commands: [],
  machine: "medium",
  env: {},
  egress_allowlist: [],
});

/** For fields with one item a line. */
export const splitNonEmptyLines = (text: string): string[] =>
  text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);

const pathOf = (id: string, call = "") => `/v1/environments/${id}${call}`;

/** What the cloud says of a refused record is told whole. */
const recordCall = <T = unknown>(operation: string, path: string, request?: CloudRequest) =>
  cloudRequest<T>(path, {
    ...request,
    errorText: (status, body) => `${operation} failed: ${status} ${body}`,
  });

/** With the archived ones. */
export const listEnvironments = (signal?: AbortSignal) =>
  recordCall<CloudEnvironment[]>("list environments", "/v1/environments", { signal });

/** None where they would make no difference. */
export const listMachineSizes = (signal?: AbortSignal) =>
  cloudCall<MachineSize[]>("list machines", "/v1/environments/machines", { signal });

export const createEnvironment = (body: { name: string; description: string; spec: EnvironmentSpec }) =>
  recordCall("create environment", "/v1/environments", { method: "POST", body });

interface EnvironmentPatch {
  name?: string;
  description?: string;
  /** Makes a new version. */
  spec?: EnvironmentSpec;
  /** Of that version. */
  note?: string;
  is_default?: boolean;
}
export const updateEnvironment = (id: string, body: EnvironmentPatch) =>
  recordCall("update environment", pathOf(id), { method: "PATCH", body });

export const archiveEnvironment = (id: string) => cloudRemoval("archive", pathOf(id));

export interface EnvironmentVersion {
  version: number;
  note: string;
}
export const listEnvironmentVersions = (id: string, signal?: AbortSignal) =>
  recordCall<EnvironmentVersion[]>("list versions", pathOf(id, "/versions"), { signal });

/** The earlier version becomes current again. */
export const rollbackEnvironment = (id: string, version: number) =>
  recordCall("rollback", pathOf(id, `/rollback/${version}`), { method: "POST" });

export const saveEnvironmentSecret = (
  id: string,
  body: { name: string; value: string; build_only: boolean },
) => recordCall("save secret", pathOf(id, "/secrets"), { method: "PUT", body });

export const deleteEnvironmentSecret = (id: string, name: string) =>
  cloudRemoval("delete secret", pathOf(id, `/secrets/${encodeURIComponent(name)}`));

export interface EnvironmentBuild {
  id: string;
  kind: "image" | "snapshot";
  state: string;
  environment_version: number;
  commit_sha?: string;
  finished_at?: string;
  error?: string;
  logs_url?: string;
}
export const startEnvironmentBuild = (id: string, kind: EnvironmentBuild["kind"] = "image") =>
  cloudCall("start build", pathOf(id, "/builds"), { method: "POST", body: { kind } });
export const listEnvironmentBuilds = (id: string, signal?: AbortSignal) =>
  cloudCall<EnvironmentBuild[]>("list builds", pathOf(id, "/builds"), { signal });

export interface ValidationFinding {
  /** "info", "warning" or "error". */
  level: string;
  field: string;
  message: string;
}
export const validateEnvironment = (id: string) =>
  cloudCall<{ findings: ValidationFinding[] }>("validate environment", pathOf(id, "/validate"), {
    method: "POST",
  });

export interface EnvironmentAuditEntry {
  action: string;
  /** "" for the cloud itself. */
  actor: string;
  at: string;
}
export const readEnvironmentAudit = (id: string) =>
  cloudCall<EnvironmentAuditEntry[]>("read audit log", pathOf(id, "/audit"));

export interface SetupAgentProposal {
  setup_commands: string[];
  test_command?: string;
  start_command?: string;
  preview_url?: string;
  missing_secrets?: string[];
  /** Setup and tests ran well. */
  verified: boolean;
  notes?: string;
}
export interface SetupAgentRun {
  /** Absent: it never ran. */
  state?: string;
  proposal?: SetupAgentProposal;
}
export const setupAgentRun = (id: string, start = false) =>
  cloudCall<SetupAgentRun>(start ? "start setup agent" : "read setup agent", pathOf(id, "/setup-agent"), {
    method: start ? "POST" : "GET",
  });

export interface GitHubAppInstallation {
  installation_id: number;
  account_login?: string;
  suspended: boolean;
  /** "all", or only `repositories`. */
  repository_selection: string;
  repositories: unknown[];
}
export interface GitHubAppStatus {
  /** The cloud has a GitHub App. */
  configured: boolean;
  install_url: string;
  installations: GitHubAppInstallation[];
}
export const getGitHubAppStatus = (signal?: AbortSignal) =>
  cloudCall<GitHubAppStatus>("read GitHub App status", "/v1/github", { signal });
export const linkGitHubInstallation = (installation_id: number) =>
  cloudCall("link installation", "/v1/github/installations", { method: "POST", body: { installation_id } });
export const unlinkGitHubInstallation = (id: number) =>
  cloudRemoval("unlink", `/v1/github/installations/${id}`);

export interface CloudGitHubAccount {
  /** The GitHub that the cloud works with. */
  host: string;
  /** null: the user gave the cloud no access of their own. */
  login: string | null;
}
export const getCloudGitHubAccount = (signal?: AbortSignal) =>
  cloudCall<CloudGitHubAccount>("read GitHub account", "/v1/github/account", { signal });
export const connectCloudGitHubAccount = (token: string) =>
  cloudCall("connect GitHub", "/v1/github/account", { method: "PUT", body: { token } });
export const disconnectCloudGitHubAccount = () => cloudRemoval("disconnect GitHub", "/v1/github/account");
