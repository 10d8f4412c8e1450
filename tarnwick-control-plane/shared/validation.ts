import type { HttpBindings } from "@hono/node-server";
import { zValidator } from "@hono/zod-validator";
import type { MiddlewareHandler } from "hono";
import { bodyLimit } from "hono/body-limit";
import { HTTPException } from "hono/http-exception";
import type { ZodType, z } from "zod";
import { failure } from "./errors.ts";

/** Two screenshots in a chat request; the snapshot of thirty long transcripts. */
export const MAX_BODY = 24 * 1024 * 1024;
/** Of somebody who hasn't signed in: everybody else waits while a large one is read. */
export const MAX_VISITOR_BODY = 100 * 1024;

const ARRIVAL_MS = 60_000;
/** The rest of the body isn't waited for, so nothing else can come this way. */
const LAST = { connection: "close" };

const createSizeLimit = (maxSize: number) =>
  bodyLimit({
    maxSize,
    onError: () => Promise.reject(failure(413, "The request is too large.", LAST)),
  });

/** For those who look at a secret before they read the body, with the same limits. */
export function limitBody(): MiddlewareHandler<{ Bindings: HttpBindings }> {
  const limitSize = createSizeLimit(MAX_BODY);
  return async (c, next) => {
    const { incoming } = c.env;
    const timer = setTimeout(() => incoming.complete || incoming.destroy(), ARRIVAL_MS);
    incoming.once("close", () => clearTimeout(timer));
    return limitSize(c, next);
  };
}

/**
 * Goes on when the whole body is there, so that whatever is checked afterwards still holds when the request is done.
 * Without another limit it has a minute: whoever sends its end later may have lost the right to it.
 */
export function receiveBody(maxSize = MAX_BODY, arrivalMs = ARRIVAL_MS): MiddlewareHandler {
  const limitSize = createSizeLimit(maxSize);
  return async (c, next) => {
    if (c.req.raw.body) {
      const late = Promise.withResolvers<never>();
      const refuse = () => late.reject(failure(408, "The request took too long to arrive. Try again.", LAST));
      const timer = setTimeout(refuse, arrivalMs);
      const arrived = limitSize(c, async () => void (await c.req.arrayBuffer())).catch((error) => {
        throw error instanceof HTTPException ? error : failure(400, "The request broke off.", LAST);
      });
      await Promise.race([arrived, late.promise]).finally(() => clearTimeout(timer));
    }
    await next();
  };
}

/** Messages of our own are sentences, meant for people; the library's say nothing without the field's name. */
function sentenceOf(issue: z.core.$ZodIssue): string {
  const { message, path } = issue;
  if (message.endsWith(".")) return message;
  if (issue.code === "too_big" && issue.origin === "string")
    return `This is too long: there is room for ${issue.maximum.toLocaleString("en-US")} characters.`;
  return path.length > 0 ? `${path.join(".")}: ${message}` : message;
}

/** Checks a request's JSON body, query or form; the handler reads the record with `c.req.valid(...)`. */
export const valid = <Target extends "json" | "query" | "form", Schema extends ZodType>(
  target: Target,
  schema: Schema,
) =>
  zValidator(target, schema, (result) => {
    if (result.success) return;
    const issue = result.error.issues[0];
    throw failure(422, issue ? sentenceOf(issue) : "Invalid request.");
  });
