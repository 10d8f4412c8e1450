/** Commands around the rule files of a project. */
import { messageOf } from "../../../lib/messageOf.ts";
import { readProjectFiles, readProjectFolder } from "../../../services/configFiles.ts";
import { ROOT_RULE_FILES, RULE_DIRS } from "../../rules/files.ts";
import { parseCommandText } from "../commandText.ts";
import { createCursorRule } from "./guidanceFiles.ts";
import { authorFileWithModel } from "./modelFile.ts";

const MIGRATION_INSTRUCTION =
  "You convert legacy project rules into a single consolidated agent skill. Output ONLY a SKILL.md: YAML frontmatter (`name`, `description`) then a Markdown body capturing the rules as actionable guidance. No surrounding prose.";

/**
 * Joins all the rules into one request. The target path is fixed, so a second run replaces the
 * skill of the first.
 */
async function migrateToSkills(): Promise<string> {
  // Promise.all keeps this order whichever read ends first: the rule folders, then the root files.
  // The pattern takes both .md and .mdc.
  const files = await Promise.all([
    ...RULE_DIRS.map((folder) => readProjectFolder(folder, /\.mdc?$/)),
    readProjectFiles([...ROOT_RULE_FILES]),
  ]);
  const pieces = files.flat().map(({ path, text }) => `# ${path}\n${text}`);
  // Returns before the model is asked, so an earlier migrated skill stays when there are no rules.
  if (pieces.length === 0) return "No existing rules found to migrate.";
  return authorFileWithModel(
    MIGRATION_INSTRUCTION,
    `Convert these rules into one SKILL.md:\n\n${pieces.join("\n\n")}`,
    ".tarnwick/skills/migrated/SKILL.md",
  );
}

/**
 * Names must be in lower case, because the lookup lowers what was typed. Each run gets the typed
 * arguments; the migration ignores them.
 */
export const RULE_COMMANDS = [
  {
    name: "generate-cursor-rules",
    description: "Generate a .cursor/rules/<name>.mdc from a description",
    run: createCursorRule,
  },
  { name: "migrate-to-skills", description: "Convert existing rules into a skill", run: migrateToSkills },
];

/** Answers the text to show; null when the text is no rule command. */
export async function runBuiltinRuleCommand(text: string): Promise<string | null> {
  const typed = parseCommandText(text);
  // With no parsed command the comparison is with undefined, which no name equals.
  const command = RULE_COMMANDS.find(({ name }) => name === typed?.name.toLowerCase());
  if (!typed || !command) return null;
  try {
    // The await keeps a rejection inside this try; a bare return would let it pass the catch.
    return await command.run(typed.args);
  } catch (error) {
    return `Command failed: ${messageOf(error)}`;
  }
}
