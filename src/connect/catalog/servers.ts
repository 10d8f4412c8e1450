/** MCP servers that the makers of well-known services run or publish themselves. */
import type { McpServerDef } from "../../services/mcp/index.ts";
import type { MarketplaceItem } from "./types.ts";

type Category =
  | "AI & ML"
  | "Analytics"
  | "Automation"
  | "Content"
  | "Data"
  | "Design"
  | "Developer Tools"
  | "Documentation"
  | "Infrastructure"
  | "Marketing"
  | "Observability"
  | "Payments"
  | "Productivity"
  | "Sales & Support"
  | "Security"
  | "Web & Search";

type Row = [id: string, name: string, category: Category, description: string, def: string | McpServerDef];

const secret = (name: string) => `$\{secret:${name}}`;
const secrets = (...names: string[]) => ({
  env: Object.fromEntries(names.map((name) => [name, secret(name)])),
});
const npx = (...args: string[]): McpServerDef => ({ command: "npx", args: ["-y", ...args] });
const uvx = (...args: string[]): McpServerDef => ({ command: "uvx", args });

const CLOUDFLARE: [id: string, name: string, category: Category, host: string, description: string][] = [
  ["ai-gateway", "AI Gateway", "AI & ML", "ai-gateway", "Logs of model calls, with prompts and answers."],
  ["autorag", "AutoRAG", "AI & ML", "autorag", "Search in the documents of your AutoRAGs."],
  ["bindings", "Workers Bindings", "Infrastructure", "bindings", "Storage, AI and compute for Workers."],
  ["browser", "Browser Rendering", "Web & Search", "browser", "Web pages as Markdown and screenshots."],
  ["builds", "Workers Builds", "Infrastructure", "builds", "Builds of your Workers and why they fail."],
  ["casb", "CASB", "Security", "casb", "Misconfigurations in the SaaS applications you use."],
  ["containers", "Sandbox Containers", "Infrastructure", "containers", "A sandbox to run code in."],
  ["dex", "Digital Experience", "Observability", "dex", "How your applications reach your people."],
  ["dns-analytics", "DNS Analytics", "Analytics", "dns-analytics", "DNS reports and set-up advice."],
  ["docs", "Documentation", "Documentation", "docs", "The current reference of every product."],
  ["graphql", "GraphQL Analytics", "Analytics", "graphql", "Traffic and security figures of your zones."],
  ["logpush", "Logpush", "Observability", "logs", "The health of your Logpush jobs."],
  ["observability", "Workers Observability", "Observability", "observability", "Logs and errors of Workers."],
  ["radar", "Radar", "Web & Search", "radar", "Internet traffic, trends and scans of addresses."],
];

/** One package serves them all, with an OAuth client that the user makes in the Google Cloud console. */
const GOOGLE: [id: string, name: string, tools: string, description: string][] = [
  ["calendar", "Calendar", "calendar", "Events, free times and invitations."],
  ["chat", "Chat", "chat", "Spaces and messages."],
  ["drive", "Drive", "drive", "Find, read and share files."],
  ["gmail", "Gmail", "gmail", "Search, read, label and write e-mails."],
  ["people", "Contacts", "contacts", "Look up and keep contacts."],
];

