/** Everything that begins with "/" in a composer: registered commands, skills, and the user's own. */
export {
  RULE_COMMANDS,
  runBuiltinRuleCommand,
} from "./authoring/ruleCommands.ts";
export { ComposerAutocompleteMenu } from "./completion/ComposerAutocompleteMenu.tsx";
export {
  type CompletionToken,
  completionTokenAt,
  EMPTY_COMPLETION_TOKEN,
} from "./completion/completionToken.ts";
export {
  expandedCommands,
  type FieldCommands,
  MENTION_PREFIXES,
  memoryCommands,
  newAgentCommands,
  type Suggestion,
} from "./completion/suggestions.ts";
export {
  type ComposerAutocomplete,
  useComposerAutocomplete,
} from "./completion/useComposerAutocomplete.ts";
export { type CustomCommand, expandCustomCommand, listCustomCommands } from "./customCommands.ts";
export { slashCommandDetails } from "./help.ts";
export { commandSlug, loadMcpPromptCommands } from "./mcpPrompts.ts";
export {
  dispatchSlashCommand,
  findSlashCommand,
  SLASH_COMMANDS,
  slashCommandHelpText,
} from "./registry.ts";
export * from "./skills/index.ts";
export type {
  EditorSnapshot,
  SlashCommand,
  SlashCommandContext,
  SlashCommandGroup,
  SlashCommandHost,
  SlashCommandResult,
} from "./types.ts";
export { SLASH_COMMAND_GROUPS } from "./types.ts";
