/** Files of a repository as GitHub serves them, without a clone. */
import { decodeBase64, encodeBase64 } from "../../lib/base64.ts";
import type { FileContent, TreeEntry } from "../../lib/orchestratorApi.ts";
import { isNotFound } from "../orchestrator/workspace.ts";
import { encodePath, githubError, githubFetch, repoPath } from "./api.ts";
import { downloadLfsObject, parseLfsPointer } from "./lfs.ts";
import { getShownCommit, resolveGitHubRef } from "./refs.ts";
import { type GitHubRootRef, requireGitHubRoot } from "./rootUri.ts";

/**
 * One shape serves both uses of the contents endpoint: listing a folder needs only `name` and
 * `type`, while reading a file also needs `size`, `encoding` and `content`.
 */
interface ContentsEntry {
  name: string;
  path: string;
  type: string;
  sha: string;
  size?: number;
  encoding?: string;
  content?: string;
}

const RAW = "application/vnd.github.raw+json";

/**
 * An empty path means the repository's top folder, and then no slash follows `contents`.
 */
const contentsPath = (root: GitHubRootRef, path: string) =>
  `${repoPath(root)}/contents${path ? `/${encodePath(path)}` : ""}`;
const contentsAt = (root: GitHubRootRef, path: string, ref: string) =>
  `${contentsPath(root, path)}?ref=${encodeURIComponent(ref)}`;

/** GitHub cuts a folder's contents there, without a word. */
const MAX_CONTENTS = 1000;

/** Folders first. */
export async function listGitHubTree(root: string, path = ""): Promise<TreeEntry[]> {
  const parts = requireGitHubRoot(root);
  const ref = await resolveGitHubRef(parts);
  const reply = await githubFetch(contentsAt(parts, path, ref));
  // A 404 for the top folder can also mean a repository without commits. Only then does
  // `getShownCommit` answer "", and the folder counts as empty. For a deeper path the 404 stays an
  // error.
  if (reply.status === 404 && !path && !(await getShownCommit(parts))) return [];
  if (!reply.ok) throw await githubError("listTree", reply);
  // GitHub answers an array for a folder but a single object for a file; `flat` makes a list of
  // either.
  const contents = [(await reply.json()) as ContentsEntry | ContentsEntry[]].flat();
  // With 999 entries the list is surely whole. With 1000 it may be whole or cut, which can't be
  // told from the reply, so the folder is read again as a git tree.
  const entries = contents.length < MAX_CONTENTS ? contents : await readWholeFolder(parts, path, ref);
  // Paths are built from the names because entries from `readWholeFolder` carry no full path. The
  // two sources also name folders differently: "dir" from contents, "tree" from git.
  return entries
    .map(({ name, type }) => ({
      name,
      path: path ? `${path}/${name}` : name,
      is_dir: type === "dir" || type === "tree",
    }))
    .sort((a, b) => Number(b.is_dir) - Number(a.is_dir) || a.name.localeCompare(b.name));
}

/**
 * `ref:path` is git's own notation for a folder in a commit, so "main:src" means `src` on `main`.
 * It is encoded as a whole to stay one segment of the address. The request isn't recursive, so
 * each `path` in the reply is a bare name.
 */
async function readWholeFolder(root: GitHubRootRef, path: string, ref: string) {
  const reply = await githubFetch(`${repoPath(root)}/git/trees/${encodeURIComponent(`${ref}:${path}`)}`);
  if (!reply.ok) throw await githubError("listTree", reply);
  const { tree } = (await reply.json()) as { tree: { path: string; type: string }[] };
  return tree.map(({ path: name, type }) => ({ name, type }));
}

/** GitHub itself cuts the list at 100,000 entries or 7 MB. */
export async function listGitHubFiles(root: string): Promise<{ paths: string[]; isCut: boolean }> {
  const parts = requireGitHubRoot(root);
  const commit = await getShownCommit(parts);
  if (!commit) return { paths: [], isCut: false };
  const reply = await githubFetch(`${repoPath(parts)}/git/trees/${commit}?recursive=1`);
  if (!reply.ok) throw await githubError("listFiles", reply);
  const { tree, truncated = false } = (await reply.json()) as {
    tree: { path: string; type: string }[];
    truncated?: boolean;
  };
  // Folders and submodules are left out. Symbolic links are blobs as well, so they stay in.
  return { paths: tree.flatMap(({ path, type }) => (type === "blob" ? path : [])), isCut: truncated };
}

/** The file as it was in a commit. */
export async function readGitHubFile(
  parts: GitHubRootRef,
  path: string,
  commit: string,
): Promise<FileContent & { isLfs: boolean }> {
  const address = contentsAt(parts, path, commit);
  const reply = await githubFetch(address);
  if (!reply.ok) throw await githubError("readFile", reply);
  const entry = (await reply.json()) as ContentsEntry;
  // A folder answers with an array, which has no `type`, so it is refused here too.
  if (!["file", "symlink"].includes(entry.type)) throw new Error(`readFile failed: ${path} is not a file.`);
  const text = decodeText(await contentBytes(entry, address), path);
  const pointer = parseLfsPointer(text);
  // When the download gives null, the text of the pointer is shown instead, with `isLfs` still
  // true. An object that is an empty text is kept, since `??` passes over null alone.
  const object = pointer && (await downloadLfsObject(parts.owner, parts.repo, pointer));
  return { path, content: object ?? text, isLfs: pointer !== null };
}

/** Null where the commit has no such file. */
export const readGitHubText = (root: GitHubRootRef, path: string, commit: string): Promise<string | null> =>
  readGitHubFile(root, path, commit).then(
    ({ content }) => content,
    (error: unknown) => {
      // Other failures are thrown on, so that an outage is not taken for a missing file.
      if (isNotFound(error)) return null;
      throw error;
    },
  );

/** Makes the first commit of an empty repository, and answers its id. */
export async function writeFirstGitHubFile(
  root: GitHubRootRef,
  path: string,
  text: string,
  message: string,
): Promise<string> {
  const body = { message, content: encodeBase64(text) };
  const reply = await githubFetch(contentsPath(root, path), { method: "PUT", body });
  if (!reply.ok) throw await githubError("writeFile", reply);
  return ((await reply.json()) as { commit: { sha: string } }).commit.sha;
}

/** From 1 MB on GitHub leaves the content out; it then has to be asked for by itself. */
async function contentBytes(entry: ContentsEntry, address: string): Promise<Uint8Array> {
  // An empty file has size 0 and needs no second request: missing content decodes to no bytes.
  if (entry.encoding === "base64" || !entry.size) return decodeBase64(entry.content ?? "");
  const reply = await githubFetch(address, { accept: RAW });
  if (!reply.ok) throw await githubError("readFile", reply);
  return new Uint8Array(await reply.arrayBuffer());
}

/** Anything but text would be damaged by the next save, so it isn't opened at all. */
function decodeText(bytes: Uint8Array, path: string): string {
  try {
    // `fatal` makes invalid bytes throw instead of turning into replacement characters.
    // `ignoreBOM` keeps a leading byte order mark in the text, so that a save doesn't lose it.
    const text = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
    // A NUL is valid UTF-8, so it has to be looked for separately; text with one falls through to
    // the error below.
    if (!text.includes("\0")) return text;
  } catch {
    // Not UTF-8.
  }
  throw new Error(`readFile failed: ${path} is not a text file.`);
}
