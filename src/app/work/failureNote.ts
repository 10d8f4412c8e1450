/*
 * Turns the output of git and gh into notes that can be shown to the user. For a failure, the text
 * is the output without gh's wrapping, and the advice comes from the first fitting row of a table,
 * or else from what GitHub's refusal is read as. For an action that worked, warningNote looks for
 * two warnings about work that may get lost. Both work on the output alone and keep no state
 * between calls.
 */
import { readGithubRefusal, refusalInWords } from "../../lib/githubRefusal.ts";

/** A failure in git's own words, with what helps where git's advice doesn't fit this window. */
export interface Note {
  /**
   * NoteLine announces “error” as an alert. Warnings after an action that worked use it too, so it
   * doesn't prove that the action failed.
   */
  kind: "info" | "error";
  text: string;
  /** What the user can do about it. */
  advice?: string;
  /** No news any more: it goes when the pointer does. */
  isPast?: boolean;
}

/**
 * Counted in characters from the end of the output, so the beginning of a long one is dropped.
 */
const MAX_LENGTH = 2000;

/**
 * The first row that matches wins, so a narrow pattern has to stand above a wider one. “[rejected]
 * v1.0 -> v1.0 (already exists)” fits the row about tags and the one about missing commits; the
 * other way round, the user would be told to sync. The patterns have no g flag: with it, test()
 * would remember its position and could miss the next output.
 */