const ROWS: Row[] = [
  [
    "airtable",
    "Airtable",
    "Data",
    "Read and change bases, tables and records.",
    "https://mcp.airtable.com/mcp",
  ],
  [
    "amplitude",
    "Amplitude",
    "Analytics",
    "Charts, cohorts and experiments.",
    "https://mcp.amplitude.com/mcp",
  ],
  ["apify", "Apify", "Web & Search", "Thousands of ready-made web scrapers.", "https://mcp.apify.com"],
  ["asana", "Asana", "Productivity", "Tasks, projects and goals.", "https://mcp.asana.com/v2/mcp"],
  [
    "astro",
    "Astro Docs",
    "Documentation",
    "The current Astro documentation.",
    "https://mcp.docs.astro.build/mcp",
  ],
  [
    "auth0",
    "Auth0",
    "Security",
    "Applications, APIs, actions and logs of your tenant.",
    npx("@auth0/auth0-mcp-server", "run"),
  ],
  ["axiom", "Axiom", "Observability", "Query logs, traces and events.", "https://mcp.axiom.co/mcp"],
  [
    "bitrise",
    "Bitrise",
    "Developer Tools",
    "Builds, workflows and artifacts of your apps.",
    { url: "https://mcp.bitrise.io", headers: { Authorization: `Bearer ${secret("BITRISE_TOKEN")}` } },
  ],
  [
    "blockscout",
    "Blockscout",
    "Data",
    "Balances, tokens and contracts on many chains.",
    "https://mcp.blockscout.com/mcp",
  ],
  ["box", "Box", "Content", "Find and read the files in your Box.", "https://mcp.box.com"],
  [
    "bright-data",
    "Bright Data",
    "Web & Search",
    "Search and read the public web.",
    { ...npx("@brightdata/mcp"), ...secrets("API_TOKEN") },
  ],
  [
    "browserbase",
    "Browserbase",
    "Web & Search",
    "Drive a browser in the cloud.",
    "https://mcp.browserbase.com/mcp",
  ],
  [
    "buildkite",
    "Buildkite",
    "Developer Tools",
    "Pipelines, builds and their logs.",
    "https://mcp.buildkite.com/mcp",
  ],
  [
    "cal-com",
    "Cal.com",
    "Productivity",
    "Event types, bookings and schedules.",
    { ...npx("@calcom/cal-mcp"), ...secrets("CAL_API_KEY") },
  ],
  ["canva", "Canva", "Design", "Find, make and export designs.", "https://mcp.canva.com/mcp"],
  [
    "circleci",
    "CircleCI",
    "Developer Tools",
    "Failing builds, flaky tests and pipelines.",
    { ...npx("@circleci/mcp-server-circleci"), ...secrets("CIRCLECI_TOKEN") },
  ],
  ["clerk", "Clerk", "Documentation", "SDK snippets and patterns for sign-in.", "https://mcp.clerk.com/mcp"],
  ["clickup", "ClickUp", "Productivity", "Tasks, documents and time.", "https://mcp.clickup.com/mcp"],
  ["close", "Close", "Sales & Support", "Leads, opportunities and calls.", "https://mcp.close.com/mcp"],
  [
    "contentful",
    "Contentful",
    "Content",
    "Content types, entries and assets.",
    "https://mcp.contentful.com/mcp",
  ],
  [
    "context7",
    "Context7",
    "Documentation",
    "Current documentation of libraries, by version.",
    "https://mcp.context7.com/mcp",
  ],
  [
    "customer-io",
    "Customer.io",
    "Marketing",
    "People, segments and campaigns.",
    "https://mcp.customer.io/mcp",
  ],
  [
    "cypress-cloud",
    "Cypress Cloud",
    "Developer Tools",
    "Test runs, failures and flaky tests.",
    "https://mcp.cypress.io/mcp",
  ],
  [
    "datadog",
    "Datadog",
    "Observability",
    "Logs, metrics, traces and incidents.",
    "https://mcp.datadoghq.com/api/unstable/mcp-server/mcp",
  ],
  [
    "deepwiki",
    "DeepWiki",
    "Documentation",
    "Questions about public GitHub repositories.",
    "https://mcp.deepwiki.com/mcp",
  ],
  [
    "devcycle",
    "DevCycle",
    "Developer Tools",
    "Feature flags and their variations.",
    "https://mcp.devcycle.com/mcp",
  ],
  [
    "devexpress-docs",
    "DevExpress Docs",
    "Documentation",
    "The documentation of DevExpress components.",
    "https://api.devexpress.com/mcp/docs",
  ],
  [
    "docker",
    "Docker",
    "Infrastructure",
    "The servers of your Docker MCP toolkit, in containers.",
    { command: "docker", args: ["mcp", "gateway", "run"] },
  ],
  ["dropbox", "Dropbox", "Content", "Find and read your files.", "https://mcp.dropbox.com/mcp"],
  [
    "egnyte",
    "Egnyte",
    "Content",
    "Search and ask about your documents.",
    "https://mcp-server.egnyte.com/mcp",
  ],
  ["exa", "Exa", "Web & Search", "Search the web and code for agents.", "https://mcp.exa.ai/mcp"],
  [
    "figma",
    "Figma",
    "Design",
    "Designs, variables and components as context for code.",
    "https://mcp.figma.com/mcp",
  ],
  [
    "firecrawl",
    "Firecrawl",
    "Web & Search",
    "Search, scrape and crawl web sites.",
    { ...npx("firecrawl-mcp"), ...secrets("FIRECRAWL_API_KEY") },
  ],
  [
    "fireflies",
    "Fireflies",
    "Productivity",
    "Transcripts and summaries of meetings.",
    "https://api.fireflies.ai/mcp",
  ],
  [
    "getguru",
    "Guru",
    "Documentation",
    "Answers and cards of your company's knowledge.",
    "https://mcp.api.getguru.com/mcp",
  ],
  [
    "github",
    "GitHub",
    "Developer Tools",
    "Repositories, issues, pull requests and Actions.",
    {
      type: "http",
      url: "https://api.githubcopilot.com/mcp/",
      headers: { Authorization: `Bearer ${secret("GITHUB_TOKEN")}` },
    },
  ],
  [
    "gitlab",
    "GitLab",
    "Developer Tools",
    "Projects, issues, merge requests and pipelines.",
    "https://gitlab.com/api/v4/mcp",
  ],
  [
    "glean",
    "Glean",
    "Web & Search",
    "Search everything that your company knows.",
    { type: "http", url: `https://${secret("GLEAN_HOST")}/mcp/${secret("GLEAN_SERVER_NAME")}` },
  ],
  [
    "googleapis",
    "Google Cloud",
    "Infrastructure",
    "Google Cloud through the gcloud command that is signed in on this machine.",
    npx("@google-cloud/gcloud-mcp"),
  ],
  [
    "grafana",
    "Grafana",
    "Observability",
    "Dashboards, alerts and their data sources.",
    { ...uvx("mcp-grafana"), ...secrets("GRAFANA_URL", "GRAFANA_SERVICE_ACCOUNT_TOKEN") },
  ],
  [
    "heroku",
    "Heroku",
    "Infrastructure",
    "Apps, add-ons, dynos and logs.",
    { ...npx("@heroku/mcp-server"), ...secrets("HEROKU_API_KEY") },
  ],
  [
    "honeycomb",
    "Honeycomb",
    "Observability",
    "Query traces, boards and SLOs.",
    "https://mcp.honeycomb.io/mcp",
  ],
  [
    "hubspot",
    "HubSpot",
    "Sales & Support",
    "Contacts, companies, deals and tickets.",
    "https://mcp.hubspot.com",
  ],
  [
    "hugging-face",
    "Hugging Face",
    "AI & ML",
    "Models, datasets, papers and Spaces.",
    "https://huggingface.co/mcp",
  ],
  ["intercom", "Intercom", "Sales & Support", "Conversations and contacts.", "https://mcp.intercom.com/mcp"],
  [
    "jam",
    "Jam",
    "Developer Tools",
    "Bug reports with video, console and network.",
    "https://mcp.jam.dev/mcp",
  ],
  [
    "kagi",
    "Kagi",
    "Web & Search",
    "Search the web and summarise pages.",
    { ...uvx("kagimcp"), ...secrets("KAGI_API_KEY") },
  ],
  ["linear", "Linear", "Productivity", "Issues, projects and cycles.", "https://mcp.linear.app/mcp"],
  ["lucid", "Lucid", "Design", "Find, read and make diagrams.", "https://mcp.lucid.app/mcp"],
  ["make", "Make", "Automation", "Run your scenarios as tools.", "https://mcp.make.com"],
  [
    "mercury",
    "Mercury",
    "Payments",
    "Accounts, transactions and recipients, to read.",
    "https://mcp.mercury.com/mcp",
  ],
  [
    "microsoft-azure",
    "Azure",
    "Infrastructure",
    "Resources, storage, databases and logs, with your Azure sign-in.",
    npx("@azure/mcp@latest", "server", "start"),
  ],
  [
    "microsoft-fabric",
    "Microsoft Fabric",
    "Data",
    "APIs, item definitions and good practice of Fabric.",
    npx("@microsoft/fabric-mcp@latest", "server", "start"),
  ],
  [
    "microsoft-learn",
    "Microsoft Learn",
    "Documentation",
    "The official documentation and code samples.",
    "https://learn.microsoft.com/api/mcp",
  ],
  [
    "microsoft-sentinel-data-exploration",
    "Microsoft Sentinel",
    "Security",
    "Search and analyse the data of your security lake.",
    "https://sentinel.microsoft.com/mcp/data-exploration",
  ],
  [
    "microsoft-workiq-m365copilot",
    "Microsoft Work IQ",
    "Productivity",
    "Mails, meetings, documents and chats of Microsoft 365.",
    npx("@microsoft/workiq", "mcp"),
  ],
  ["mixpanel", "Mixpanel", "Analytics", "Events, funnels and retention.", "https://mcp.mixpanel.com/mcp"],
  [
    "mongodb",
    "MongoDB",
    "Data",
    "Query and manage databases and Atlas clusters.",
    { ...npx("mongodb-mcp-server"), ...secrets("MDB_MCP_CONNECTION_STRING") },
  ],
  ["mux", "Mux", "Content", "Video assets, streams and their figures.", "https://mcp.mux.com"],
  ["neon", "Neon", "Data", "Postgres projects, branches and queries.", "https://mcp.neon.tech/mcp"],
  [
    "netlify",
    "Netlify",
    "Infrastructure",
    "Make, deploy and manage sites.",
    "https://netlify-mcp.netlify.app/mcp",
  ],
  [
    "new-relic",
    "New Relic",
    "Observability",
    "Queries, alerts, errors and dashboards.",
    "https://mcp.newrelic.com/mcp/",
  ],
  [
    "notion",
    "Notion",
    "Productivity",
    "Find, read and write pages and databases.",
    "https://mcp.notion.com/mcp",
  ],
  [
    "onkernel-kernel",
    "Kernel",
    "Web & Search",
    "Browsers in the cloud for agents.",
    "https://mcp.onkernel.com/mcp",
  ],
  [
    "oxylabs",
    "Oxylabs",
    "Web & Search",
    "Read web pages and search results.",
    { ...uvx("oxylabs-mcp"), ...secrets("OXYLABS_USERNAME", "OXYLABS_PASSWORD") },
  ],
  [
    "pagerduty",
    "PagerDuty",
    "Observability",
    "Incidents, services and who is on call.",
    "https://mcp.pagerduty.com/mcp",
  ],
  [
    "paypal",
    "PayPal",
    "Payments",
    "Invoices, orders, disputes and subscriptions.",
    { type: "sse", url: "https://mcp.paypal.com/sse" },
  ],
  [
    "perplexity",
    "Perplexity",
    "Web & Search",
    "Answers and research from the live web.",
    { ...npx("@perplexity-ai/mcp-server"), ...secrets("PERPLEXITY_API_KEY") },
  ],
  [
    "playwright",
    "Playwright",
    "Developer Tools",
    "Drive a browser on this computer, to test and look.",
    npx("@playwright/mcp@latest"),
  ],
  ["posthog", "PostHog", "Analytics", "Insights, feature flags and errors.", "https://mcp.posthog.com/mcp"],
  [
    "postman",
    "Postman",
    "Developer Tools",
    "Collections, environments and API definitions.",
    {
      type: "http",
      url: "https://mcp.postman.com/mcp",
      headers: { Authorization: `Bearer ${secret("POSTMAN_API_KEY")}` },
    },
  ],
  ["prisma", "Prisma", "Data", "Make and manage Prisma Postgres databases.", "https://mcp.prisma.io/mcp"],
  [
    "qdrant",
    "Qdrant",
    "Data",
    "Keep and find memories in a vector database.",
    { ...uvx("mcp-server-qdrant"), ...secrets("QDRANT_URL", "QDRANT_API_KEY", "COLLECTION_NAME") },
  ],
  ["railway", "Railway", "Infrastructure", "Projects, deployments and logs.", "https://mcp.railway.com"],
  ["ramp", "Ramp", "Payments", "Spending, bills and cards.", "https://ramp-mcp-remote.ramp.com/mcp"],
  [
    "render",
    "Render",
    "Infrastructure",
    "Services, databases, logs and metrics.",
    {
      type: "http",
      url: "https://mcp.render.com/mcp",
      headers: { Authorization: `Bearer ${secret("RENDER_API_KEY")}` },
    },
  ],
  [
    "replicate",
    "Replicate",
    "AI & ML",
    "Find and run models.",
    { type: "sse", url: "https://mcp.replicate.com/sse" },
  ],
  [
    "resend",
    "Resend",
    "Marketing",
    "Send e-mail and manage domains and audiences.",
    { ...npx("resend-mcp"), ...secrets("RESEND_API_KEY") },
  ],
  ["sanity", "Sanity", "Content", "Schemas, documents and releases.", "https://mcp.sanity.io"],
  [
    "scalekit",
    "Scalekit",
    "Security",
    "Organisations, connections and sign-ins of your application.",
    "https://mcp.scalekit.com",
  ],
  ["semgrep", "Semgrep", "Security", "Scan code for security problems.", "https://mcp.semgrep.ai/mcp"],
  ["sentry", "Sentry", "Observability", "Errors, traces and releases.", "https://mcp.sentry.dev/mcp"],
  [
    "shortcut",
    "Shortcut",
    "Productivity",
    "Stories, epics and iterations.",
    { ...npx("@shortcut/mcp@latest"), ...secrets("SHORTCUT_API_TOKEN") },
  ],
  [
    "slack",
    "Slack",
    "Productivity",
    "Search and write messages, read channels.",
    "https://mcp.slack.com/mcp",
  ],
  [
    "smartbear",
    "SmartBear",
    "Developer Tools",
    "Errors in BugSnag, and more with the keys of other SmartBear products.",
    { ...npx("@smartbear/mcp@latest"), ...secrets("BUGSNAG_AUTH_TOKEN") },
  ],
  [
    "snyk",
    "Snyk",
    "Security",
    "Find weak dependencies, code and containers.",
    npx("snyk@latest", "mcp", "-t", "stdio"),
  ],
  [
    "sonatype-dependency-management",
    "Sonatype",
    "Security",
    "Safe versions, licenses and known weaknesses of packages.",
    "https://mcp.guide.sonatype.com/mcp",
  ],
  [
    "square",
    "Square",
    "Payments",
    "Payments, orders, catalog and customers.",
    { type: "sse", url: "https://mcp.squareup.com/sse" },
  ],
  ["statsig", "Statsig", "Analytics", "Feature gates and experiments.", "https://api.statsig.com/v1/mcp"],
  [
    "stripe",
    "Stripe",
    "Payments",
    "Customers, invoices, payments and documentation.",
    "https://mcp.stripe.com",
  ],
  ["supabase", "Supabase", "Data", "Projects, tables, queries and logs.", "https://mcp.supabase.com/mcp"],
  [
    "svelte",
    "Svelte",
    "Documentation",
    "Documentation and checks for Svelte code.",
    "https://mcp.svelte.dev/mcp",
  ],
  ["teamwork", "Teamwork.com", "Productivity", "Projects, tasks and time.", "https://mcp.ai.teamwork.com"],
  [
    "thousandeyes",
    "ThousandEyes",
    "Observability",
    "Network tests, outages and alerts.",
    "https://api.thousandeyes.com/mcp",
  ],
  ["todoist", "Todoist", "Productivity", "Tasks and projects.", "https://ai.todoist.net/mcp"],
  [
    "vanta",
    "Vanta",
    "Security",
    "Compliance tests, controls and what is missing.",
    "https://mcp.vanta.com/mcp",
  ],
  [
    "vercel",
    "Vercel",
    "Infrastructure",
    "Projects, deployments, logs and documentation.",
    "https://mcp.vercel.com",
  ],
  ["webflow", "Webflow", "Design", "Sites, pages and collections.", "https://mcp.webflow.com/mcp"],
  ["wix", "Wix", "Content", "Make and manage sites, and their documentation.", "https://mcp.wix.com/mcp"],
  [
    "workos",
    "WorkOS Docs",
    "Documentation",
    "Documentation, examples and changelogs of WorkOS.",
    npx("@workos/mcp-docs-server"),
  ],
  [
    "zapier",
    "Zapier",
    "Automation",
    "Actions in thousands of applications.",
    "https://mcp.zapier.com/api/v1/connect",
  ],
  [
    "github-cli",
    "GitHub (local CLI)",
    "Developer Tools",
    "The same through the token that is kept on this machine, without a sign-in in the browser. The hosted server is the better choice otherwise.",
    {
      ...npx("@modelcontextprotocol/server-github"),
      env: { GITHUB_PERSONAL_ACCESS_TOKEN: secret("GITHUB_TOKEN") },
    },
  ],
  [
    "aws-api",
    "AWS",
    "Infrastructure",
    "AWS commands with your own profiles; AWS_PROFILE picks the account.",
    aws("aws-api"),
  ],
  ["aws-ecs", "AWS ECS", "Infrastructure", "Look at and deploy container services and tasks.", aws("ecs")],
  [
    "aws-cloudwatch",
    "AWS CloudWatch",
    "Infrastructure",
    "Query logs, metrics and alarms.",
    aws("cloudwatch"),
  ],
];

