/** Answers of the `gh` program that are JSON. */
import {
  type GithubRefusalBody,
  githubReason,
  readGithubRefusal,
  saysNothing,
} from "../../lib/githubRefusal.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { shareRunning } from "../../lib/recentAnswers.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";
import { ghLine, runLook, runQuery } from "./look.ts";
import { type GitActionResult, runAction } from "./run.ts";

/** Views ask for several lists at once. */
const pages = shareRunning((root) => runQuery("gh browse --no-browser", root));

/** What gh printed. Rejects with gh's own words when it fails: an outage must not look like an empty repository. */
export async function askGh(args: string, root?: string): Promise<string> {
  const page = args.startsWith("api ") && (await pages.get(root || getWorkspaceRoot()))?.trim();
  const line = page ? ghLine(args, quoteShellArg(page)) : ghLine(args);
  const { code, stdout, stderr } = await runLook(line, root);
  if (code === 0) return stdout ?? "";
  throw new Error((stderr ?? "").trim() || (stdout ?? "").trim() || "GitHub gave no answer.");
}

export async function askGhJson<T>(args: string, root?: string): Promise<T> {
  const [value] = parseJsonPages(await askGh(args, root));
  if (value === undefined) throw new Error("GitHub's answer can't be read.");
  return value as T;
}

/** null when there is no such thing; rejects when GitHub doesn't say. */
export const findGhJson = <T>(args: string, root?: string): Promise<T | null> =>
  askGhJson<T>(args, root).catch((error: unknown) => {
    if (saysNothing(readGithubRefusal({ status: 0, text: messageOf(error) }))) throw error;
    return null;
  });

/** A list that GitHub serves in pages: older versions of gh print one array after the other. */
export async function askGhPages<T>(path: string, root?: string): Promise<T[]> {
  const size = `${path.includes("?") ? "&" : "?"}per_page=100`;
  const pages = parseJsonPages(await askGh(`api --paginate ${quoteShellArg(path + size)}`, root));
  return pages.every(Array.isArray) ? (pages.flat() as T[]) : [];
}

/** GitHub's answer, or the page of an outage, before gh's own line. */
const ANSWER = /^(?:\{.*\}|<.*>)\s*(?=gh: )/s;

/**
 * Sends something through GitHub's interface. gh itself only names the kind of a refusal: the reason stands in the
 * answer. `input`: what the arguments "--input -" read.
 */
export async function sendByGh(args: string, root?: string, input = ""): Promise<GitActionResult> {
  const send = `${ghLine(`api ${args}`)} 2>&1`;
  const result = await runAction(`${send} <<'TWINPUT'\n${input}\nTWINPUT\n`, root);
  if (result.ok) return { ...result, output: "" };
  const [answer = ""] = ANSWER.exec(result.output) ?? [];
  const said = result.output.slice(answer.length);
  const [body = {}] = parseJsonPages(answer) as GithubRefusalBody[];
  const reason = githubReason(body) ?? "";
  return { ...result, output: said.includes(reason) ? said : `${reason}\n${said}` };
}

/** The JSON values that stand one after the other in a text; none when any of it isn't JSON. */
function parseJsonPages(text: string): unknown[] {
  const values: string[] = [];
  let depth = 0;
  let start = 0;
  for (const { 0: token, index } of text.matchAll(/"(?:[^"\\]+|\\.)*"|[[\]{}]/g)) {
    if (token === "[" || token === "{") depth += 1;
    else if (token === "]" || token === "}") depth -= 1;
    else continue;
    if (depth > 0) continue;
    values.push(text.slice(start, index + 1));
    start = index + 1;
  }
  try {
    return values.map((value) => JSON.parse(value) as unknown);
  } catch {
    return [];
  }
}

export const firstWebAddress = (output: string): string | undefined => /https?:\/\/\S+/.exec(output)?.[0];

/** " --label 'a' --label 'b'" for the names that aren't blank. */
export function repeatedFlag(flag: string, values: readonly string[] = []): string {
  return values
    .map((value) => value.trim())
    .filter(Boolean)
    .map((value) => ` ${flag} ${quoteShellArg(value)}`)
    .join("");
}
