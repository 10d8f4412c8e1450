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

/** For the device sign-in. Status 0: no answer at all. */
export async function githubPost(
  url: string,
  { headers, body }: { headers: Record<string, string>; body: string },
): Promise<{ status: number; body: string }> {
  const shell = getDesktopBridge();
  if (shell) return shell.fetch(url, { method: "POST", headers, body });
  const { ok, output } = await runCurl({ method: "POST", url, headers, body });
  return { status: ok ? 200 : 0, body: output };
}

/** The reply's text, whatever its status: errors show in the parsed body. */
export async function githubGet(token: string, url: string): Promise<string> {
  const headers = apiHeaders(token);
  const shell = getDesktopBridge();
  if (!shell) return curlOutput({ method: "GET", url, headers });
  const reply = await shell.fetch(url, { headers: { ...headers, "User-Agent": USER_AGENT } });
  if (!reply.ok && reply.status === 0) throw new Error(NO_ANSWER);
  return reply.body;
}

export function githubWrite(token: string, method: string, url: string, value: unknown): Promise<string> {
  const headers = { ...apiHeaders(token), "Content-Type": "application/json" };
  return curlOutput({ method, url, headers, body: JSON.stringify(value) });
}

export function parseJsonOrNull<T>(text: string): T | null {
  try {
    return JSON.parse(text.trim()) as T;
  } catch {
    return null;
  }
}

interface CurlRequest {
  method: string;
  url: string;
  headers: Record<string, string>;
  body?: string;
}

async function curlOutput(request: CurlRequest): Promise<string> {
  const { ok, output } = await runCurl(request);
  if (!ok) throw new Error(output.trim() || NO_ANSWER);
  return output;
}

/** Everything goes in by standard input: arguments can be seen by every program on the computer. */
async function runCurl({ method, url, headers, body }: CurlRequest) {
  const config: [key: string, value: string][] = [
    ["request", method],
    ["url", url],
    ...Object.entries(headers).map(([name, value]): [string, string] => ["header", `${name}: ${value}`]),
    ["user-agent", USER_AGENT],
    ...(body === undefined ? [] : [["data-raw", body] as [string, string]]),
  ];
  const lines = [
    ...config.map(([key, value]) => `${key} = "${escapeConfigValue(value)}"`),
    // A renamed repository has moved.
    "location",
    "post301",
    "post302",
  ];
  const script = `${CURL} -sS -K - <<'TWCURLCFG'\n${lines.join("\n")}\nTWCURLCFG\n`;
  const { code, stdout, stderr } = await exec(script, "", "");
  return { ok: code === 0, output: code === 0 ? stdout : `${stdout}${stderr}` };
}

const escapeConfigValue = (value: string) => value.replace(/[\r\n]/g, "").replace(/["\\]/g, "\\$&");
