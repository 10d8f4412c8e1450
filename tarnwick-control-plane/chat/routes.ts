import type { ChatCompletion } from "openai/resources/chat/completions";
import { z } from "zod";
import { type Meter, openMeter, readUsageFromTail } from "../billing/metering.ts";
import type { ModelRoute } from "../models/gateway.ts";
import { type ModelEvent, requestModelEvents } from "../models/modelEvents.ts";
import type { ChatRequest } from "../models/modelServer.ts";
import { failure } from "../shared/errors.ts";
import { eventStreamResponse } from "../shared/eventStream.ts";
import type { App, Group, Services } from "../shared/group.ts";
import { newId } from "../shared/ids.ts";
import { valid } from "../shared/validation.ts";
import { chatBody, toEffort, toModelRequest } from "./chatRequest.ts";
import { editBody, toEditRequest, withoutFence } from "./editRequest.ts";
import { cleanSuggestion, tabBody, toTabRequest } from "./tabRequest.ts";

export const chatGroup: Group = {
  mount(app, services) {
    mountChat(app, services);
    mountEdit(app, services);
    mountTab(app, services);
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

function mountChat(app: App, services: Services): void {
  app.post("/v1/chat", valid("json", chatBody), async (c) => {
    const body = c.req.valid("json");
    const asked = body.model_override ?? "auto";
    const route = await services.models.route(body.model_override, body.model_class);
    const meter = openMeter(services, c.var.account, route, asked);
    const events = await requestModelEvents(
      route.server,
      toModelRequest(body, route.model),
      c.req.raw.signal,
    );
    const notices = route.asAsked
      ? []
      : [
          {
            kind: "model_switch",
            requested: asked,
            served: "auto",
            reason: `${asked} isn't available here.`,
          },
        ];
    return eventStreamResponse(chatEvents(notices, events, meter), routeHeaders(route, asked));
  });
}

async function* chatEvents(
  notices: object[],
  events: AsyncIterable<ModelEvent>,
  meter: Meter,
): AsyncGenerator<object> {
  yield* notices;
  let thinkingSince: number | null = null;
  const endOfThinking = () => {
    const duration_ms = Date.now() - (thinkingSince ?? 0);
    thinkingSince = null;
    return { kind: "thinking", text: "", done: true, duration_ms };
  };
  for await (const event of events) {
    if ("usage" in event) meter(event.usage);
    else if ("thinking" in event) {
      thinkingSince ??= Date.now();
      yield { kind: "thinking", text: event.thinking, done: false };
    } else {
      if (thinkingSince !== null) yield endOfThinking();
      yield { delta: event.text };
    }
  }
  if (thinkingSince !== null) yield endOfThinking();
}

function mountEdit(app: App, services: Services): void {
  app.post("/v1/edit", valid("json", editBody), async (c) => {
    const body = c.req.valid("json");
    const route = await services.models.route("edit");
    const meter = openMeter(services, c.var.account, route, "auto");
    const events = await requestModelEvents(route.server, toEditRequest(body, route.model), c.req.raw.signal);
    const pieces = textOnly(events, meter);
    const replacement = body.selection.trimStart().startsWith("```") ? pieces : withoutFence(pieces);
    return eventStreamResponse(asDeltas(replacement), routeHeaders(route, "auto"));
  });
}

async function* textOnly(events: AsyncIterable<ModelEvent>, meter: Meter): AsyncGenerator<string> {
  for await (const event of events) {
    if ("text" in event) yield event.text;
    else if ("usage" in event) meter(event.usage);
  }
}

async function* asDeltas(pieces: AsyncIterable<string>): AsyncGenerator<object> {
  for await (const delta of pieces) yield { delta };
}

function mountTab(app: App, services: Services): void {
  app.post("/v1/tab/complete", valid("json", tabBody), async (c) => {
    const body = c.req.valid("json");
    const route = await services.models.route("tab");
    const meter = openMeter(services, c.var.account, route, "auto");
    const reply = await route.server.complete(toTabRequest(body, route.model), c.req.raw.signal);
    const { choices, usage } = (await reply.json()) as ChatCompletion;
    if (usage) meter({ input_tokens: usage.prompt_tokens, output_tokens: usage.completion_tokens });
    return c.json({ text: cleanSuggestion(choices[0]?.message.content ?? "", body.prefix) });
  });
}

const completionBody = z.looseObject({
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

/** The OpenAI protocol as it is. The reply isn't touched: its bytes go on as they arrive. */
function mountCompletions(app: App, services: Services): void {
  app.post("/v1/chat/completions", valid("json", completionBody), async (c) => {
    const {
      model: asked,
      model_class,
      model_override,
      max_mode,
      privacy_strict,
      ...body
    } = c.req.valid("json");
    const route = await services.models.route(asked, model_class);
    // The application then asks again with Auto, and says so.
    if (!route.asAsked) throw failure(404, `The model ${asked} isn't available here.`);
    const meter = openMeter(services, c.var.account, route, asked);
    const request = {
      ...body,
      model: route.model,
      reasoning_effort: toEffort(body.reasoning_effort, max_mode),
      ...(body.stream && { stream_options: { include_usage: true } }),
    } as unknown as ChatRequest;
    const reply = await route.server.complete(request, c.req.raw.signal);
    return new Response(reply.body?.pipeThrough(readUsageFromTail(meter)), {
      headers: {
        "content-type": reply.headers.get("content-type") ?? "application/json",
        "cache-control": "no-cache",
        ...routeHeaders(route, asked),
      },
    });
  });
}
