/*
 * Checks the body of a chat call and turns it into a streaming request for a model server. After
 * chatBody has filled in the defaults, toModelRequest gathers system texts and context chunks into
 * one leading message and puts the other turns behind it in their order. Where that is too long,
 * shortenFor gives a function that makes a smaller request out of the one it gets, and it counts
 * on the system message standing first.
 */
import type { ChatCompletionMessageParam } from "openai/resources/chat/completions";
import { z } from "zod";
import { halving, withLessBefore } from "../../src/lib/modelChat/saidBefore.ts";
import type { ChatRequest } from "../models/modelServer.ts";

/**
 * The data is bare base64 with its type beside it. toMessage joins the two: image/png and AAAA
 * become data:image/png;base64,AAAA.
 */
const part = z.discriminatedUnion("type", [
  z.object({ type: z.literal("text"), text: z.string() }),
  z.object({ type: z.literal("image"), media_type: z.string().regex(/^image\/[\w.+-]+$/), data: z.base64() }),
]);
const content = z.union([z.string(), z.array(part)]);

export const chatBody = z.object({
  messages: z
    .array(
      z.discriminatedUnion("role", [
        z.object({ role: z.literal("system"), content }),
        z.object({ role: z.literal("user"), content }),
        z.object({ role: z.literal("assistant"), content }),
      ]),
    )
    .min(1, "There is no message to answer."),
  model_class: z.string().default("ostrel-varo-1.0"),
  model_override: z.string().optional(),
  context_chunks: z.array(z.string()).default([]),
  auto_mode: z.boolean().optional(),
  max_mode: z.boolean().optional(),
  privacy_strict: z.boolean().optional(),
  reasoning_effort: z.string().optional(),
});
export type ChatBody = z.output<typeof chatBody>;

const textOf = (parts: ChatBody["messages"][number]["content"]): string =>
  typeof parts === "string"
    ? parts
    : parts
        .filter((item) => item.type === "text")
        .map((item) => item.text)
        .join("\n");

type Message = ChatBody["messages"][number];

function toMessage(message: Message): ChatCompletionMessageParam {
  // Only a user's turn keeps its images. For the other roles textOf drops them and joins the texts
  // with line breaks.
  if (message.role !== "user") return { role: message.role, content: textOf(message.content) };
  if (typeof message.content === "string") return { role: "user", content: message.content };
  return {
    role: "user",
    content: message.content.map((item) =>
      item.type === "text"
        ? item
        : { type: "image_url", image_url: { url: `data:${item.media_type};base64,${item.data}` } },
    ),
  };
}

/** Many local models accept one system message only, and only as the first. */
function systemMessage({ messages, context_chunks }: ChatBody): ChatCompletionMessageParam[] {
  const instructions = messages.filter(({ role }) => role === "system").map(({ content }) => textOf(content));
  const context = context_chunks.map((text) => `<context>\n${text}\n</context>`);
  const content = [...instructions, ...context].join("\n\n");
  // With neither instructions nor chunks the text is empty, and the list too, so callers can
  // spread it without sending a blank message.
  return content ? [{ role: "system", content }] : [];
}

const EFFORTS = { low: "low", medium: "medium", high: "high", xhigh: "high", max: "high" } as const;

/** The application's levels in the protocol's words; none for "auto". */
export const toEffort = (level: string | undefined, maxMode?: boolean) =>
  EFFORTS[level as keyof typeof EFFORTS] ?? (maxMode ? "high" : undefined);

/** Where the model sees too little, what was said before gives way, and what the application has added. */
export function shortenFor(body: ChatBody): (request: ChatRequest) => ChatRequest | null {
  // Made once per body, outside the returned function, so that repeated calls work on the same
  // state instead of starting over.
  const lessContext = halving(body.context_chunks);
  return (request) => {
    const lessBefore = withLessBefore(request);
    const context_chunks = lessContext();
    // Without chunks to give, the result rests on the earlier messages alone; null then means that
    // neither could be shortened.
    if (!context_chunks) return lessBefore;
    const { messages, ...rest } = lessBefore ?? request;
    // The system message is built anew from the body with fewer chunks, so its instructions stay
    // whole. slice(1) drops the old one, which would otherwise be sent twice.
    return { ...rest, messages: [...systemMessage({ ...body, context_chunks }), ...messages.slice(1)] };
  };
}

export function toModelRequest(body: ChatBody, model: string): ChatRequest {
  // A known level wins over max_mode: "low" stays "low" with it, while "auto" becomes "high".
  // Without either, the key is left out of the request.
  const effort = toEffort(body.reasoning_effort, body.max_mode);
  return {
    model,
    messages: [
      ...systemMessage(body),
      ...body.messages.filter(({ role }) => role !== "system").map(toMessage),
    ],
    stream: true,
    stream_options: { include_usage: true },
    ...(effort && { reasoning_effort: effort }),
  };
}
