/*
 * Links a Telegram bot to the agent team. Connecting asks Telegram for the bot's name and then
 * registers a webhook, after which incoming deliveries are turned into a message or null, and
 * answers go back to the chat they name. Outgoing requests share one helper, which checks the
 * token's form and turns a refusal into a failure. Nothing is kept here between calls: token and
 * secret are handed in each time.
 */
import { z } from "zod";
import { callService } from "../../shared/callService.ts";
import { failure } from "../../shared/errors.ts";
import { isSameText } from "../../shared/isSameText.ts";
import { splitText } from "../../shared/splitText.ts";
import { type ChatApp, notFromService } from "./chatApp.ts";

const TELEGRAM = "Telegram";
const MAX_TEXT = 4000;

interface TelegramReply {
  ok?: boolean;
  description?: string;
  result?: { username?: string };
}

async function call(api: string, token: string, method: string, body: object = {}): Promise<TelegramReply> {
  // The token is a part of the address: nothing else may become one.
  if (!/^\d+:[\w-]+$/.test(token)) throw failure(422, "This isn't a bot token of Telegram.");
  const reply = await callService<TelegramReply>(TELEGRAM, `${api}/bot${token}/${method}`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(body),
  });
  if (!reply.body.ok) throw failure(422, `Telegram refused: ${reply.body.description ?? "no reason given"}.`);
  return reply.body;
}

/**
 * Only text messages fit this shape. A photo or sticker without text fails the parse, and the
 * reader then answers null instead of throwing.
 */
const update = z.object({
  update_id: z.number(),
  message: z.object({
    text: z.string(),
    chat: z.object({ id: z.number() }),
    from: z.object({ id: z.number(), is_bot: z.boolean().default(false) }),
  }),
});

export const telegram = (api = "https://api.telegram.org"): ChatApp => ({
  name: TELEGRAM,
  fields: ["bot_token"],
  needsSenders: true,
  async connect({ bot_token = "" }, { url, secret }) {
    const username = (await call(api, bot_token, "getMe")).result?.username;
    // Comes after getMe, so a token that Telegram refuses fails before a webhook is set. Telegram
    // sends the secret back in a header with each delivery.
    await call(api, bot_token, "setWebhook", { url, secret_token: secret, allowed_updates: ["message"] });
    return { label: `@${username}`, setup: [`Open t.me/${username} in Telegram and press “Start”.`] };
  },
  read({ header, body }, _credentials, secret) {
    // Compared before the body is parsed, so a request without the right secret gets no further.
    if (!isSameText(secret, header("x-telegram-bot-api-secret-token") ?? "")) throw notFromService(TELEGRAM);
    const parsed = update.safeParse(JSON.parse(body));
    if (!parsed.success || parsed.data.message.from.is_bot) return null;
    const { update_id, message } = parsed.data;
    if (message.text === "/start") return null;
    return {
      key: String(update_id),
      sender: String(message.from.id),
      text: message.text,
      replyTo: String(message.chat.id),
    };
  },
  split: (text) => splitText(text, MAX_TEXT),
  async send({ bot_token = "" }, chat_id, text) {
    await call(api, bot_token, "sendMessage", { chat_id, text });
  },
  disconnect: async ({ bot_token = "" }) => void (await call(api, bot_token, "deleteWebhook")),
});
