import { ReadableStream } from "node:stream/web";
import { z } from "zod";
import { messagesFor } from "../../src/lib/modelChat/messages.ts";
import { FREE, PRICE_HEADER, SEEN_HEADER } from "../../src/lib/modelChat/usage.ts";
import type { Account } from "../accounts/accounts.ts";
import { metered, openMeter } from "../billing/metering.ts";
import type { Services } from "../group.ts";
import type { ModelRoute } from "../models/gateway.ts";
import type { ChatRequest } from "../models/modelServer.ts";
import { failure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";
import { toEffort } from "./chatRequest.ts";

/** What the application shows under an answer. */
export const routeHeaders = ({ server, model }: ModelRoute, asked: string): Record<string, string> => ({
  "x-request-id": newId("req"),
  "x-varo-provider": headerText(server.name),
  "x-varo-model": headerText(model),
  "x-varo-route": asked.startsWith("auto") ? "auto" : "direct",
  "x-varo-tier": /fast|vesko/.test(asked) ? "fast" : "frontier",
});

const headerText = (text: string) => text.replace(/[^\x20-\x7e]/g, "?");

export const completionBody = z.looseObject({
  model: z.string().default("auto"),
  messages: z.array(z.unknown()).min(1),
  stream: z.boolean().optional(),
  reasoning_effort: z.string().optional(),
  // What the application adds to the protocol. It steers the gateway and stays here.
  model_class: z.string().optional(),
  model_override: z.string().optional(),
  max_mode: z.boolean().optional(),
  privacy_strict: z.boolean().optional(),
});

/** A purse beside the workspace's own, which may refuse to pay for the answer. */
export interface Purse {
  /** Answers how to pay what it cost in the end, in US dollars. */
  open(model: string, request: ChatRequest): Promise<(usd: number) => void>;
}

/** The OpenAI protocol as it is. The reply isn't touched: its bytes go on as they arrive. */
export async function completeChat(
  services: Pick<Services, "db" | "settings" | "models">,
  account: Account,
  {
    model: asked,
    model_class,
    model_override: _override,
    max_mode,
    privacy_strict: _privacy,
    ...body
  }: z.output<typeof completionBody>,
  signal: AbortSignal,
  purse?: Purse,
): Promise<Response> {
  const route = await services.models.route(asked, model_class);
  // The application then asks again with Auto, and says so.
  if (!route.asAsked) throw failure(404, `The model ${asked} isn't available here.`);
  const meter = openMeter(services, account, route, asked);
  const request = {
    ...body,
    model: route.model,
    messages: messagesFor(headerText(route.model), body.messages),
    reasoning_effort: toEffort(body.reasoning_effort, max_mode),
    ...(body.stream && { stream_options: { include_usage: true } }),
  } as unknown as ChatRequest;
  const pay = await purse?.open(route.model, request);
  let reply: Response;
  try {
    reply = await route.server.complete(request, signal);
  } catch (error) {
    pay?.(0);
    throw error;
  }
  const seen = await route.server.seenTokens?.(route.model);
  const answer =
    reply.body &&
    metered(reply.body, request, signal, (usage, isCutOff) => {
      if (usage && isCutOff) route.server.manners.concessions.noteCutOff(request, usage);
      const usd = usage ? meter(usage) : 0;
      pay?.(usd);
    });
  return new Response(answer && (ReadableStream.from(answer) as BodyInit), {
    headers: {
      "content-type": reply.headers.get("content-type") ?? "application/json",
      "cache-control": "no-cache",
      [PRICE_HEADER]: JSON.stringify(services.settings.models.prices[route.model] ?? FREE),
      ...(seen && { [SEEN_HEADER]: String(seen) }),
      ...routeHeaders(route, asked),
    },
  });
}
