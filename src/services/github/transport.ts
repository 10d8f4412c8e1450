/**
 * Requests that the page's own client can't make, because GitHub's sign-in and some hosts answer no other
 * origin: through the shell, or through curl where there is no shell.
 */
import { getDesktopBridge } from "../desktopBridge.ts";
import { exec } from "../orchestrator/workspace.ts";

const CURL = "$(command -v /usr/bin/curl 2>/dev/null || command -v curl)";
const USER_AGENT = "Tarnwick-Shell";
const NO_ANSWER = "GitHub API call failed";

const apiHeaders = (token: string) => ({
  Authorization: `token ${token}`,
  Accept: "application/vnd.github+json",
  "X-GitHub-Api-Version": "2022-11-28",
});

export interface GitHubReply {
  status: number;
  headers: Pick<Headers, "get">;
  text: string;
}

interface GitHubCall {
  method: string;
  url: string;
  headers: Record<string, string>;
  body?: string;
}

/** For the device sign-in. */
export const githubPost = (
  url: string,
  { headers, body }: { headers: Record<string, string>; body: string },
): Promise<GitHubReply> => send({ method: "POST", url, headers, body });

export const githubGet = (token: string, url: string): Promise<GitHubReply> =>
  send({ method: "GET", url, headers: apiHeaders(token) });

export function githubWrite(
  token: string,
  method: string,
  url: string,
  value: unknown,
): Promise<GitHubReply> {
  const headers = { ...apiHeaders(token), "Content-Type": "application/json" };
  return runCurl({ method, url, headers, body: JSON.stringify(value) });
}

async function send(call: GitHubCall): Promise<GitHubReply> {
  const shell = getDesktopBridge();
  if (!shell) return runCurl(call);
  const { method, url, headers, body } = call;
  const reply = await shell.fetch(url, { method, headers: { ...headers, "User-Agent": USER_AGENT }, body });
  if (reply.status === 0) throw new Error(NO_ANSWER);
  return { status: reply.status, headers: new Headers(reply.headers), text: reply.body };
}

export function parseJsonOrNull<T>(text: string): T | null {
  try {
    return JSON.parse(text.trim()) as T;
  } catch {
    return null;
  }
}

/** Everything goes in by standard input: arguments can be seen by every program on the computer. */
async function runCurl({ method, url, headers, body }: GitHubCall): Promise<GitHubReply> {
  const config: [key: string, value: string][] = [
    ["request", method],
    ["url", url],
    ...Object.entries(headers).map(([name, value]): [string, string] => ["header", `${name}: ${value}`]),
    ["user-agent", USER_AGENT],
    ...(body === undefined ? [] : [["data-raw", body] as [string, string]]),
  ];
  const lines = [
    ...config.map(([key, value]) => `${key} = "${escapeConfigValue(value)}"`),
    // The answer's status and headers tell what a refusal means.
    "include",
    // A renamed repository has moved.
    "location",
    "post301",
    "post302",
  ];
  const script = `${CURL} -sS -K - <<'TWCURLCFG'\n${lines.join("\n")}\nTWCURLCFG\n`;
  const { code, stdout, stderr } = await exec(script, "", "");
  if (code !== 0) throw new Error(`${stdout}${stderr}`.trim() || NO_ANSWER);
  return readAnswers(stdout ?? "");
}

const HEAD = /^HTTP\/\S+ (\d{3})[^\n]*\n((?:[^\r\n]+\r?\n)*)\r?\n/;

/** The last one: those before it lead there. */
function readAnswers(text: string): GitHubReply {
  const [head, status, lines = ""] = HEAD.exec(text) ?? [];
  if (!head) throw new Error(NO_ANSWER);
  const rest = text.slice(head.length);
  if (HEAD.test(rest)) return readAnswers(rest);
  const headers = new Headers();
  for (const line of lines.split(/\r?\n/).filter(Boolean)) {
    const colon = line.indexOf(":");
    headers.append(line.slice(0, colon), line.slice(colon + 1).trim());
  }
  return { status: Number(status), headers, text: rest };
}

const escapeConfigValue = (value: string) => value.replace(/[\r\n]/g, "").replace(/["\\]/g, "\\$&");