const ADVICE: [RegExp, string][] = [
  // GitHub's own words come first: git adds to each of them that the remote can't be accessed.
  [
    /SAML SSO/,
    "The organization wants you to sign in with SSO first. Allow your token or SSH key for it in your settings on GitHub, then try again.",
  ],
  [
    /archived so it is read-only/,
    "Nothing can be pushed to an archived repository, until somebody who administers it takes it out of the archive.",
  ],
  [
    /GH001|exceeds GitHub's file size limit/,
    "Take the large file out of your commits, or store it with Git LFS.",
  ],
  [
    /Push cannot contain secrets/,
    "GitHub has found a key or password in your commits, and tells above where. Take it out of them, then push again.",
  ],
  [
    /GH006|GH013|protected branch hook declined|push declined due to repository rule violations/,
    "The repository has rules for this branch. Mostly they want a pull request: create a branch for your commits, and open one.",
  ],
  [
    /Permission to \S+ denied|Write access to repository not granted/,
    "You may not push there. When you open a pull request, you can choose to push to a fork of your own.",
  ],
  [/returned error: (?:429|5\d\d)/, "The remote has trouble at the moment. Try again in a while."],
  [
    /\[rejected\].*\(already exists\)/,
    "The remote has a tag of this name on another commit. Delete yours and create it under a new name.",
  ],
  [
    /\[rejected\]|fetch first|non-fast-forward/,
    "The remote has commits that are missing here. “Sync Changes” brings them in and then pushes.",
  ],
  [
    /no such ref was fetched/,
    "This branch is gone on the server, perhaps because it was merged. Switch to another one, or push it once more with “Sync Changes”.",
  ],
  [
    /Not possible to fast-forward/,
    "Both sides have new commits, and your git settings (pull.ff) don’t let a pull join them. Merge or rebase in the list of branches.",
  ],
  [
    /REMOTE HOST IDENTIFICATION HAS CHANGED/,
    "The remote shows another key than before. Ask who runs it whether that is right; then remove the old key with “ssh-keygen -R” and the host’s name.",
  ],
  [
    /Authentication failed|could not read (?:Username|Password)|Permission denied \(publickey|Repository not found/i,
    "git could not sign in to the remote. Connect GitHub, or check the remote’s address and your SSH key.",
  ],
  [
    /Could not resolve host|Connection (?:refused|timed out)|unable to access/i,
    "The remote can’t be reached. Check your connection and try again.",
  ],
  [
    /Applying autostash resulted in conflicts/,
    "All else is done, but your own changes don’t fit any more. They are kept under Stashes.",
  ],
  [
    /CONFLICT[\s\S]*The stash entry is kept/,
    "Resolve the files listed under conflicts. The stash is still there: drop it when you don’t need it any more. “Abort” goes back.",
  ],
  [
    /The stash brings new files that exist here already/,
    "Rename or delete them, then try again. If they are the same as those in the stash, and it holds nothing else, drop it.",
  ],
  [
    /merge commit cannot be cleanly created/,
    "Both branches have changed the same lines. Press “Checkout”, merge the other branch in the list of branches, and push.",
  ],
  [
    /CONFLICT|after resolving the conflicts|you have unmerged files|needs merge/i,
    "Resolve the files listed under conflicts. If “Continue” stands below them, press it then; “Abort” goes back.",
  ],
  [
    /untracked working tree files would be/,
    "git would write over files that are new here. Rename or delete them, then try again.",
  ],
  [
    /is a merge but no -m option/,
    "This commit only joins two branches, so there is no one change in it. Choose the commits that it has brought.",
  ],
  [/couldn't find remote ref/, "The server has no branch of this name yet. “Sync Changes” pushes yours."],
  [
    /would be overwritten by (?:checkout|merge)|commit (?:your changes or stash|or stash) them/i,
    "Commit your changes, or put them aside with “Stash changes”, and try again.",
  ],
  [/git waits until you trust this folder/, "If you know who made it, try again and say yes."],
  [
    /failed to sign the data|ssh_askpass: exec|incorrect passphrase supplied/,
    "git could not sign the commit. If your key has a passphrase, commit in a terminal: it is asked for there.",
  ],
  [
    /base branch policy prohibits the merge/,
    "Something that the branch asks for is missing, such as a review or a check. “Auto-merge” merges as soon as all is there.",
  ],
  [/gh: (?:command )?not found/, "Install the GitHub command-line tool “gh” and sign in with it."],
];

/** The `gh` program's words for what GitHub has answered, or that it didn't. */
const FROM_GH =
  /\bHTTP \d{3}\b|\bOK status code: \d{3}\b|\bGraphQL: |, Locations: \[|^(?:Get|Post|Patch|Put|Delete) "https?:|githubstatus\.com|please run:\s+gh auth login/m;
/** The whole page that GitHub shows in an outage, which `gh` quotes. */
const QUOTED_PAGE = / body: "(?:\\n|\s)*<.*/s;
/**
 * Keeps the message and drops the rest: “Message: Not allowed, Locations: []” becomes “Not
 * allowed”. The s flag lets a message run over several lines, and m ties the match to the start
 * and end of lines.
 */
const IN_GRAPHQL = /^Message: (.*?), Locations: \[.*?\]$/gms;

/**
 * The last resort for output that no row of ADVICE fits. The test for gh's words comes first, so
 * that other output isn't read as a refusal by GitHub.
 */
function adviceOnGithub(output: string): string | undefined {
  if (!FROM_GH.test(output)) return undefined;
  // There is only text here and no response with a status, so 0 is passed and the text has to
  // tell.
  const refusal = readGithubRefusal({ status: 0, text: output });
  // Being signed out is answered here and not by refusalInWords, as the way to sign in is a gh
  // command.
  if (refusal.kind === "signedOut") return "Sign in: run “gh auth login” in a terminal.";
  return refusalInWords(refusal) ?? undefined;
}

export function failureNote(output: string): Note {
  // The quoted page goes first, and with it all that follows, as the pattern runs to the end of
  // the output. Trimming comes last, because a GraphQL message may end in blank lines.
  const said = output.replace(QUOTED_PAGE, "").replace(IN_GRAPHQL, "$1").trim();
  // The end is kept. Output that is empty or blank, or nothing but a quoted page, gets the fixed
  // sentence, so the text is never empty.
  const text = said.slice(-MAX_LENGTH) || "git failed without saying why.";
  // Matched against the whole output, not the text: a reason that was cut off or taken out above
  // still leads to its advice.
  const advice = ADVICE.find(([pattern]) => pattern.test(output))?.[1] ?? adviceOnGithub(output);
  // Without advice the key is left out altogether, as spreading undefined adds nothing.
  return { kind: "error", text, ...(advice && { advice }) };
}

/**
 * Captures the list of commits between the blank line after the heading and the next blank line.
 */
const LEFT_BEHIND = /^Warning: you are leaving .*\n.*:\n\n([\s\S]+?)\n\n/m;
/**
 * The g flag is what matchAll needs, as several repositories can be added at once. It works on a
 * copy of the pattern, so no position is left over for the next call.
 */
const INNER_REPOSITORY = /^warning: adding embedded git repository: (.+)$/gm;

/** What git only mentions where an action has worked, though work may get lost by it. Null when there is nothing. */
export function warningNote(output: string): Note | null {
  // Commits without a branch come first: when both warnings are there, only this one is told.
  const commits = LEFT_BEHIND.exec(output)?.[1];
  if (commits) {
    // git lists the newest commit first, each as hash and subject. From “  a1b2c3 Fix typo” and
    // the rows below it this takes “a1b2c3”, and a branch on that commit holds the older ones it
    // builds on too.
    const [newest] = commits.trim().split(" ", 1);
    return {
      kind: "error",
      text: `No branch holds these commits any more:\n${commits}`,
      advice: `To keep them, run “git branch NAME ${newest}” in a terminal.`,
    };
  }
  // The comma skips the whole match and takes the captured path.
  const inner = Array.from(output.matchAll(INNER_REPOSITORY), ([, name]) => name);
  if (inner.length === 0) return null;
  return {
    kind: "error",
    text: `Staged as a reference only, without the files: ${inner.join(", ")}`,
    advice:
      "It is a git repository of its own. To commit its files, unstage it and delete the .git folder in it.",
  };
}
