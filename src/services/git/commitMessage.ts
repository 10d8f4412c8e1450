/** Words for a commit: written by a model, or made of the names of the changed files. */
import { buildSettings } from "../../lib/buildSettings.ts";
import { withoutCodeFence } from "../../lib/modelText.ts";
import { lastSegment } from "../../lib/paths.ts";
import { chatOnce } from "../controlPlane/chat.ts";
import { loadSettings } from "../settings/appSettings.ts";
import { getNextCommitDiff } from "./diff.ts";
import { changedPath } from "./paths.ts";
import type { GitStatus } from "./statusParser.ts";

const MAX_DIFF = 12_000;

const INSTRUCTION =
  "You write git commit messages. For the given unified diff, reply with ONE concise Conventional-Commits message: a subject line `type(scope): summary` of at most 72 characters in the imperative mood, optionally followed by a blank line and one to three short bullet points. Nothing else: no code fences, no preamble.";

/** "" without changes. */
export async function generateCommitMessage(root?: string): Promise<string> {
  const diff = (await getNextCommitDiff(root)).slice(0, MAX_DIFF);
  if (!diff.trim()) return "";
  const answer = await chatOnce([
    { role: "system", content: INSTRUCTION },
    { role: "user", content: `Diff:\n\n${diff}` },
  ]);
  return withoutCodeFence(answer);
}

export function fallbackCommitMessage({ changes }: Pick<GitStatus, "changes">): string {
  const names = changes.map(({ path }) => lastSegment(changedPath(path)));
  if (names.length > 3) return `Update ${names.length} files`;
  return `Update ${names.join(", ")}`.trim();
}

export async function commitMessageFor(status: GitStatus, root?: string): Promise<string> {
  const written =
    loadSettings().commitMessageSource === "ai" ? await generateCommitMessage(root).catch(() => "") : "";
  return written || fallbackCommitMessage(status);
}

/** Says who made the commit, when the user wants that. */
export function addCommitAttribution(message: string): string {
  const { commitAttribution, attributionStyle } = loadSettings();
  const line =
    attributionStyle === "co-authored-by"
      ? `Co-authored-by: Tarnwick <${buildSettings.agentEmail}>`
      : "Made with Tarnwick";
  return !commitAttribution || message.includes(line) ? message : `${message.trimEnd()}\n\n${line}`;
}
