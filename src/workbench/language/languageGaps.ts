/*
 * Words the advice for a language that isn't checked: install the missing program, or install it
 * anew if it has ended by itself. Both sentences get their command from `withCommand`.
 */
import type { LanguageGap } from "../../services/orchestrator/languageServers.ts";

/** What keeps a text from being looked at, in words. */
export const languageName = (language: string): string =>
  language.charAt(0).toUpperCase() + language.slice(1).replace(/script$/, "Script");

/**
 * Keyed by the program's name as `missing` gives it; for others the sentence goes without a
 * command.
 */
const COMMANDS: Record<string, string> = {
  pyright: "“pip install pyright” or “npm install -g pyright”",
  "rust-analyzer": "“rustup component add rust-analyzer”",
  gopls: "“go install golang.org/x/tools/gopls@latest”",
};

const withCommand = (program = "") => (COMMANDS[program] ? ` with ${COMMANDS[program]}` : "");

export const howToMend = ({ missing, hasFailed }: LanguageGap, name: string): string =>
  hasFailed
    ? `Nothing checks ${name} now: ${missing} has ended by itself. If it does so again, install it anew${withCommand(missing)}.`
    : `Install ${missing}${withCommand(missing)}, so that errors, offers, definitions and renaming work for ${name}.`;
