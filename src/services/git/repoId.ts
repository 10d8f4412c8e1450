/** Names a repository towards the cloud: host and path of its origin. */
import { hostOfFolder } from "../../lib/folderAddress.ts";
import { getGitHubHost } from "../github/host.ts";
import { parseGitHubRootUri } from "../github/rootUri.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";
import { withSshHost } from "./remotes.ts";
import { withoutSignIn } from "./remoteUrls.ts";
import { readGit } from "./run.ts";

const AZURE_SSH = /^git@ssh\.(dev\.azure\.com):v3\/([^/]+)\/([^/]+)\/(.+)$/;

function repoIdOfRemote(url: string): string {
  // A folder "x.git" may lie beside another one "x".
  if (url.startsWith("/")) return url;
  const [, azureHost, organization, project, repository] = AZURE_SSH.exec(url) ?? [];
  if (azureHost) return `${azureHost}/${organization}/${project}/_git/${repository}`;
  const plain = url.replace(/\.git$/, "");
  const [, host, path] = /git@([^:/]+):(.+)$/.exec(plain) ?? [];
  return host ? `${host}/${path}` : withoutSignIn(plain).replace(/^https?:\/\//i, "");
}

const readOrigin = async (root?: string): Promise<string | undefined> =>
  (await readGit("remote get-url origin", root).catch(() => null))?.trim();

/** Names the repository alike on all computers; null for a folder without an origin. */
export async function getOriginRepoId(root = getWorkspaceRoot()): Promise<string | null> {
  const shown = parseGitHubRootUri(root);
  if (shown) return `${getGitHubHost()}/${shown.owner}/${shown.repo}`;
  const url = await readOrigin(root);
  return url ? repoIdOfRemote(await withSshHost(url, root)) : null;
}

let cached: string | null = null;

/** The id under which a folder is remembered; its path when it has no origin. */
export async function repoIdOf(root: string): Promise<string | null> {
  const url = await readOrigin(root);
  return (url && repoIdOfRemote(url)) || root || null;
}

/**
 * The id under which the open folder is searched. Another computer could say that any repository lies there, so its
 * folders go by their own address.
 */
export async function refreshRepoId(): Promise<string | null> {
  const root = getWorkspaceRoot();
  cached = hostOfFolder(root) ? root : await repoIdOf(root);
  return cached;
}
export const getCachedRepoId = (): string | null => cached;
