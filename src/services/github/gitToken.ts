import { encodeBase64 } from "../../lib/base64.ts";
import { quoteShellArg } from "../git/run.ts";
import { getGitHubToken } from "./connection.ts";
import { githubWebBase } from "./host.ts";

/**
 * Put in front of a git command that talks to a remote: git then sends the token to the connected GitHub
 * host, and to no other. "" without a token, so that git uses the user's own credentials.
 */
export async function gitTokenPrefix(): Promise<string> {
  const token = await getGitHubToken();
  if (!token) return "";
  const settings = {
    GIT_CONFIG_COUNT: "2",
    GIT_CONFIG_KEY_0: quoteShellArg(`http.${githubWebBase()}/.extraheader`),
    GIT_CONFIG_VALUE_0: quoteShellArg(`AUTHORIZATION: basic ${encodeBase64(`x-access-token:${token}`)}`),
    // In place of the service's own, which says the same.
    GIT_CONFIG_KEY_1: "safe.bareRepository",
    GIT_CONFIG_VALUE_1: "explicit",
  };
  return Object.entries(settings)
    .map(([name, value]) => `${name}=${value} `)
    .join("");
}
