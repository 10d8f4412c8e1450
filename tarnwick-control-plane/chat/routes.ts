/*
 * Serves the chat, edit, tab and completions endpoints. The first three share one path: the body
 * is checked, a route is chosen, openMeter refuses a workspace whose budget is used up, and only
 * then is the model asked; the answer is reshaped on its way out. Chat and edit stream theirs,
 * while tab gathers the whole text first because it has to be cleaned as one piece. Tab requests
 * also share sets of model names in server.manners, so what one request learns about a model
 * decides how later ones are answered.
 */
import type { Spoken } from "../../src/lib/modelChat/answerText.ts";
import { wholeText } from "../../src/lib/modelChat/requestAnswer.ts";
import { whileSignedIn } from "../accounts/session.ts";
import { openMeter } from "../billing/metering.ts";
import type { App, Group, Services } from "../group.ts";
import { NO_ANSWER } from "../models/ask.ts";
import { requestModelEvents, textOnly } from "../models/modelEvents.ts";
import { failure } from "../shared/errors.ts";
import { eventStreamResponse } from "../shared/eventStream.ts";
import { valid } from "../shared/validation.ts";
import { chatBody, shortenFor, toModelRequest } from "./chatRequest.ts";
import { completeChat, completionBody, routeHeaders } from "./completions.ts";
import { editBody, FILE_WINDOW, toEditRequest } from "./editRequest.ts";
import { insertedText } from "./insertedText.ts";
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
    // The meter needs the route, since the price is looked up by route.model. With asked as "auto"
    // the cost goes to the "auto" pool, with a model's own name to "api".
    const meter = openMeter(services, c.var.account, route, asked);
    const events = await requestModelEvents(
      route.server,
      toModelRequest(body, route.model),
      whileSignedIn(c, services.db),
      meter,
      { shorten: shortenFor(body) },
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
    return eventStreamResponse(chatEvents(notices, events), routeHeaders(route, asked));
  });
}

/**
 * Only text that isn't blank counts as an answer, and a retraction takes that back, so a stream of
 * thoughts, blanks or withdrawn text ends in the failure. Thoughts are closed by the next text or
 * by the end of the stream: begun at 1000 ms and followed by text at 3500 ms, they give a
 * duration_ms of 2500.
 */
async function* chatEvents(notices: object[], events: AsyncIterable<Spoken>): AsyncGenerator<object> {
  yield* notices;
  let thinkingSince: number | null = null;
  let hasAnswered = false;
  const endOfThinking = () => {
    const duration_ms = Date.now() - (thinkingSince ?? 0);
    thinkingSince = null;
    return { kind: "thinking", text: "", done: true, duration_ms };
  };
  for await (const event of events) {
    if ("retracted" in event) {
      hasAnswered = false;
      yield { kind: "retract" };
    } else if ("thinking" in event) {
      thinkingSince ??= Date.now();
      yield { kind: "thinking", text: event.thinking, done: false };
    } else {
      if (thinkingSince !== null) yield endOfThinking();
      hasAnswered ||= event.text.trim() !== "";
      yield { delta: event.text };
    }
  }
  if (thinkingSince !== null) yield endOfThinking();
  if (!hasAnswered) throw failure(502, NO_ANSWER);
}

/** Characters of the file without which a selection can hardly be understood. */
const LEAST_AROUND = 500;

function mountEdit(app: App, services: Services): void {
  app.post("/v1/edit", valid("json", editBody), async (c) => {
    const body = c.req.valid("json");
    const route = await services.models.route("edit");
    const meter = openMeter(services, c.var.account, route, "auto");
    let around = Math.min(FILE_WINDOW, body.full_file.length);
    // Keeps its state between calls, each of which halves the window. From 3000 characters it
    // tries 1500 and 750; 375 is no longer above LEAST_AROUND, so null says that nothing shorter
    // is worth sending.
    const shorten = () => {
      around = Math.floor(around / 2);
      return around > LEAST_AROUND ? toEditRequest(body, route.model, around) : null;
    };
    const events = await requestModelEvents(
      route.server,
      toEditRequest(body, route.model),
      whileSignedIn(c, services.db),
      meter,
      { isFinal: true, shorten },
    );
    const pieces = textOnly(events);
    const { language, selection, full_file } = body;
    // A selection that isn't found gives -1, which Math.max turns into an empty text before it
    // instead of a cut from the file's end.
    const before = full_file.slice(0, Math.max(0, full_file.indexOf(selection)));
    // A selection that itself begins with a fence or tag may rightly get one back, so the answer
    // then bypasses insertedText.
    const isMarked = /^\s*(```|~~~|<selection>)/.test(selection);
    const replacement = isMarked ? pieces : insertedText(pieces, { language, before, selection });
    return eventStreamResponse(asDeltas(replacement), routeHeaders(route, "auto"));
  });
}

async function* asDeltas(pieces: AsyncIterable<string>): AsyncGenerator<object> {
  for await (const delta of pieces) yield { delta };
}

function mountTab(app: App, services: Services): void {
  app.post("/v1/tab/complete", valid("json", tabBody), async (c) => {
    const body = c.req.valid("json");
    const route = await services.models.route("tab");
    const meter = openMeter(services, c.var.account, route, "auto");
    const { model, server } = route;
    const { known, tried, ponder, startThinking } = server.manners;
    // Every key would cost thoughts that lead to nothing.
    if (ponder.has(model)) return c.json({ text: "" });
    const complete = async (max_tokens: number, signal: AbortSignal) => {
      let isCutOff = false;
      const onCutOff = () => {
        isCutOff = true;
      };
      const request = toTabRequest({ ...body, max_tokens }, model);
      const text = await wholeText(await requestModelEvents(server, request, signal, meter, { onCutOff }));
      // All tokens went without a visible word, so later requests for this model get an empty text
      // without asking it.
      if (isCutOff && !text.trim()) ponder.add(model);
      return { text, isCutOff };
    };
    const { text, isCutOff } = await complete(body.max_tokens, c.req.raw.signal);
    // A text that was cut off is only shown for models in known; one that ended by itself is shown
    // for any.
    if (!isCutOff || known.has(model)) {
      const { prefix, suffix, language } = body;
      let added = "";
      for await (const part of insertedText([text], { language, before: prefix })) added += part;
      // If the text still repeats the line, cleanSuggestion drops that part: after "  return " the
      // suggestion "  return x;" becomes "x;".
      return c.json({ text: cleanSuggestion(added, prefix, suffix) });
    }
    // It may be the beginning of thoughts that nothing marks. Only their end would show it.
    if (!ponder.has(model) && !tried.has(model)) {
      // Marked before the trial starts, so that requests arriving meanwhile don't start another. A
      // failed trial removes the mark and a later request may try again.
      tried.add(model);
      // Not awaited: the user gets an empty text at once. It has a signal of its own because the
      // request's would end with the request.
      complete(TO_THE_END, AbortSignal.timeout(TRIAL_MS))
        .then((whole) => {
          if (whole.isCutOff || startThinking.has(model)) ponder.add(model);
        })
        .catch(() => tried.delete(model));
    }
    return c.json({ text: "" });
  });
}

/** Tokens that are enough for thoughts about a few words of code. */
const TO_THE_END = 4000;
const TRIAL_MS = 120_000;

function mountCompletions(app: App, services: Services): void {
  app.post("/v1/chat/completions", valid("json", completionBody), (c) =>
    completeChat(services, c.var.account, c.req.valid("json"), whileSignedIn(c, services.db)),
  );
}
