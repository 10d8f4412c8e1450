/** Commits the pending edits of a `github://` root to its branch. */
import { encodeBase64 } from "../../lib/base64.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { githubGraphql, readGitHub, repoPath } from "./api.ts";
import { deleteGitHubFile, writeGitHubFile } from "./files.ts";
import { discardCommittedChanges, getPendingEdits, type PendingEdits } from "./pendingChanges.ts";
import { createGitHubBranch, getBranchHeadSha, getDefaultBranch } from "./refs.ts";
import { type GitHubRootRef, parseGitHubRootUri } from "./rootUri.ts";

export type CommitResult = { ok: true; oid?: string } | { ok: false; error: string };

interface CommitRequest {
  root: GitHubRootRef;
  branch: string;
  headline: string;
  body: string;
  edits: PendingEdits;
}

const COMMIT_MUTATION = `mutation ($input: CreateCommitOnBranchInput!) {
  createCommitOnBranch(input: $input) { commit { oid } }
}`;

const BRANCH_MOVED =
  "The branch has new commits, so nothing was committed. Reload to bring them into your edits, then commit again.";

/**
 * One commit, or where GitHub can't make it one for each file. A branch that has moved on from the commit that the
 * user's texts go back to is left alone: whole files would replace what others have written. Edits are given up only
 * once GitHub has them. `newBranch` is for a branch that takes changes by pull request only.
 */
export async function commitPendingChanges(
  root: string,
  message: string,
  newBranch?: string,
): Promise<CommitResult> {
  const parts = parseGitHubRootUri(root);
  if (!parts) return { ok: false, error: "not a github:// root" };
  const edits = getPendingEdits(root);
  if (!edits.files.size && !edits.deletions.size) return { ok: false, error: "nothing to commit" };

  const marked = [...edits.files].find(([, { inConflict }]) => inConflict)?.[0];
  if (marked)
    return { ok: false, error: `${marked} still has marks where somebody else changed the same lines.` };

  const [headline, ...rest] = message.split("\n");
  try {
    const request: CommitRequest = {
      root: parts,
      branch: newBranch ?? (await getDefaultBranch(parts.owner, parts.repo, parts.ref)),
      headline: headline?.trim() || "Update files",
      body: rest.join("\n").trim(),
      edits,
    };
    const head = await getBranchHeadSha(root);
    const isMoved = head && [...edits.files.values()].some(({ base }) => base !== head);
    if (isMoved) throw new BranchMoved(BRANCH_MOVED);
    if (head && newBranch) await createGitHubBranch(parts, newBranch, head);
    const oid = head ? await commitSurely(request, head) : null;
    discardCommittedChanges(root, edits, oid ?? (await commitFileByFile(request)));
    return oid ? { ok: true, oid } : { ok: true };
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}

class BranchMoved extends Error {}

interface GraphqlAnswer {
  data?: { createCommitOnBranch?: { commit?: { oid?: string } } };
  errors?: { type?: string; message?: string }[];
}

/** An answer may get lost after GitHub has made the commit. */
async function commitSurely(request: CommitRequest, head: string): Promise<string | null> {
  try {
    return await commitAtOnce(request, head);
  } catch (error) {
    if (error instanceof BranchMoved) throw error;
    const { root, branch, headline } = request;
    const path = `${repoPath(root)}/commits/${encodeURIComponent(branch)}`;
    const last = await readGitHub<LastCommit>(path).catch(() => null);
    const isOurs = last?.parents?.[0]?.sha === head && last.commit?.message?.split("\n")[0] === headline;
    if (last?.sha && isOurs) return last.sha;
    throw new Error(`GitHub is busy or can't be reached, so nothing was committed. (${messageOf(error)})`);
  }
}

interface LastCommit {
  sha?: string;
  parents?: { sha?: string }[];
  commit?: { message?: string };
}

/** The new commit's id; null when GitHub refused for another reason than that the branch has moved. */
async function commitAtOnce(request: CommitRequest, expectedHeadOid: string): Promise<string | null> {
  const { root, branch, headline, body, edits } = request;
  const additions = [...edits.files].map(([path, { text }]) => ({ path, contents: encodeBase64(text) }));
  const deletions = [...edits.deletions].map((path) => ({ path }));
  const { data, errors } = ((await githubGraphql(COMMIT_MUTATION, {
    input: {
      branch: { repositoryNameWithOwner: `${root.owner}/${root.repo}`, branchName: branch },
      message: { headline, ...(body ? { body } : {}) },
      expectedHeadOid,
      fileChanges: {
        ...(additions.length ? { additions } : {}),
        ...(deletions.length ? { deletions } : {}),
      },
    },
  })) ?? {}) as GraphqlAnswer;
  const isStale = errors?.some(
    ({ type, message = "" }) => type === "STALE_DATA" || /expected branch to point to/i.test(message),
  );
  if (isStale) throw new BranchMoved(BRANCH_MOVED);
  return data?.createCommitOnBranch?.commit?.oid ?? null;
}

/** Answers the last commit's id. */
async function commitFileByFile({ root, branch, headline, edits }: CommitRequest): Promise<string> {
  let commit = "";
  for (const [path, { text, base }] of edits.files)
    commit = await writeGitHubFile(root, branch, path, text, base);
  for (const path of edits.deletions) await deleteGitHubFile(root, branch, path, headline);
  return commit;
}
