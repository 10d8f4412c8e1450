/** The "@" words by which a prompt points at context. */

export interface MentionSet {
  files: string[];
  folders: string[];
  docs: string[];
  codebase: string[];
  symbols: string[];
  /** Addresses and search queries. */
  web: string[];
  git: boolean;
}

const distinct = (values: string[]) => [...new Set(values.filter(Boolean))];
const withoutPunctuation = (word: string) => word.replace(/[),.;:!?]+$/, "").trim();

const RESERVED = /^(?:https?:\/\/|(?:folder|docs|codebase|symbol|web|git|chats?):|(?:web|git|branch)$)/;

export const parseFileMentions = (prompt: string): string[] =>
  distinct(
    [...prompt.matchAll(/@(\S+)/g)]
      .map(([, word = ""]) => withoutPunctuation(word))
      .filter((word) => !RESERVED.test(word)),
  );

export function parseScopedMentions(
  prompt: string,
): Pick<MentionSet, "folders" | "docs" | "codebase" | "symbols"> {
  const valuesOf = (scope: string) =>
    [...prompt.matchAll(new RegExp(`@${scope}:(\\S+)`, "g"))].map(([, value = ""]) =>
      withoutPunctuation(value),
    );
  return {
    folders: distinct(valuesOf("folder").map((path) => path.replace(/^\/+/, ""))),
    docs: distinct(valuesOf("docs")),
    codebase: distinct(valuesOf("codebase")),
    symbols: distinct(valuesOf("symbol")),
  };
}

/** The prompt without its "@" words, as a question to search for. */
export const searchQueryOf = (prompt: string): string =>
  prompt.replace(/@\S+/g, " ").replace(/\s+/g, " ").trim();

/**
 * "@web" alone makes the whole prompt a search. A longer word such as "@webpack.config.js" is a file: its
 * prompt must not go to a search site.
 */
export function parseWebMentions(prompt: string): string[] {
  const mentions = prompt.matchAll(/@web(?::(\S+)|\s+(https?:\/\/\S+)|(?=[),.;:!?]*(?:\s|$)))/gi);
  const targets = [...mentions].map(([, target, address]) => withoutPunctuation(target ?? address ?? ""));
  return distinct([...targets, targets.includes("") ? searchQueryOf(prompt) : ""]);
}

export const parseMentions = (prompt: string): MentionSet => ({
  files: parseFileMentions(prompt),
  ...parseScopedMentions(prompt),
  web: parseWebMentions(prompt),
  git: /@git\b/i.test(prompt),
});

export interface BranchAndChatMentions {
  branch: boolean;
  /** Titles of earlier conversations. */
  chats: string[];
}

export function parseBranchAndChatMentions(prompt: string): BranchAndChatMentions {
  const titles = [...prompt.matchAll(/@chats?:(?:"([^"]+)"|(\S+))/gi)].map(([, quoted, word]) =>
    (quoted ?? word ?? "")
      .replace(/[),.;!?]+$/, "")
      .trim()
      .replace(/[-_]+/g, " "),
  );
  return { branch: /(?:^|\s)@branch\b(?!:)/i.test(prompt), chats: distinct(titles) };
}

/** Whether the prompt may name a branch or a conversation at all; a cheap test before anything is read. */
export const mayMentionBranchOrChat = (prompt: string): boolean => /@branch\b|@chats?:/i.test(prompt);

export function hasContextMentions(prompt: string): boolean {
  const { git, ...lists } = parseMentions(prompt);
  return git || Object.values(lists).some((list) => list.length > 0) || mayMentionBranchOrChat(prompt);
}
