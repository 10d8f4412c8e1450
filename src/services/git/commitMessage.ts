/** Words for a commit: written by a model, or made of the names of the changed files. */
import { buildSettings } from "../../lib/buildSettings.ts";
import { commitMessageInText } from "../../lib/modelText.ts";
import { lastSegment } from "../../lib/paths.ts";
import { chatAbout } from "../controlPlane/chat.ts";
import { loadSettings } from "../settings/appSettings.ts";
import { getNextCommitDiff } from "./diff.ts";

const MAX_DIFF = 12_000;

const INSTRUCTION =
  "You write git commit messages. For the given unified diff, reply with ONE concise Conventional-Commits message: a subject line `type(scope): summary` of at most 72 characters in the imperative mood, optionally followed by a blank line and one to three short bullet points. Nothing else: no code fences, no preamble.";

/** "" without changes. */
export const generateCommitMessage = async (root?: string): Promise<string> =>
  messageForDiff(await getNextCommitDiff(root));

async function messageForDiff(diff: string): Promise<string> {
  if (!diff.trim()) return "";
  const answer = await chatAbout(MAX_DIFF, (most) => [
    { role: "system", content: INSTRUCTION },
    { role: "user", content: `Diff:\n\n${diff.slice(0, most)}` },
  ]);
  return commitMessageInText(answer);
}

function messageForFiles(paths: readonly string[]): string {
  if (paths.length > 3) return `Update ${paths.length} files`;
  return `Update ${[...new Set(paths.map(lastSegment))].join(", ")}`.trim();
}

/** `diff` tells what is new in the files, where that isn't the next commit. */
export async function commitMessageFor(
  files: readonly string[],
  root?: string,
  diff?: string,
): Promise<string> {
  const isWritten = loadSettings().commitMessageSource === "ai";
  const write = async () => messageForDiff(diff ?? (await getNextCommitDiff(root)));
  return (isWritten && (await write().catch(() => ""))) || messageForFiles(files);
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
