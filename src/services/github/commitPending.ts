/** Commits the pending edits of a `github://` root to its branch. */
import { encodeBase64 } from "../../lib/base64.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { GitHubRefused, githubGraphql, nullIfNotThere, readGitHub, repoPath } from "./api.ts";
import { readGitHubText, writeFirstGitHubFile } from "./files.ts";
import {
  discardCommittedChanges,
  getPendingEdits,
  type PendingEdit,
  type PendingEdits,
} from "./pendingChanges.ts";
import { placeEdits } from "./placeEdits.ts";
import { createGitHubBranch, getBranchHeadSha, getShownCommit, readGitHubRepository } from "./refs.ts";
import { type GitHubRootRef, parseGitHubRootUri } from "./rootUri.ts";

export type CommitResult = { ok: true; oid: string } | { ok: false; error: string };

interface CommitRequest {
  root: GitHubRootRef;
  /** The repository's present name. */
  fullName: string;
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
 * One commit, or none. A branch that has moved on from the commit that the user's texts go back to is left alone: whole
 * files would replace what others have written. Edits are given up only once GitHub has them. `newBranch` is for a branch
 * that takes changes by pull request only, or is gone.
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
    const { full_name, default_branch, permissions } = await readGitHubRepository(parts);
    const present = parts.ref || default_branch;
    // Empty before the first commit. Null: the branch is gone, but what the edits go back to isn't.
    const shown = await getShownCommit(parts).catch(nullIfNotThere);
    const [first] = edits.files.values();
    const head = newBranch ? (shown ?? first?.base ?? null) : shown && (await getBranchHeadSha(root));
    if (head === null) throw new Error(`There is no branch “${present}”. Commit to a new one.`);
    if (!head && newBranch)
      throw new Error("An empty repository takes its first commit on its own branch only.");
    const isMoved = head && [...edits.files.values()].some(({ base }) => base !== head);
    if (isMoved) throw new BranchMoved(BRANCH_MOVED);
    const request: CommitRequest = {
      root: parts,
      fullName: full_name,
      branch: newBranch ?? present,
      headline: headline?.trim() || "Update files",
      body: rest.join("\n").trim(),
      edits: head ? await placeEdits(parts, head, edits) : edits,
    };
    const commit = !head ? startRepository : newBranch ? commitToNewBranch : commitSurely;
    const oid = await commit(request, head).catch(tellMissingRight(permissions?.push));
    discardCommittedChanges(root, edits, oid);
    return { ok: true, oid };
  } catch (error) {
    const isClear = error instanceof GitHubRefused && error.refusal.kind !== "busy";
    return { ok: false, error: isClear ? error.reason : messageOf(error) };
  }
}

class BranchMoved extends Error {}

interface CommitAnswer {
  createCommitOnBranch: { commit: { oid: string } };
}

const UNKNOWN =
  "GitHub doesn't say whether it has made the commit. Try again in a while: nothing is committed twice.";

/**
 * An answer may get lost after GitHub has made the commit. The browser then asks once more by itself, and hears that the
 * branch has moved: by this very commit.
 */
async function commitSurely(request: CommitRequest, head: string): Promise<string> {
  try {
    return await commitAtOnce(request, head);
  } catch (error) {
    const isKnown = error instanceof GitHubRefused && error.refusal.kind !== "busy";
    if (isKnown) throw error;
    const made = await findOwnCommit(request, head).catch(() => {
      throw new Error(`${UNKNOWN} (${messageOf(error)})`);
    });
    if (made) return made;
    if (error instanceof BranchMoved) throw error;
    throw new Error(`GitHub is busy or can't be reached, so nothing was committed. (${messageOf(error)})`);
  }
}

async function commitToNewBranch(request: CommitRequest, head: string): Promise<string> {
  const { root, branch } = request;
  if (await createGitHubBranch(root, branch, head)) return commitSurely(request, head);
  // An earlier try may have made it, and only the answer got lost.
  const made = await findOwnCommit(request, head);
  if (!made) throw new Error(`There is a branch named ${branch} already.`);
  return made;
}

/** The branch's last commit, when it is the one that was asked for. */
async function findOwnCommit(request: CommitRequest, head: string): Promise<string | null> {
  const { root, branch, headline } = request;
  const path = `${repoPath(root)}/commits/${encodeURIComponent(branch)}`;
  const last = await readGitHub<LastCommit>(path);
  const mayBeOwn = last?.parents?.[0]?.sha === head && last.commit?.message?.split("\n")[0] === headline;
  return last?.sha && mayBeOwn && (await holdsEdits(request, last.sha)) ? last.sha : null;
}

async function holdsEdits({ root, edits }: CommitRequest, commit: string): Promise<boolean> {
  const wanted = [
    ...[...edits.files].map(([path, { text }]) => ({ path, text })),
    ...[...edits.deletions].map((path) => ({ path, text: null })),
  ];
  const found = await Promise.all(wanted.map(({ path }) => readGitHubText(root, path, commit)));
  return wanted.every(({ text }, at) => text === found[at]);
}

interface LastCommit {
  sha?: string;
  parents?: { sha?: string }[];
  commit?: { message?: string };
}

/** Answers the new commit's id. */
async function commitAtOnce(request: CommitRequest, expectedHeadOid: string): Promise<string> {
  const { fullName, branch, headline, body, edits } = request;
  const additions = [...edits.files].map(([path, { text }]) => ({ path, contents: encodeBase64(text) }));
  const deletions = [...edits.deletions].map((path) => ({ path }));
  const input = {
    branch: { repositoryNameWithOwner: fullName, branchName: branch },
    message: { headline, ...(body ? { body } : {}) },
    expectedHeadOid,
    fileChanges: {
      ...(additions.length ? { additions } : {}),
      ...(deletions.length ? { deletions } : {}),
    },
  };
  try {
    const answer = await githubGraphql<CommitAnswer>(COMMIT_MUTATION, { input });
    return answer.createCommitOnBranch.commit.oid;
  } catch (error) {
    const isMoved = error instanceof GitHubRefused && /expected branch to point to/i.test(error.said);
    throw isMoved ? new BranchMoved(BRANCH_MOVED) : error;
  }
}

/** To whoever may only read a repository, GitHub often says that there is none. */
const tellMissingRight = (canPush?: boolean) => (error: unknown) => {
  const isMissing = error instanceof GitHubRefused && /^(noRight|notThere)$/.test(error.refusal.kind);
  if (!isMissing) throw error;
  const reason = canPush
    ? "You may write to this repository, but your sign-in doesn't allow this change. Connect GitHub with one that does."
    : "You may not write to this repository. Propose your change from a fork.";
  throw new Error(`${reason} (${error.said})`);
};

type Edit = [path: string, edit: PendingEdit];

/** GitHub makes the first commit of one file only. */
async function startRepository(request: CommitRequest): Promise<string> {
  const { root, headline, body, edits } = request;
  const [[path, { text }], ...others] = [...edits.files] as [Edit, ...Edit[]];
  const first = await writeFirstGitHubFile(root, path, text, `${headline}\n\n${body}`.trim());
  if (others.length === 0) return first;
  return commitAtOnce({ ...request, edits: { ...edits, files: new Map(others) } }, first);
}
