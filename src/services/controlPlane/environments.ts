/** The machines that cloud runs get, and which repositories on GitHub they reach. */
import type {
  CloudGitHubAccount,
  EnvironmentAuditEntry,
  EnvironmentBuild,
  EnvironmentVersion,
  GitHubAppStatus,
  SetupAgentRun,
  ValidationFinding,
} from "../../lib/cloudRuns/environments.ts";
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

/**
 * The id goes in as it is, so it must be fit for a path. With "e1" and "/builds" this gives
 * "/v1/environments/e1/builds"; without a call it is the address of the environment itself.
 */
const pathOf = (id: string, call = "") => `/v1/environments/${id}${call}`;

/** What the cloud says of a refused record is told whole. */
const recordCall = <T = unknown>(operation: string, path: string, request?: CloudRequest) =>
  cloudRequest<T>(path, {
    ...request,
    // Stands after the spread request, so it wins over an errorText that the request brings along.
    // A rollback refused with 409 reads "rollback failed: 409" and then the body of the answer.
    errorText: (status, body) => `${operation} failed: ${status} ${body}`,
  });

/** With the archived ones. */
export const listEnvironments = (signal?: AbortSignal) =>
  recordCall<CloudEnvironment[]>("list environments", "/v1/environments", { signal });

/** None where they would make no difference. */
export const listMachineSizes = (signal?: AbortSignal) =>
  cloudCall<MachineSize[]>("list machines", "/v1/environments/machines", { signal });

/**
 * Passes no type for the answer, so callers get it as unknown and have to narrow it before they
 * use it.
 */
export const createEnvironment = (body: { name: string; description: string; spec: EnvironmentSpec }) =>
  recordCall("create environment", "/v1/environments", { method: "POST", body });

/**
 * Every field is optional, so a call can carry a single change, such as { is_default: true }
 * without touching name or spec.
 */
interface EnvironmentPatch {
  name?: string;
  description?: string;
  /** Makes a new version. */
  spec?: EnvironmentSpec;
  /** Of that version. */
  note?: string;
  is_default?: boolean;
  /** The content as it was when the changes began. */
  read?: Partial<Pick<CloudEnvironment, "name" | "description" | "spec">>;
}
/**
 * Sends the patch whole, "read" included. Nothing is compared on this side.
 */
export const updateEnvironment = (id: string, body: EnvironmentPatch) =>
  recordCall("update environment", pathOf(id), { method: "PATCH", body });

/**
 * An archived environment stays in the answer of listEnvironments, and restoreEnvironment brings
 * it back under the same id.
 */
export const archiveEnvironment = (id: string) => cloudRemoval("archive", pathOf(id));
export const restoreEnvironment = (id: string) =>
  recordCall("restore environment", pathOf(id, "/restore"), { method: "POST" });

export const listEnvironmentVersions = (id: string, signal?: AbortSignal) =>
  recordCall<EnvironmentVersion[]>("list versions", pathOf(id, "/versions"), { signal });

/** The earlier version becomes current again. */
export const rollbackEnvironment = (id: string, version: number) =>
  recordCall("rollback", pathOf(id, `/rollback/${version}`), { method: "POST" });

/**
 * The name travels in the body here, so it needs no encoding, while deleteEnvironmentSecret has to
 * put it into the path.
 */
export const saveEnvironmentSecret = (
  id: string,
  body: { name: string; value: string; build_only: boolean },
) => recordCall("save secret", pathOf(id, "/secrets"), { method: "PUT", body });

/**
 * Encoded because a name may hold characters that mean something in an address: "A/B" becomes
 * "A%2FB" and stays one segment, where a bare slash would lead to another path.
 */
const secretPath = (id: string, name: string) => pathOf(id, `/secrets/${encodeURIComponent(name)}`);
export const deleteEnvironmentSecret = (id: string, name: string) =>
  cloudRemoval("delete secret", secretPath(id, name));

/**
 * Shares its address with listEnvironmentBuilds; the method alone decides between starting and
 * listing. Without a kind it asks for an "image" build.
 */
export const startEnvironmentBuild = (id: string, kind: EnvironmentBuild["kind"] = "image") =>
  cloudCall("start build", pathOf(id, "/builds"), { method: "POST", body: { kind } });
export const listEnvironmentBuilds = (id: string, signal?: AbortSignal) =>
  cloudCall<EnvironmentBuild[]>("list builds", pathOf(id, "/builds"), { signal });

/**
 * A check whose result is the list of findings in the answer. An environment with findings is thus
 * still an answered call, not a thrown error.
 */
export const validateEnvironment = (id: string) =>
  cloudCall<{ findings: ValidationFinding[] }>("validate environment", pathOf(id, "/validate"), {
    method: "POST",
  });

export const readEnvironmentAudit = (id: string) =>
  cloudCall<EnvironmentAuditEntry[]>("read audit log", pathOf(id, "/audit"));

/**
 * One address both reads and starts the run. The default is GET, so a caller that only wants to
 * look can't start anything by leaving out the flag; "start" switches the method and the words for
 * a failure together.
 */
export const setupAgentRun = (id: string, start = false) =>
  cloudCall<SetupAgentRun>(start ? "start setup agent" : "read setup agent", pathOf(id, "/setup-agent"), {
    method: start ? "POST" : "GET",
  });

export const getGitHubAppStatus = (signal?: AbortSignal) =>
  cloudCall<GitHubAppStatus>("read GitHub App status", "/v1/github", { signal });
/**
 * The field keeps the server's spelling because the shorthand makes the parameter's name the key
 * in the body.
 */
export const linkGitHubInstallation = (installation_id: number) =>
  cloudCall("link installation", "/v1/github/installations", { method: "POST", body: { installation_id } });
/**
 * The id is a number, so it can go into the path without encoding.
 */
export const unlinkGitHubInstallation = (id: number) =>
  cloudRemoval("unlink", `/v1/github/installations/${id}`);

/**
 * Reading, connecting and disconnecting share one address that names no account, so none of them
 * takes an id.
 */
export const getCloudGitHubAccount = (signal?: AbortSignal) =>
  cloudCall<CloudGitHubAccount>("read GitHub account", "/v1/github/account", { signal });
/**
 * The token goes in the body and not in the address, and PUT sets the account at that address.
 */
export const connectCloudGitHubAccount = (token: string) =>
  cloudCall("connect GitHub", "/v1/github/account", { method: "PUT", body: { token } });
export const disconnectCloudGitHubAccount = () => cloudRemoval("disconnect GitHub", "/v1/github/account");
