/*
 * Offers the slash commands that write new guidance files. Two of them only rename an action
 * skill: they rebuild its command line and hand it to runActionSkill. The third builds a prompt
 * template itself through authorFileWithModel. All of them end in a notice.
 */
import { slug } from "../../../lib/slug.ts";
import { authorFileWithModel } from "../authoring/modelFile.ts";
import { runActionSkill } from "../skills/skillCommands.ts";
import { notice, type SlashCommand } from "../types.ts";

const group = "Authoring";

/** Another name for an action skill. */
const skillAlias = (
  command: Omit<SlashCommand, "group" | "run">,
  skill: string,
  failure: string,
): SlashCommand => ({
  ...command,
  group,
  async run({ args }) {
    // The trim drops the space left by blank arguments, so "/create-rule " becomes "/create-rule".
    // Null from the skill runner gives the failure text.
    return notice((await runActionSkill(`/${skill} ${args}`.trim())) ?? failure);
  },
});

const PROMPT_INSTRUCTION =
  "You author Cursor/Tarnwick slash-command prompt templates. Output ONLY Markdown with YAML frontmatter (a `description` field) then a prompt body. Use $ARGUMENTS where the user's input should be inserted. No surrounding prose or code fences.";

export const AUTHORING_COMMANDS: SlashCommand[] = [
  skillAlias(
    { name: "create-agent", argHint: "<description>", summary: "Create a specialized subagent" },
    "create-subagent",
    "Couldn't create the subagent.",
  ),
  skillAlias(
    {
      name: "create-instruction",
      aliases: ["create-rule"],
      argHint: "<description>",
      summary: "Add a persistent project rule / instruction",
    },
    "create-rule",
    "Couldn't create the instruction.",
  ),
  {
    name: "create-prompt",
    aliases: ["create-command"],
    group,
    argHint: "<name> [what it does]",
    summary: "Create a custom slash command",
    async run({ args }) {
      // "review check the diff" gives "review" as the name and "check the diff" as the
      // description. Blank input splits into one empty string, which leads to the usage line.
      const [first, ...rest] = args.trim().split(/\s+/);
      if (!first) return notice("Usage: /create-prompt <name> [what it should do]");
      const name = slug(first, "command");
      // With a name alone, the model is asked for a "review command".
      const description = rest.join(" ") || `${name} command`;
      // No free name is looked for: the same name again replaces the template.
      const created = await authorFileWithModel(
        PROMPT_INSTRUCTION,
        `Write a slash command named "${name}": ${description}`,
        `.tarnwick/commands/${name}.md`,
      );
      return notice(`${created} — use it with /${name}.`);
    },
  },
];
