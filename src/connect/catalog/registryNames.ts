/** What the names in the public MCP registry tell: "com.example/weather-mcp" is the weather server of example. */

/** Publishers of what others have made. */
const SKIPPED_NAMESPACES = new Set([
  "io.modelcontextprotocol.anonymous",
  "ai.smithery",
  "ai.klavis",
  "ai.waystation",
  "com.composio",
  "com.mcparmory",
  "com.pipedream",
  "com.pulsemcp",
  "dev.glama",
]);
/** Anybody's account at a code forge: says nothing about the vendor. */
const FORGE_NAMESPACES = ["io.github.", "io.gitlab.", "io.gitee."];
/**
 * Looked up only for the second label, where a country's domain has its generic part.
 */
const GENERIC_LABELS = new Set(["co", "com", "org", "net", "ac", "gov", "edu"]);

/** "weather" of the namespaces "com.weather" and "au.com.weather". */
function vendorOf(namespace: string): string | undefined {
  // Empty labels are dropped, so "com..." leaves just "com", has no vendor and ends up unlisted.
  const labels = namespace.split(".").filter(Boolean);
  return GENERIC_LABELS.has(labels[1] ?? "") ? labels[2] : labels[1];
}

/** The id under which the marketplace lists a server; null for one that it doesn't. */
export function registryServerId(registryName: string): string | null {
  const [namespace = "", ...rest] = registryName.split("/");
  // The skipped namespaces must match exactly, while the forges match by prefix, since the account
  // name follows.
  if (!namespace.includes(".") || SKIPPED_NAMESPACES.has(namespace)) return null;
  if (FORGE_NAMESPACES.some((prefix) => namespace.startsWith(prefix))) return null;
  const vendor = vendorOf(namespace)?.toLowerCase();
  if (!vendor || !/^[a-z0-9-]+$/.test(vendor)) return null;
  // The ending goes first: "mcp-server" then vanishes whole, whereas cutting the prefix first
  // would leave "server". "Weather-MCP-Server" becomes "weather", and "mcp_github_tools" becomes
  // "github-tools". Hyphens are trimmed after the replacement because that can put new ones at the
  // ends.
  const name = rest
    .join("/")
    .replace(/[-_]?mcp([-_]server)?$/i, "")
    .replace(/^mcp[-_]/i, "")
    .replace(/[^A-Za-z0-9-]+/g, "-")
    .replace(/^-+|-+$/g, "")
    .toLowerCase();
  // An empty name, or one equal to the vendor, gives the vendor alone: "com.example/mcp" is
  // "example". Ids aren't unique, as the top-level domain is lost: "com.a/x" and "org.a/x" both
  // give "a-x".
  return name && name !== vendor ? `${vendor}-${name}` : vendor;
}

/** The first whose words occur; "*" stands for any ending. */
const CATEGORY_WORDS = {
  Payments: "payment payments billing invoice invoices checkout checkouts subscription subscriptions",
  Analytics: "analytics metric metrics dashboard dashboards funnel funnels attribution",
  Observability: "observab* monitor* incident incidents tracing logs apm alert alerts",
  Security: "security vulnerab* compliance secret secrets audit audits threat threats",
  Infrastructure: "deploy* infrastructure kubernetes container containers cloud server servers hosting",
  Data: "database databases sql postgres warehouse warehouses query queries dataset datasets",
  Design: "design figma prototype prototypes canvas image images video videos",
  Documentation: "doc docs documentation knowledge\\sbase wiki",
  "Sales & Support": "crm sales support ticket tickets customer customers helpdesk",
  Marketing: "marketing campaign campaigns email newsletter newsletters seo ad ads",
  "Web & Search": "search scrap* crawl* brows* web",
  "AI & ML": "model models llm llms inference embedding embeddings agent agents ai",
  Automation: "workflow workflows automation zap trigger triggers integration integrations",
  Content: "cms content blog blogs publish* asset assets",
  Productivity: "task tasks project projects calendar calendars note notes todo todos productivity",
  "Developer Tools":
    "api apis sdk cli repository repositories git code codebase developer programmatic endpoint webhook ci/cd pipeline build package library framework runtime schema token oauth",
};

/**
 * Spaces separate alternatives and "*" becomes `\w*`, so "crm sales" turns into
 * `\b(?:crm|sales)\b`. A phrase needs `\\s` in place of its space, as in "knowledge\\sbase", or it
 * would fall apart into two words. The order of the keys is the order of precedence.
 */
const REGISTRY_CATEGORY_RULES = Object.entries(CATEGORY_WORDS).map(([category, words]) => ({
  category,
  pattern: new RegExp(`\\b(?:${words.replaceAll("*", "\\w*").replaceAll(" ", "|")})\\b`, "i"),
}));

/**
 * The sync passes the registry name along with the description, so parts of a name count too:
 * "com.x/y-server" is Infrastructure, since a hyphen is a word boundary. An entry for which this
 * gives null isn't offered.
 */
export const categorizeRegistryServer = (text: string): string | null =>
  REGISTRY_CATEGORY_RULES.find(({ pattern }) => pattern.test(text))?.category ?? null;
