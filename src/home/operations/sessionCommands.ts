/** What the slash commands of the new-agent composer ask of the home. Each answers a text to show. */

import { isBusy, titleFromGoal } from "../../agents/session/record.ts";
import type { AgentSession } from "../../agents/types.ts";
import { formatUsd } from "../../lib/format/money.ts";
import { plainFailure } from "../../lib/plainFailure.ts";
import { getAccount } from "../../services/account.ts";
import { chatAbout } from "../../services/controlPlane/chat.ts";
import { shortTranscript, userWords } from "../transcripts.ts";
import type { HomeHost } from "./homeHost.ts";

const MAX_LISTED = 15;
/**
 * The limit for the transcript sent to the model. A third of it, 8000 characters, is what the
 * user's own words may take in the new session.
 */
const MAX_SUMMARIZED = 24_000;

export function resumeSession({ fleet, select }: HomeHost, text: string): string {
  // A sorted copy, so the fleet's own order stays. Sessions without a time count as the oldest.
  const sessions = fleet.agents.toSorted((a, b) => (b.createdAt || 0) - (a.createdAt || 0));
  if (sessions.length === 0) return "No sessions yet.";
  const query = text.trim().toLowerCase();
  if (!query) {
    const lines = sessions
      .slice(0, MAX_LISTED)
      .map(
        ({ id, name, title, mode, status }) => `• ${name || title || id}  ·  ${mode || "build"} · ${status}`,
      );
    return ["Recent sessions (use /resume <name>):", "", ...lines].join("\n");
  }
  // The list is newest first, so the latest of several matches wins. A title is only searched when
  // there is no name, and a goal only when there is no displayGoal.
  const found = sessions.find(
    ({ id, name, title, displayGoal, goal }) =>
      [name || title, displayGoal || goal].some((t) => t?.toLowerCase().includes(query)) ||
      id.toLowerCase() === query,
  );
  if (!found) return `No session matches "${text.trim()}".`;
  select(found.id);
  return `Resumed "${found.name || found.title}".`;
}

export function usageStats({ fleet: { agents } }: HomeHost): string {
  // Done and failed each count one status, whereas running goes by isBusy.
  const count = (status: AgentSession["status"]) => agents.filter((s) => s.status === status).length;
  // Sessions without usage add 0.
  const sum = (figure: "total" | "spend") => agents.reduce((all, s) => all + (s.usage?.[figure] ?? 0), 0);
  return [
    `Plan: ${getAccount()?.plan || "free"}`,
    `Sessions: ${agents.length} (${agents.filter(isBusy).length} running · ${count("completed")} done · ${count("failed")} failed)`,
    `Tokens (accounted): ${sum("total").toLocaleString()}`,
    `Estimated spend: ${formatUsd(sum("spend"))}`,
  ].join("\n");
}

const SUMMARY_INSTRUCTION =
  "Summarize this coding-agent session into a concise handoff: the goal, what was done, key decisions, current state, and the exact next steps. Preserve file paths and identifiers. Output plain text.";

/** Goes on in a fresh session that knows the old one by its summary only. */
export async function compactSession(host: HomeHost, id = host.selected): Promise<string> {
  // Without an id nothing is opened, and the answer is the same as for a session that can't be
  // found.
  const session = id && (await host.fleet.open(id));
  if (!session) return "No active session to compact.";
  let summary: string;
  try {
    // The transcript is built inside the callback, because its length is the one chatAbout passes
    // in.
    summary = await chatAbout(MAX_SUMMARIZED, (most) => [
      { role: "system", content: SUMMARY_INSTRUCTION },
      { role: "user", content: shortTranscript(session, most) },
    ]);
  } catch (error) {
    // Only a failed summary becomes a text. An error from the launch below is outside the try and
    // reaches the caller.
    return `Couldn't summarize the session (model unavailable). ${plainFailure(error)}`;
  }
  if (!summary) return "Couldn't summarize the session.";
  const { name, title, mode, permission, reasoningEffort, contextSize, worktree, workspaceRoot } = session;
  // The user's words go along beside the summary, so a wish the model left out isn't lost. The
  // same worktree is passed on, so the new session finds the files as the old one left them.
  const next = await host.fleet.launch(
    `Continue this work in a fresh session. Prior context summary:\n\n${summary}\n\nWhat I asked for until now, word for word:\n\n${userWords(session, MAX_SUMMARIZED / 3)}`,
    {
      title: `Compacted: ${titleFromGoal(name || title)}`,
      mode,
      permission,
      reasoningEffort,
      contextSize,
      worktree,
      workspaceRoot,
    },
  );
  if (next) host.select(next);
  return "Compacted — started a fresh session seeded with the summary.";
}
