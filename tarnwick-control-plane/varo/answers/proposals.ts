/**
 * What VARO offers to do. It is read from the person's own words alone: no document and no earlier answer has a part
 * in it. It happens once, when the person says so, with the person's rights.
 */
import { z } from "zod";
import { escapeRegExp } from "../../../src/lib/escapeRegExp.ts";
import type { Account } from "../../accounts/accounts.ts";
import { type Agent, listAgents } from "../../agent-team/agents.ts";
import { findRole } from "../../agent-team/roles/index.ts";
import type { Services } from "../../group.ts";
import { askForRecord } from "../../models/ask.ts";
import type { Database } from "../../shared/database.ts";
import { type Channel, listChannels } from "../../spaces/channels.ts";

export const PROPOSAL_SYSTEM = `Somebody writes to an assistant that answers questions. Tell whether they also want something done:
- "task": somebody of their team shall do work. "title" names it in a few words.
- "post": a message shall be written into a channel. "text" is the whole message in their own words; when the message is to be the answer to a question, or a summary of something, "text" is "".
- "none": anything else, also a question about the team member or the channel.`;

const proposal = z.object({
  action: z.enum(["none", "task", "post"]),
  title: z.string().max(200).default(""),
  text: z.string().max(8000).default(""),
});

export type Proposal =
  | { kind: "run_task"; agent: Agent; title: string; brief: string }
  /** Without a text, the answer is posted. */
  | { kind: "post_message"; channel: Channel; text: string };

/** Only whoever names a team member or a #channel can want something of them. */
export async function findProposal(
  services: Services,
  account: Account,
  question: string,
  signal: AbortSignal,
): Promise<Proposal | null> {
  const { agent, channel } = findNamed(services.db, account, question);
  if (!agent && !channel) return null;
  const named = [agent && `${agent.name} is in the team.`, channel && `#${channel.name} is a channel.`];
  const { action, title, text } = await askForRecord(services, account, {
    system: PROPOSAL_SYSTEM,
    prompt: `${named.filter(Boolean).join(" ")}\n\n${question}`,
    schema: proposal,
    signal,
  });
  if (action === "task" && agent) {
    return { kind: "run_task", agent, title: title || question.slice(0, 100), brief: question };
  }
  return action === "post" && channel ? { kind: "post_message", channel, text: text.trim() } : null;
}

/** "" for a name like "Customer success manager": its first word is in many a question. */
function firstNameOf(name: string, role: string): string {
  const [first = ""] = name.split(/\s+/);
  return role.toLowerCase().split(/\s+/).includes(first.toLowerCase()) ? "" : first;
}

function findNamed(db: Database, account: Account, text: string) {
  const lowered = text.toLowerCase();
  // A pattern is made only for who may be meant: there are hundreds of channels.
  const isNamed = (name: string) =>
    name !== "" &&
    lowered.includes(name.toLowerCase()) &&
    new RegExp(`(?<![\\p{L}\\p{N}])${escapeRegExp(name)}(?![\\p{L}\\p{N}-])`, "iu").test(text);
  const agents = listAgents(db, account.tenantId);
  return {
    agent:
      agents.find(({ name }) => isNamed(name)) ??
      agents.find(({ name, role_slug }) => isNamed(firstNameOf(name, findRole(role_slug)?.name ?? ""))),
    channel: text.includes("#")
      ? listChannels(db, account).find(({ kind, name }) => kind !== "dm" && isNamed(`#${name}`))
      : undefined,
  };
}
