/*
 * Gathers the commands by which a user sets up agents for a project. Rules, skills, subagents and
 * hooks have no text output here: their commands open the matching kind in Connect. The others
 * list custom commands or open the instructions file, and the MCP and init commands come
 * ready-made from their own modules.
 */
import { listCustomCommands } from "../customCommands.ts";
import { HANDLED, info, notice, type SlashCommand, type SlashCommandHost } from "../types.ts";
import { initCommand, isForCopilot } from "./init.ts";
import { mcpCommand } from "./mcp.ts";

/**
 * The MCP and init commands spell out this same group name, so a new name has to be given there as
 * well.
 */
const group = "Configure";
/**
 * Taken from the host's own signature, so that a kind it doesn't know fails the type check.
 */
type Kind = Parameters<SlashCommandHost["openMarketplace"]>[0]["kind"];

/** Shows one kind of customization in Connect. */
const connectCommand = (name: string, alias: string, kind: Kind, summary: string): SlashCommand => ({
  name,
  aliases: [alias],
  group,
  summary,
  run({ openMarketplace }) {
    openMarketplace({ kind });
    return HANDLED;
  },
});

const NO_COMMANDS = `No custom commands yet.

Create one with /create-prompt <name>, or add a Markdown file under .tarnwick/commands/ or .cursor/commands/.`;

export const CONFIGURE_COMMANDS: SlashCommand[] = [
  mcpCommand,
  connectCommand("rules", "rule", "rule", "Open project rules in Connect"),
  connectCommand("skills", "skill", "skill", "Open skills in Connect"),
  connectCommand("agents", "subagents", "subagent", "Open subagents in Connect"),
  connectCommand("hooks", "hook", "hook", "Open lifecycle hooks in Connect"),
  {
    name: "commands",
    aliases: ["prompts"],
    group,
    summary: "List custom slash commands",
    async run() {
      // Without a description the dash goes too: "/review  (source)".
      const lines = (await listCustomCommands()).map(
        ({ name, description, source }) => `/${name}${description ? `  —  ${description}` : ""}  (${source})`,
      );
      // Joining no lines gives an empty string, which makes way for the hint.
      return info("Custom commands", lines.join("\n") || NO_COMMANDS);
    },
  },
  {
    name: "instructions",
    aliases: ["agents-md"],
    group,
    argHint: "[copilot]",
    summary: "Open the project instructions (AGENTS.md)",
    async run({ args, openInstructions }) {
      if (!openInstructions) return notice("Instructions file unavailable here.");
      // Only the single word "copilot" chooses that file; anything else opens the agents' one.
      return notice(await openInstructions(isForCopilot(args) ? "copilot" : "agents"));
    },
  },
  initCommand,
];
