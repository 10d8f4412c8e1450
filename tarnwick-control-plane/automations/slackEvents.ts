/** Starts the automations that wait for a mention or a reaction in Slack. */
import { z } from "zod";
import type { Services } from "../group.ts";
import { callSlackTeam, isTeamMember, listLinkedTenants } from "../slack/installations.ts";
import { type Automation, listWaiting } from "./records.ts";
import { startUnwatched } from "./start.ts";

/**
 * Only mentions and reactions pass, told apart by type; an event of another type fails the parse.
 * A mention brings its own text, while a reaction names just the place of its message.
 */
const mention = z.object({
  type: z.literal("app_mention"),
  user: z.string(),
  text: z.string().default(""),
  channel: z.string(),
  ts: z.string(),
  thread_ts: z.string().optional(),
});
/**
 * A reaction to something other than a message fails here, as there would be no text to read.
 */
const reaction = z.object({
  type: z.literal("reaction_added"),
  user: z.string(),
  reaction: z.string(),
  item: z.object({ type: z.literal("message"), channel: z.string(), ts: z.string() }),
});
export const slackCallback = z.object({
  team_id: z.string(),
  event: z.discriminatedUnion("type", [mention, reaction]),
});
export type SlackCallback = z.output<typeof slackCallback>;

/**
 * One Slack team can be linked to several tenants, so a single event may yield automations of
 * each. The emoji has to match exactly.
 */
export const listWaitingForSlack = (services: Services, { team_id, event }: SlackCallback): Automation[] =>
  listLinkedTenants(services, team_id).flatMap((tenantId) =>
    event.type === "app_mention"
      ? listWaiting(services.db, tenantId, "slack_mention")
      : listWaiting(services.db, tenantId, "slack_reaction").filter(
          ({ filters }) => filters.emoji === event.reaction,
        ),
  );

export async function reactToSlack(
  services: Services,
  automation: Automation,
  { team_id, event }: SlackCallback,
): Promise<void> {
  const { tenantId, trigger, filters } = automation;
  const team = { tenantId, teamId: team_id };
  if (!(await isTeamMember(services, team, event.user))) return;
  // A mention outside a thread falls back to its own ts, so the answer opens a thread beneath it.
  const message =
    event.type === "app_mention"
      ? { ...event, thread: event.thread_ts ?? event.ts }
      : await readMessage(services, team, event.item);
  if (!message) return;
  const { channel, ts, text, thread } = message;
  if (!text.toLowerCase().includes((filters.contains ?? "").toLowerCase())) return;
  // The key has neither the person nor the emoji: a second reaction to the same message doesn't
  // start this automation again. The subject is the thread, so the hourly limit in start.ts counts
  // per thread.
  startUnwatched(services, automation, {
    key: `${trigger} ${channel} ${ts}`,
    subject: `${channel} ${thread}`,
    data: [{ title: "A message in Slack", text }],
    answers: [{ to: "slack", teamId: team_id, channel, thread }],
    source: "slack",
    // Slack doesn't say who else reads the channel.
    isClosed: true,
  });
}

interface Message {
  ts: string;
  text?: string;
  thread_ts?: string;
}

/** In a thread or not: replies are listed with either. */
async function readMessage(
  services: Services,
  team: { tenantId: string; teamId: string },
  { channel, ts }: { channel: string; ts: string },
) {
  // With oldest and latest both at ts, inclusive is needed for the message itself to be listed.
  const fields = { channel, ts, oldest: ts, latest: ts, inclusive: "true" };
  const { messages } = await callSlackTeam<{ messages: Message[] }>(
    services,
    team,
    "conversations.replies",
    fields,
  );
  // Other messages in the list are passed over. Without an exact match the result is null, and
  // reactToSlack stops.
  const found = messages.find((message) => message.ts === ts);
  return found ? { channel, ts, text: found.text ?? "", thread: found.thread_ts ?? ts } : null;
}
