/** Where GitHub's pages and its API are, for the public service and for an Enterprise host. */
export const PUBLIC_GITHUB_HOST = "github.com";

/** Only a host on this very computer does without encryption. */
export const githubOrigin = (host: string): string =>
  `${/^(localhost|127\.0\.0\.1)(:\d+)?$/.test(host) ? "http" : "https"}://${host}`;

export const githubApi = (host: string): string =>
  host === PUBLIC_GITHUB_HOST ? `https://api.${host}` : `${githubOrigin(host)}/api/v3`;
