import type { Context } from "hono";
import { z } from "zod";
import type { ModelRoute } from "../models/gateway.ts";
import type { ChatRequest } from "../models/modelServer.ts";
import { eventStreamResponse } from "../shared/eventStream.ts";
import type { App, Group, Services } from "../shared/group.ts";
import { newId } from "../shared/ids.ts";
import { valid } from "../shared/validation.ts";
import { chatBody, toModelRequest } from "./chatRequest.ts";
import { type ModelEvent, requestModelEvents } from "./modelEvents.ts";

export const chatGroup: Group = {
  mount(app, services) {
    mountChat(app, services);
    mountCompletions(app, services);
  },
};

/** What the application shows under an answer. */
const routeHeaders = ({ server, model }: ModelRoute, asked: string): Record<string, string> => ({
  "x-request-id": newId("req"),
  "x-varo-provider": headerText(server.name),
  "x-varo-model": headerText(model),
  "x-varo-route": asked.startsWith("auto") ? "auto" : "direct",
  "x-varo-tier": /fast|vesko/.test(asked) ? "fast" : "frontier",
});

const headerText = (text: string) => text.replace(/[^\x20-\x7e]/g, "?");

function mountChat(app: App, { models }: Services): void {
  app.post("/v1/chat", valid("json", chatBody), async (c) => {
    const body = c.req.valid("json");
    const route = await models.route(body.model_override, body.model_class);
    const events = await requestModelEvents(
      route.server,
      toModelRequest(body, route.model),
      c.req.raw.signal,
    );
    const asked = body.model_override ?? "auto";
    const notice = route.asAsked
      ? []
      : [
          {
            kind: "model_switch",
            requested: asked,
            served: "auto",
            reason: `${asked} isn't available here.`,
          },
        ];
    return eventStreamResponse(chatEvents(notice, events), routeHeaders(route, asked));
  });
}

async function* chatEvents(notices: object[], events: AsyncIterable<ModelEvent>): AsyncGenerator<object> {
  yield* notices;
  let thinkingSince: number | null = null;
  const endOfThinking = () => {
    const duration_ms = Date.now() - (thinkingSince ?? 0);
    thinkingSince = null;
    return { kind: "thinking", text: "", done: true, duration_ms };
  };
  for await (const event of events) {
    if ("thinking" in event) {
      thinkingSince ??= Date.now();
      yield { kind: "thinking", text: event.thinking, done: false };
    } else if ("text" in event) {
      if (thinkingSince !== null) yield endOfThinking();
      yield { delta: event.text };
    }
  }
  if (thinkingSince !== null) yield endOfThinking();
}

const completionBody = z.looseObject({
  model: z.string().default("auto"),
  messages: z.array(z.unknown()).min(1),
});

/** The OpenAI protocol as it is. The reply isn't touched: its bytes go on as they arrive. */
function mountCompletions(app: App, { models }: Services): void {
  app.post("/v1/chat/completions", valid("json", completionBody), async (c: Context) => {
    const body = (await c.req.json()) as ChatRequest;
    const asked = body.model || "auto";
    const route = await models.route(asked);
    const reply = await route.server.complete({ ...body, model: route.model }, c.req.raw.signal);
    return new Response(reply.body, {
      headers: {
        "content-type": reply.headers.get("content-type") ?? "application/json",
        "cache-control": "no-cache",
        ...routeHeaders(route, asked),
      },
    });
  });
}
