/**
 * Facts and addresses fixed when the application is built, the same for shell and UI.
 *
 * The shell computes them (desktop/buildSettings.ts) and hands them to its pages in a meta element, so
 * that a page never disagrees with the process that serves it.
 */
export interface BuildSettings {
  version: string;
  commit: string;
  /** ISO 8601 with milliseconds; "" for a build without a stamp. */
  buildTime: string;
  /** No trailing slash. */
  controlPlaneBase: string;
  /** Site with the sign-in, account and documentation pages; no trailing slash. */
  webAppBase: string;
  /**
   * Where the user's account is: the address of a team's server or of the cloud. "": on the control plane that this
   * application runs itself, whose port may change.
   */
  accountServer: string;
  downloadsBase: string;
  issuesUrl: string;
  /** Answers a search, given as "q", with a plain HTML page of results. */
  webSearchUrl: string;
  /** The public registry of MCP servers. */
  mcpRegistryUrl: string;
  /** Serves single files of public GitHub repositories. */
  rawFilesUrl: string;
  /** Client id of the GitHub App that users authorize; "" in a build without one. */
  githubOAuthClientId: string;
  /** That app's name in GitHub's addresses; "" likewise. */
  githubAppSlug: string;
  /** Author of commits that agents took part in. */
  agentEmail: string;
  copyright: string;
}

export const DEFAULT_BUILD_SETTINGS: BuildSettings = {
  version: "2.69.0",
  commit: "",
  buildTime: "",
  controlPlaneBase: "http://127.0.0.1:8200",
  webAppBase: "http://127.0.0.1:8200",
  accountServer: "",
  downloadsBase: "http://127.0.0.1:8200/downloads",
  issuesUrl: "http://127.0.0.1:8200/issues/new",
  webSearchUrl: "https://html.duckduckgo.com/html/",
  mcpRegistryUrl: "https://registry.modelcontextprotocol.io",
  rawFilesUrl: "https://raw.githubusercontent.com",
  githubOAuthClientId: "",
  githubAppSlug: "",
  agentEmail: "agent@ordivex.example",
  copyright: "Copyright © 2026 Ordivex",
};

export const BUILD_SETTINGS_META = "tarnwick-build";

/** In a page: what the shell put into the document, else the defaults. */
function readPageSettings(): BuildSettings {
  if (typeof document === "undefined") return DEFAULT_BUILD_SETTINGS;
  const content = document.querySelector(`meta[name="${BUILD_SETTINGS_META}"]`)?.getAttribute("content");
  if (!content) return DEFAULT_BUILD_SETTINGS;
  return { ...DEFAULT_BUILD_SETTINGS, ...(JSON.parse(content) as Partial<BuildSettings>) };
}

/** The UI's settings. Shell code uses desktop/buildSettings.ts instead. */
export const buildSettings: BuildSettings = readPageSettings();
