/** What the lists of an export hold, as far as it is taken over. */
import { z } from "zod";

const words = z.string().catch("");
const list = <T extends z.ZodType>(item: T) => z.array(item).catch([]);

export const slackUser = z.object({
  id: z.string(),
  name: words,
  profile: z.object({ email: words, real_name: words, display_name: words }).partial().catch({}),
});
export type SlackUser = z.output<typeof slackUser>;

export const slackChannel = z.object({
  id: z.string(),
  /** Direct messages have none, and their folder is named by the id. */
  name: words,
  members: list(z.string()),
  topic: z.object({ value: words }).catch({ value: "" }),
});

export const slackMessage = z.object({
  type: z.literal("message"),
  subtype: words,
  /** Seconds with six decimals; unique in its channel. */
  ts: z.string().regex(/^\d{9,10}\.\d{6}$/),
  thread_ts: words,
  user: words,
  username: words,
  bot_profile: z.object({ name: words }).catch({ name: "" }),
  text: words,
  attachments: list(z.object({ fallback: words, title: words, text: words })),
  files: list(z.object({ name: words, permalink: words })),
  edited: z.unknown().optional(),
});
export type SlackMessage = z.output<typeof slackMessage>;

export const nameOfUser = ({ name, profile }: SlackUser): string =>
  profile.real_name || profile.display_name || name || "Somebody";