function aws(name: string): McpServerDef {
  return {
    ...uvx(`awslabs.${name}-mcp-server@latest`),
    env: { AWS_PROFILE: "", AWS_REGION: "ap-southeast-2" },
  };
}

const toItem = ([id, name, category, description, def]: Row): MarketplaceItem => ({
  id,
  name,
  kind: "mcp",
  category,
  description,
  mcp: { name: id, def: typeof def === "string" ? { type: "http", url: def } : def },
});

const cloudflareRows = CLOUDFLARE.map(
  ([id, name, category, host, description]): Row => [
    `cloudflare-${id}`,
    `Cloudflare ${name}`,
    category,
    description,
    `https://${host}.mcp.cloudflare.com/mcp`,
  ],
);

const googleRows = GOOGLE.map(
  ([id, name, tools, description]): Row => [
    `google-${id}`,
    id === "gmail" ? name : `Google ${name}`,
    "Productivity",
    description,
    {
      ...uvx("workspace-mcp", "--tools", tools),
      ...secrets("GOOGLE_OAUTH_CLIENT_ID", "GOOGLE_OAUTH_CLIENT_SECRET"),
    },
  ],
);

export const MCP_CATALOG_ITEMS: readonly MarketplaceItem[] = [...ROWS, ...googleRows, ...cloudflareRows].map(
  toItem,
);
