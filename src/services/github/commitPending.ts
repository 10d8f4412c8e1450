/** Commits the pending edits of a `github://` root to its branch. */
import { encodeBase64 } from "../../lib/base64.ts";
import { githubGraphql } from "./api.ts";
import { deleteGitHubFile, writeGitHubFile } from "./files.ts";
import { discardCommittedChanges, getPendingEdits, type PendingEdits } from "./pendingChanges.ts";
import { getBranchHeadSha, getDefaultBranch } from "./refs.ts";
import { type GitHubRootRef, makeGitHubRootUri, parseGitHubRootUri } from "./rootUri.ts";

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

/**
 * One commit when the branch still is where it was, else one for each file, onto whatever it holds by now.
 * Edits are given up only once GitHub has them.
 */
export async function commitPendingChanges(root: string, message: string): Promise<CommitResult> {
  const parts = parseGitHubRootUri(root);
  if (!parts) return { ok: false, error: "not a github:// root" };
  const edits = getPendingEdits(root);
  if (!edits.files.size && !edits.deletions.size) return { ok: false, error: "nothing to commit" };

  const [headline, ...rest] = message.split("\n");
  const request: CommitRequest = {
    root: parts,
    branch: await getDefaultBranch(parts.owner, parts.repo, parts.ref),
    headline: headline?.trim() || "Update files",
    body: rest.join("\n").trim(),
    edits,
  };
  const head = await getBranchHeadSha(root);
  const oid = head ? await commitAtOnce(request, head) : null;
  if (!oid) {
    try {
      await commitFileByFile(request);
    } catch (error) {
      return { ok: false, error: String(error) };
    }
  }
  discardCommittedChanges(root, edits);
  return oid ? { ok: true, oid } : { ok: true };
}

/** The new commit's id; null when GitHub refused, in whatever form. */
async function commitAtOnce(request: CommitRequest, expectedHeadOid: string): Promise<string | null> {
  const { root, branch, headline, body, edits } = request;
  const additions = [...edits.files].map(([path, content]) => ({ path, contents: encodeBase64(content) }));
  const deletions = [...edits.deletions].map((path) => ({ path }));
  const answer = await githubGraphql(COMMIT_MUTATION, {
    input: {
      branch: { repositoryNameWithOwner: `${root.owner}/${root.repo}`, branchName: branch },
      message: { headline, ...(body ? { body } : {}) },
      expectedHeadOid,
      fileChanges: {
        ...(additions.length ? { additions } : {}),
        ...(deletions.length ? { deletions } : {}),
      },
    },
  });
  const data = (answer as { data?: { createCommitOnBranch?: { commit?: { oid?: string } } } } | null)?.data;
  return data?.createCommitOnBranch?.commit?.oid ?? null;
}

async function commitFileByFile({ root, branch, headline, edits }: CommitRequest): Promise<void> {
  const target = makeGitHubRootUri(root.owner, root.repo, branch);
  for (const [path, content] of edits.files) await writeGitHubFile(target, path, content);
  for (const path of edits.deletions) await deleteGitHubFile(root, branch, path, headline);
}
