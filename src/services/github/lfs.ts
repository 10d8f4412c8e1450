/** Files that git keeps outside the repository: what is stored is a pointer to them. */
import { cpFetch } from "../controlPlane/client.ts";
import { authorization, readGitHubBlob } from "./api.ts";
import { githubWebBase } from "./host.ts";
import type { GitHubRootRef } from "./rootUri.ts";

export interface LfsPointer {
  /** SHA-256 in hex. */
  oid: string;
  size: number;
}
interface BatchReply {
  objects?: { actions?: { download?: { href?: string; header?: Record<string, string> } } }[];
}

const LFS_TYPE = "application/vnd.git-lfs+json";

export function parseLfsPointer(text: string): LfsPointer | null {
  const oid = /^oid sha256:([0-9a-f]{64})$/m.exec(text)?.[1];
  const size = /^size (\d+)$/m.exec(text)?.[1];
  const isPointer = /^version https:\/\/git-lfs\.github\.com\/spec\/v1/m.test(text);
  return isPointer && oid && size ? { oid, size: Number(size) } : null;
}

/** A commit from here would put the text itself into the repository, in place of its pointer. */
export const keptByLfs = (path: string): Error =>
  new Error(
    `${path} is kept by Git LFS, so it can't be changed from here. Clone the repository, and change it there.`,
  );

const SHORTEST_POINTER = 126;
const LONGEST_POINTER = 1024;

/** `file`: as it is in the repository. */
export async function isLfsFile(root: GitHubRootRef, file: { sha: string; size?: number }): Promise<boolean> {
  const { size = 0 } = file;
  if (size < SHORTEST_POINTER || size > LONGEST_POINTER) return false;
  return parseLfsPointer(await readGitHubBlob(root, file.sha)) !== null;
}

/** null when it can't be had, or is no text. */
export async function downloadLfsObject(
  owner: string,
  repo: string,
  { oid, size }: LfsPointer,
): Promise<string | null> {
  try {
    const batch = await cpFetch(`${githubWebBase()}/${owner}/${repo}.git/info/lfs/objects/batch`, {
      method: "POST",
      headers: { Accept: LFS_TYPE, "Content-Type": LFS_TYPE, ...(await authorization()) },
      body: JSON.stringify({ operation: "download", transfers: ["basic"], objects: [{ oid, size }] }),
    });
    if (!batch.ok) return null;
    const href = ((await batch.json()) as BatchReply).objects?.[0]?.actions?.download?.href;
    const reply = href ? await cpFetch(href) : null;
    const text = reply?.ok ? await reply.text() : null;
    return text === null || /[\0\uFFFD]/.test(text) ? null : text;
  } catch {
    return null;
  }
}
