/** Issues and people of the open repository, asked of the user's own `gh` and kept for a minute. */

import { clip } from "../../lib/format/clip.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { rememberFor } from "../../lib/recentAnswers.ts";
import { listAssignees } from "../../services/git/assignees.ts";
import { findGhJson } from "../../services/git/ghJson.ts";
import { listOpenIssues } from "../../services/git/issues.ts";
import { getWorkspaceRoot } from "../../services/workspace/index.ts";

interface GitHubIssue {
  number: number;
  title: string;
  /** In capitals. */
  state: string;
  url: string;
  author?: { login?: string };
  labels?: { name?: string }[];
  body?: string;
}
export interface GitHubUser {
  login: string;
  url: string;
  name?: string | null;
  bio?: string | null;
}

const KEPT_MS = 60_000;
/** Answers belong to the open folder, and to a word in it. */
function lookup<T>(ask: (word: string, root: string) => Promise<T>): (word?: string) => Promise<T> {
  // A null character can't occur in a path, so the split gives back exactly the root and the word.
  // The question takes its root from the key, and the answer thus belongs to the folder it is kept
  // under.
  const recent = rememberFor(KEPT_MS, (key) => {
    const [root = "", word = ""] = key.split("\0");
    return ask(word, root);
  });
  // The root is read at each call, so after a change of folder the old folder's answers are no
  // longer found.
  return (word = "") => recent.get(`${getWorkspaceRoot()}\0${word}`);
}

const FIELDS = "number,title,state,url,author,body";

/**
 * Called without a word, this keeps one answer per folder, as does the next one.
 */
export const knownAssignees = lookup((_, root) => listAssignees(root));
export const openIssues = lookup((_, root) => listOpenIssues(root));
/**
 * Asks for an issue, and for a pull request of that number when there is none. `Number` turns
 * "042" into 42 and other text into NaN, so the word itself never reaches the command.
 */
export const issueByNumber = lookup(
  async (number, root) =>
    (await findGhJson<GitHubIssue>(`issue view ${Number(number)} --json ${FIELDS},labels`, root)) ??
    findGhJson<GitHubIssue>(`pr view ${Number(number)} --json ${FIELDS}`, root),
);
/**
 * The login is encoded for the address and then quoted for the shell. The filter renames
 * `html_url`, so that the answer has the fields of `GitHubUser`.
 */
export const userByLogin = lookup((login, root) =>
  findGhJson<GitHubUser>(
    `api ${quoteShellArg(`users/${encodeURIComponent(login)}`)} --jq '{login, name, url: .html_url, bio}'`,
    root,
  ),
);

const HOVER_BODY = 280;

export function issueHover({
  number,
  title,
  state,
  url,
  author,
  labels = [],
  body = "",
}: GitHubIssue): string {
  // A label without a name becomes an empty list, which `flatMap` drops.
  const names = labels.flatMap(({ name }) => name || []);
  // The default above only replaces undefined; a body of null is caught here.
  const text = clip(body ?? "", HOVER_BODY, HOVER_BODY);
  // Missing parts are false or empty and get filtered out, so an issue without labels and body is
  // just the heading and the link.
  return [
    `**#${number} ${title}**  ·  ${state === "OPEN" ? "🟢 Open" : "🟣 Closed"}${author?.login ? `  ·  by @${author.login}` : ""}`,
    names.length > 0 && `Labels: ${names.join(", ")}`,
    text,
    `[Open on GitHub](${url})`,
  ]
    .filter(Boolean)
    .join("\n\n");
}

export const userHover = ({ login, url, name, bio }: GitHubUser): string =>
  `${name ? `**${name}** ` : ""}[@${login}](${url})${bio ? `\n\n${bio}` : ""}`;
