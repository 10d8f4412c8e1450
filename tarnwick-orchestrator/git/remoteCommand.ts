/** Options with which git starts no program that the command names. */
const OPTIONS = new Set([
  ...["-q", "--quiet", "-v", "--verbose", "-n", "--dry-run", "--progress", "--no-progress", "--atomic"],
  ...["-a", "--all", "-p", "--prune", "-t", "--tags", "--no-tags", "--follow-tags", "--unshallow"],
  ...["-u", "--set-upstream", "-f", "--force", "--force-with-lease", "-d", "--delete", "--no-verify"],
  ...[
    "--rebase",
    "--no-rebase",
    "--ff",
    "--ff-only",
    "--no-ff",
    "--no-edit",
    "--autostash",
    "--no-autostash",
  ],
]);

/** No address and no folder: those could be anybody's. */
const REMOTE = /^\w[\w.-]*$/;
/** Branches and tags, also under another name there. */
const REF = /^\+?[\w./-]*(?::[\w./-]+)?$/;

/** Whether a line is one `git fetch`, `pull` or `push` of the folder's own remotes, and nothing else. */
export function isPlainRemoteGit(line: string): boolean {
  const [git, command = "", ...words] = line.trim().split(/ +/);
  if (git !== "git" || !["fetch", "pull", "push"].includes(command)) return false;
  const [remote = "origin", ...refs] = words.filter((word) => !OPTIONS.has(word));
  return REMOTE.test(remote) && refs.every((ref) => !ref.startsWith("-") && REF.test(ref));
}
