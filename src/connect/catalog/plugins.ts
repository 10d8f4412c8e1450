/** Plugins: skills that others write in public repositories, some with an MCP server. */
import type { MarketplaceItem, PluginRecord, PluginSkill } from "./types.ts";

const skills = (prefix: string, descriptions: Record<string, string>): PluginSkill[] =>
  Object.entries(descriptions).map(([name, description]) => ({
    id: `${prefix}-${name}`.slice(0, 48),
    path: `skills/${name}/SKILL.md`,
    name,
    description,
  }));

const PLUGIN_CATALOG: readonly PluginRecord[] = [
  {
    id: "atlassian",
    name: "Atlassian MCP",
    description:
      "Jira, Confluence and Compass: issues, pages and components, with skills for the usual chores.",
    author: "Atlassian",
    repo: "atlassian/atlassian-mcp-server",
    ref: "main",
    mcp: { name: "atlassian", config: { type: "http", url: "https://mcp.atlassian.com/v1/mcp" } },
    skills: skills("atlassian", {
      "capture-tasks-from-meeting-notes": "Finds the tasks in meeting notes and makes Jira issues of them.",
      "generate-status-report": "Writes a status report from Jira issues and publishes it to Confluence.",
      "search-company-knowledge": "Answers questions from Confluence, Jira and internal documents.",
      "spec-to-backlog": "Turns a specification in Confluence into epics and issues.",
      "triage-issue": "Compares a bug with known ones before it becomes a new issue.",
    }),
  },
  {
    id: "cloudflare",
    name: "Cloudflare",
    description:
      "Every Cloudflare API through one server, and skills for Workers, Durable Objects and agents.",
    author: "Cloudflare",
    repo: "cloudflare/skills",
    ref: "main",
    mcp: { name: "cloudflare-api", config: { type: "http", url: "https://mcp.cloudflare.com/mcp" } },
    skills: skills("cloudflare", {
      "agents-sdk": "Building agents with state, schedules and tools on Workers.",
      cloudflare: "Which product of the platform fits, and how it is used.",
      "durable-objects": "Writing and reviewing Durable Objects.",
      "sandbox-sdk": "Running untrusted code in sandboxes.",
      "web-perf": "Measuring and improving how fast pages load.",
      wrangler: "The command line for Workers, their storage and secrets.",
    }),
  },
  {
    id: "heygen",
    name: "HeyGen",
    description: "Make videos with avatars and voices.",
    author: "HeyGen",
    repo: "heygen-com/heygen-mcp",
    ref: "main",
    mcp: { name: "heygen", config: { type: "http", url: "https://mcp.heygen.com/mcp/v1/" } },
    skills: [],
  },
  {
    id: "monday-com",
    name: "Monday",
    description: "Boards, items and documents of monday.com.",
    author: "monday.com",
    repo: "mondaycom/mcp",
    ref: "main",
    mcp: { name: "monday", config: { type: "http", url: "https://mcp.monday.com/mcp" } },
    skills: [],
  },
  {
    id: "superpowers",
    name: "Superpowers",
    description:
      "A way of working for coding agents: plan first, test first, look for causes, review the result.",
    author: "Jesse Vincent",
    repo: "obra/superpowers",
    ref: "main",
    skills: skills("superpowers", {
      brainstorming: "Turns an idea into a design through questions, before any code.",
      "dispatching-parallel-agents": "Gives independent problems to agents that work side by side.",
      "executing-plans": "Carries out a written plan in batches, with reviews between them.",
      "finishing-a-development-branch": "Merges, publishes or drops finished work in an orderly way.",
      "receiving-code-review": "Checks review remarks before following them.",
      "requesting-code-review": "Has work reviewed before it is merged.",
      "subagent-driven-development": "Lets a fresh agent do each task of a plan and reviews it.",
      "systematic-debugging": "Finds the cause of a fault before proposing a change.",
      "test-driven-development": "Writes a failing test before the code.",
      "using-git-worktrees": "Keeps new work apart in a worktree of its own.",
      "using-superpowers": "How agents find and use these skills.",
      "verification-before-completion": "Runs the proof before saying that something works.",
      "writing-plans": "Writes plans in small steps that somebody else could carry out.",
      "writing-skills": "Writes new skills and tries them out.",
    }),
  },
];

export const PLUGIN_ITEMS: readonly MarketplaceItem[] = PLUGIN_CATALOG.map((plugin) => ({
  id: plugin.id,
  name: plugin.name,
  kind: plugin.mcp ? "mcp" : "skill",
  category: "Plugins",
  description: plugin.description,
  bundle: plugin,
  ...(plugin.mcp && { mcp: { name: plugin.mcp.name, def: plugin.mcp.config } }),
}));
