/** Where GitHub's pages and its API are, for the public service and for an Enterprise host. */
export const PUBLIC_GITHUB_HOST = "github.com";

/** Only a host on this very computer does without encryption. */
export const githubOrigin = (host: string): string =>
  `${/^(localhost|127\.0\.0\.1)(:\d+)?$/.test(host) ? "http" : "https"}://${host}`;

/** Companies whose data has to stay in a country have a part of the public service, under a name of their own. */
const isPublicService = (host: string) => host === PUBLIC_GITHUB_HOST || host.endsWith(".ghe.com");

export const githubApi = (host: string): string =>
  isPublicService(host) ? `https://api.${host}` : `${githubOrigin(host)}/api/v3`;

export const githubGraphql = (host: string): string =>
  isPublicService(host) ? `https://api.${host}/graphql` : `${githubOrigin(host)}/api/graphql`;

/** Where a GitHub App is installed. */
export const githubAppPage = (host: string, slug: string): string =>
  `${githubOrigin(host)}/${isPublicService(host) ? "apps" : "github-apps"}/${slug}/installations/new`;
