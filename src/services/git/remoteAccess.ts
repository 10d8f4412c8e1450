import { encodeBase64 } from "../../lib/base64.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { controlPlaneToken } from "../account.ts";
import { controlPlaneBase } from "../controlPlane/client.ts";
import { getGitHubToken } from "../github/connection.ts";
import { githubWebBase } from "../github/host.ts";

/** A host that shows itself for the first time is taken, unless the user has set up another way to call ssh. */
const KNOW_NEW_HOSTS = `[ -n "$GIT_SSH_COMMAND$GIT_SSH$(git config core.sshCommand)" ] || export GIT_SSH_COMMAND='ssh -o StrictHostKeyChecking=accept-new'; `;

const headerFor = (address: string, user: string, token: string | null) =>
  token ? [[`http.${address}/.extraheader`, `AUTHORIZATION: basic ${encodeBase64(`${user}:${token}`)}`]] : [];

/**
 * Put in front of a git command that talks to a remote. For this command alone, git sends the GitHub token to the
 * connected GitHub host and the account's token to the repositories of the control plane; to all others it goes
 * with the user's own credentials.
 */
export async function remoteAccess(): Promise<string> {
  const settings = [
    // In place of the service's own, which says the same.
    ["safe.bareRepository", "explicit"],
    ...headerFor(githubWebBase(), "x-access-token", await getGitHubToken()),
    ...headerFor(`${controlPlaneBase()}/v1/core/git`, "tarnwick", controlPlaneToken()),
  ];
  const variables = settings.flatMap(([name = "", value = ""], index) => [
    `GIT_CONFIG_KEY_${index}=${quoteShellArg(name)}`,
    `GIT_CONFIG_VALUE_${index}=${quoteShellArg(value)}`,
  ]);
  return `${KNOW_NEW_HOSTS}${[`GIT_CONFIG_COUNT=${settings.length}`, ...variables].join(" ")} `;
}
