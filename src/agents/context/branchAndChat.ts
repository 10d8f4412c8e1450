/** What "@branch" and "@chats:" stand for. These two go into the goal itself. */
import { getBranchDiff } from "../../services/git/diff.ts";
import { mayMentionBranchOrChat, parseBranchAndChatMentions } from "./mentions.ts";

const MAX_BRANCH_DIFF = 12_000;
/** Characters that a mentioned one may have. */
export const MAX_CONVERSATION = 6000;

/** Finds the earlier conversation that fits a title best. */
export type ChatLookup = (title: string) => Found | null | Promise<Found | null>;
interface Found {
  title: string;
  text: string;
}

let chatLookup: ChatLookup | null = null;
export function setChatLookup(lookup: ChatLookup | null): void {
  chatLookup = lookup;
}

async function branchBlock(root: string): Promise<string> {
  const change = await getBranchDiff(root).catch(() => null);
  if (!change?.base) return "// @branch: no default branch found to compare against";
  const { branch, base, stat, diff } = change;
  if (!diff.trim()) return `// @branch ${branch}: no changes vs ${base}`;
  const shown =
    diff.length > MAX_BRANCH_DIFF
      ? `${diff.slice(0, MAX_BRANCH_DIFF)}\n… (diff truncated; read the files for the rest)`
      : diff;
  return [`// @branch ${branch} vs ${base}`, "Changed files:", stat, "", "Diff:", shown].join("\n");
}

async function chatBlock(wanted: string): Promise<string> {
  const found = await chatLookup?.(wanted);
  if (!found) return `// @chats:${wanted}: no past conversation matches`;
  const text = found.text.length > MAX_CONVERSATION ? `…${found.text.slice(-MAX_CONVERSATION)}` : found.text;
  return `// @chats "${found.title}" (earlier conversation, for reference)\n${text}`;
}

export async function buildBranchAndChatContext(prompt: string, root = ""): Promise<string[]> {
  const { branch, chats } = parseBranchAndChatMentions(prompt);
  const blocks = branch ? [await branchBlock(root)] : [];
  // The search gives up one question for the next.
  for (const chat of chats) blocks.push(await chatBlock(chat));
  return blocks;
}

/** The prompt with what it mentions behind it. Every goal passes through here before it is sent. */
export async function appendBranchAndChatContext(prompt: string, root = ""): Promise<string> {
  if (!mayMentionBranchOrChat(prompt)) return prompt;
  const blocks = await buildBranchAndChatContext(prompt, root);
  return [prompt, ...blocks].join("\n\n");
}
