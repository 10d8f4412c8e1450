/** A command that the user types as "/name …", what it may ask of its composer, and what it answers. */

export const SLASH_COMMAND_GROUPS = [
  "Modes",
  "Model & Autonomy",
  "Session",
  "Editor",
  "Configure",
  "Authoring",
  "Utility",
] as const;
export type SlashCommandGroup = (typeof SLASH_COMMAND_GROUPS)[number];

export type SlashCommandResult =
  /** No registered command: the composer goes on with the text itself. */
  | { kind: "passthrough" }
  /** One line to show. */
  | { kind: "notice"; message: string }
  /** Several lines to show in a panel. */
  | { kind: "info"; title: string; body: string }
  /** Launch an agent with this goal. */
  | { kind: "submit"; goal: string; mode: string }
  /** Put the text into the composer, to be edited and sent by the user. */
  | { kind: "compose"; text: string }
  /** Done; nothing to show. */
  | { kind: "handled" };

export const notice = (message: string): SlashCommandResult => ({ kind: "notice", message });
export const info = (title: string, body: string): SlashCommandResult => ({ kind: "info", title, body });
export const HANDLED: SlashCommandResult = { kind: "handled" };
export const PASSTHROUGH: SlashCommandResult = { kind: "passthrough" };

export interface EditorSnapshot {
  path: string;
  language: string;
  selection: string;
  /** The whole text. */
  full: string;
}

/** What a composer lets commands do. Commands say so themselves where an optional member is missing. */
export interface SlashCommandHost {
  getMode(): string;
  setMode(mode: string): void;
  currentModelId(): string;
  setModelId(id: string): void;
  currentPermission(): string;
  setPermission(level: string): void;
  currentEffort(): string;
  setEffort(id: string): void;
  openMarketplace(filter: { kind: "mcp" | "rule" | "skill" | "subagent" | "hook" }): void;
  /** Answers whether the text reached the clipboard. */
  copyText(text: string): Promise<boolean> | boolean;
  /** Matching lines as text. */
  searchWorkspace(query: string): Promise<string> | string;
  lastRequestId(): string | null | undefined;
  activeSessionId?: string | null;
  clearSession?(): void;
  /** Answers the copy's id. */
  forkSession?(): string | null | undefined;
  resumeSession?(query: string): string;
  compactSession?(): Promise<string>;
  usageStats?(): string;
  openInstructions?(target: "agents" | "copilot"): Promise<string>;
  editorSnapshot?(): EditorSnapshot | null;
  /** Answers the new state. */
  toggleVim?(): boolean;
}

export interface SlashCommandContext extends SlashCommandHost {
  /** What follows the command's name. */
  args: string;
  /** The whole text as typed. */
  fullText: string;
}

export interface SlashCommand {
  name: string;
  aliases?: readonly string[];
  group: SlashCommandGroup;
  /** One line for /help. */
  summary: string;
  /** How the arguments are written: "[task]", "<query>". */
  argHint?: string;
  run(context: SlashCommandContext): SlashCommandResult | Promise<SlashCommandResult>;
}
