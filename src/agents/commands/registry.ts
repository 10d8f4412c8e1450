/** All registered commands, and how a typed one finds its way to them. */
import { AUTHORING_COMMANDS } from "./builtin/authoring.ts";
import { MODEL_AUTONOMY_COMMANDS } from "./builtin/autonomy.ts";
import { CONFIGURE_COMMANDS } from "./builtin/configure.ts";
import { EDITOR_COMMANDS } from "./builtin/editor.ts";
import { MODE_COMMANDS } from "./builtin/modes.ts";
import { SESSION_COMMANDS } from "./builtin/session.ts";
import { UTILITY_COMMANDS } from "./builtin/utility.ts";
import { parseCommandText } from "./commandText.ts";
import { commandListText, slashCommandDetails } from "./help.ts";
import {
  info,
  notice,
  PASSTHROUGH,
  type SlashCommand,
  type SlashCommandHost,
  type SlashCommandResult,
} from "./types.ts";

const helpCommand: SlashCommand = {
  name: "help",
  aliases: ["?"],
  group: "Utility",
  argHint: "[command]",
  summary: "List all slash commands (or details for one)",
  async run({ args }) {
    // Accepts the name with or without its slash and in any case: "/help /HELP" looks for "help".
    const name = args.trim().replace(/^\//, "").toLowerCase();
    if (!name) return info("Slash commands", await slashCommandHelpText());
    // This lookup also knows the MCP prompt commands, so their details can be shown although the
    // list of `slashCommandHelpText` is made of `SLASH_COMMANDS` alone.
    const command = findSlashCommand(name);
    return command
      ? info(`/${command.name}`, slashCommandDetails(command))
      : notice(`No slash command named "/${name}". Type /help to list them.`);
  },
};

/**
 * The order counts twice: the help text keeps it within each group, and in the index below a later
 * command takes over a name or alias that an earlier one also has.
 */
export const SLASH_COMMANDS: readonly SlashCommand[] = [
  ...MODE_COMMANDS,
  ...MODEL_AUTONOMY_COMMANDS,
  ...SESSION_COMMANDS,
  ...EDITOR_COMMANDS,
  ...CONFIGURE_COMMANDS,
  ...AUTHORING_COMMANDS,
  helpCommand,
  ...UTILITY_COMMANDS,
];

/** By name and alias, in lower case. */
const slashCommandIndex = new Map(
  SLASH_COMMANDS.flatMap((command) =>
    [command.name, ...(command.aliases ?? [])].map((name) => [name.toLowerCase(), command] as const),
  ),
);
/**
 * Compares the name as given with lower-case keys, so callers must pass it in lower case. Aliases
 * count as taken too.
 */
export const isBuiltInCommandName = (name: string): boolean => slashCommandIndex.has(name);

/** Made of the prompts that MCP servers offer; see `loadMcpPromptCommands`. */
export const mcpPromptCommands = new Map<string, SlashCommand>();

/**
 * Ignores case and asks the fixed index first, so a prompt command can't shadow a registered one.
 * Prompt commands are read from the live map at each call and follow every reload.
 */
export function findSlashCommand(name: string): SlashCommand | undefined {
  const key = name.toLowerCase();
  return slashCommandIndex.get(key) ?? mcpPromptCommands.get(key);
}

/** Errors of a command reach the caller. */
export async function dispatchSlashCommand(
  text: string,
  host: SlashCommandHost,
): Promise<SlashCommandResult> {
  const typed = parseCommandText(text);
  const command = typed && findSlashCommand(typed.name);
  // Covers both text that is no command and names that aren't registered here; the caller gets the
  // text back to deal with, for instance as a skill or a custom command.
  if (!command) return PASSTHROUGH;
  // The typed values come after the spread, so they win over fields of the same name in the host.
  return command.run({ ...host, args: typed.args, fullText: text });
}

export const slashCommandHelpText = (): Promise<string> => commandListText(SLASH_COMMANDS);
