/*
 * Connects an agent to Slack with a bot token and a signing secret. Messages arrive as signed
 * events, of which only direct messages and mentions by people are passed on. Channel and thread
 * travel together in replyTo, which read joins and send takes apart again.
 */
import { z } from "zod";
import { callSlack, textsForSlack } from "../../slack/api.ts";
import { requireFromSlack } from "../../slack/signature.ts";
import type { ChatApp } from "./chatApp.ts";

/**
 * Events of other shapes don't parse, and read ignores them instead of failing.
 */
const request = z.discriminatedUnion("type", [
  z.object({ type: z.literal("url_verification"), challenge: z.string() }),
  z.object({
    type: z.literal("event_callback"),
    event_id: z.string(),
    event: z.looseObject({
      type: z.string(),
      channel_type: z.string().optional(),
      subtype: z.string().optional(),
      bot_id: z.string().optional(),
      user: z.string().optional(),
      text: z.string().optional(),
      channel: z.string().optional(),
      ts: z.string().optional(),
      thread_ts: z.string().optional(),
    }),
  }),
]);

export const slack = (api = "https://slack.com/api"): ChatApp => ({
  name: "Slack",
  fields: ["bot_token", "signing_secret"],
  needsSenders: false,
  // Takes no hook, since the user enters the address in Slack by hand.
  async connect({ bot_token = "" }) {
    const { team, user } = await callSlack<{ team: string; user: string }>(api, "auth.test", {}, bot_token);
    return {
      label: `${team} (@${user})`,
      setup: [
        "Open your app on api.slack.com and choose “Event Subscriptions”.",
        "Switch the events on and enter the address below as Request URL.",
        "Subscribe to the bot events “message.im” and “app_mention”, and save.",
        "Install the app to your workspace again when Slack asks for it.",
      ],
    };
  },
  read({ header, body }, { signing_secret = "" }) {
    // Comes before the body is parsed, so nothing unsigned is looked at.
    requireFromSlack({ header, body }, signing_secret);
    const parsed = request.safeParse(JSON.parse(body));
    if (!parsed.success) return null;
    if (parsed.data.type === "url_verification") return { reply: { challenge: parsed.data.challenge } };
    const { event, event_id: key } = parsed.data;
    const { type, channel_type, subtype, bot_id, user: sender, text = "", channel, ts, thread_ts } = event;
    const isForAgent = type === "app_mention" || (type === "message" && channel_type === "im");
    // Messages of bots are dropped, or the agent's own answers in a direct chat could come back as
    // questions.
    if (!isForAgent || subtype || bot_id || !sender || !channel) return null;
    // In a channel the answer stands under the question.
    const thread = thread_ts ?? (type === "app_mention" ? ts : undefined);
    // A mention with ts "1.2" in C1 gives "C1 1.2"; a direct message outside a thread gives only
    // the channel.
    return {
      key,
      sender,
      text: text.replace(/<@\w+>\s*/g, "").trim(),
      replyTo: [channel, thread].filter(Boolean).join(" "),
    };
  },
  split: textsForSlack,
  async send({ bot_token }, replyTo, text) {
    const [channel, thread_ts] = replyTo.split(" ");
    await callSlack(api, "chat.postMessage", { channel, thread_ts, text }, bot_token);
  },
});
