/** The two texts of /help. */
import { listCustomCommands } from "./customCommands.ts";
import { listSkillCommandNames } from "./skills/skillCommands.ts";
import { SLASH_COMMAND_GROUPS, type SlashCommand } from "./types.ts";

/**
 * The separating space belongs to the hint, so a missing or empty hint leaves no trailing blank:
 * "help" with "[command]" gives "/help [command]", a prompt command without arguments just
 * "/name".
 */
const withHint = ({ name, argHint }: SlashCommand) => `/${name}${argHint ? ` ${argHint}` : ""}`;
/**
 * An empty list yields no lines at all, so a group without commands leaves neither a heading nor a
 * gap. The last "" becomes the blank line between sections once everything is joined.
 */
const section = (title: string, lines: string[]) =>
  lines.length > 0 ? [`— ${title} —`, ...lines.map((line) => `  ${line}`), ""] : [];

export async function commandListText(commands: readonly SlashCommand[]): Promise<string> {
  // When the user's own commands can't be listed, only the "Custom" section drops out; the rest of
  // the help still appears.
  const custom = await listCustomCommands().catch(() => []);
  return [
    ...SLASH_COMMAND_GROUPS.flatMap((group) =>
      section(
        group,
        commands
          .filter((command) => command.group === group)
          .map((command) => `${withHint(command)}  ·  ${command.summary}`),
      ),
    ),
    ...section("Skills", [
      listSkillCommandNames()
        .map((name) => `/${name}`)
        .join("   "),
      "/shell <cmd>  ·  run a command in the workspace terminal",
    ]),
    ...section(
      "Custom",
      custom.map(({ name, description }) => `/${name}${description ? `  ·  ${description}` : ""}`),
    ),
    "Type /<name> to run a command. Shift+Tab cycles modes.",
  ].join("\n");
}

export function slashCommandDetails(command: SlashCommand): string {
  const { summary, group, aliases = [] } = command;
  return [
    summary,
    "",
    `Usage: ${withHint(command)}`,
    `Group: ${group}`,
    ...(aliases.length > 0 ? [`Aliases: ${aliases.map((alias) => `/${alias}`).join(", ")}`] : []),
  ].join("\n");
}
