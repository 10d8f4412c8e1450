/** A conversation as a Markdown file: what was asked, thought and answered, without the single steps. */
import { isBusy } from "../../agents/session/record.ts";
import { promptsOf, promptTurnsOfSession, wasStopped } from "../../agents/session/turns.ts";
import type { AgentSession } from "../../agents/types.ts";
import { buildThreadRows } from "../../conversation/rows/buildThreadRows.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { slug } from "../../lib/slug.ts";
import { writeFile } from "../../services/orchestrator/index.ts";

/**
 * Builds one prompt and its answer as Markdown. The answer is the final text or, failing that, the
 * failure; a turn with neither, such as one that never began, keeps only the parts it has.
 */
function turnText(prompt: string, events: readonly SessionEvent[], isLive: boolean): string {
  const { thinking, final, failed } = buildThreadRows(events);
  // A turn still running has no end yet, so it must not be marked as stopped.
  const end = !isLive && wasStopped(events) ? "_Stopped._" : "";
  // A section without text gives an empty string, which the filter below drops, so no heading
  // stands alone.
  const section = (title: string, text = "") => (text.trim() ? `${title}\n\n${text.trim()}\n` : "");
  return [
    section("## User", prompt),
    section("### Reasoning", thinking.map((line) => `- ${line}`).join("\n")),
    section("## Assistant", [final || failed, end].filter(Boolean).join("\n\n")),
  ]
    .filter(Boolean)
    .join("\n");
}

function exportSessionMarkdown(session: AgentSession): string {
  const { id, name, title, sessionId, status, mode, workspaceRoot, createdAt } = session;
  // Facts without a value are left out below. A createdAt of 0 counts as none and gives no Created
  // line.
  const facts = {
    Session: sessionId || id,
    Status: status,
    Mode: mode,
    Workspace: workspaceRoot,
    Created: createdAt && new Date(createdAt).toISOString(),
  };
  // Prompts and turns are paired by index. A prompt without a turn gets an empty list, and only
  // the last turn of a busy session counts as live.
  const turns = promptTurnsOfSession(session);
  return [
    `# ${name || title || "Agent"}\n`,
    ...Object.entries(facts).flatMap(([label, value]) => (value ? [`- **${label}:** ${value}`] : [])),
    "\n---\n",
    ...promptsOf(session).map((prompt, i) =>
      turnText(prompt, turns[i] ?? [], isBusy(session) && i === turns.length - 1),
    ),
  ].join("\n");
}

/** Answers the path. */
export async function exportChat(session: AgentSession): Promise<string> {
  // The time in the path keeps a later export of the same chat from replacing an earlier one.
  const name = slug(session.name || session.title || "chat", "task", 40);
  const path = `.tarnwick/exports/${name}-${Date.now()}.md`;
  await writeFile(path, exportSessionMarkdown(session));
  return path;
}
