import type { ChatCompletion } from "openai/resources/chat/completions";
import { type Meter, openMeter } from "../billing/metering.ts";
import type { App, Group, Services } from "../group.ts";
import { type ModelEvent, requestModelEvents } from "../models/modelEvents.ts";
import { eventStreamResponse } from "../shared/eventStream.ts";
import { valid } from "../shared/validation.ts";
import { chatBody, toModelRequest } from "./chatRequest.ts";
import { completeChat, completionBody, routeHeaders } from "./completions.ts";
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
    return c.json({ text: cleanSuggestion(choices[0]?.message.content ?? "", body.prefix, body.suffix) });
  });
}

function mountCompletions(app: App, services: Services): void {
  app.post("/v1/chat/completions", valid("json", completionBody), (c) =>
    completeChat(services, c.var.account, c.req.valid("json"), c.req.raw.signal),
  );
}
