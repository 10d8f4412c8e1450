import { zValidator } from "@hono/zod-validator";
import { bodyLimit } from "hono/body-limit";
import type { ZodType } from "zod";
import { failure } from "./errors.ts";

/** Two screenshots in a chat request; the snapshot of thirty long transcripts. */
export const MAX_BODY = 24 * 1024 * 1024;
/** Of somebody who hasn't signed in: everybody else waits while a large one is read. */
export const MAX_VISITOR_BODY = 100 * 1024;

export const limitBody = (maxSize = MAX_BODY) =>
  bodyLimit({
    maxSize,
    // The rest of the body isn't waited for, so nothing else can come this way.
    onError: () => Promise.reject(failure(413, "The request is too large.", { connection: "close" })),
  });

/** Checks a request's JSON body, query or form; the handler reads the record with `c.req.valid(...)`. */
export const valid = <Target extends "json" | "query" | "form", Schema extends ZodType>(
  target: Target,
  schema: Schema,
) =>
  zValidator(target, schema, (result) => {
    if (result.success) return;
    const issue = result.error.issues[0];
    const message = issue?.message ?? "Invalid request.";
    // Messages of our own are sentences, meant for people; the library's say nothing without the field's name.
    const place = message.endsWith(".") ? "" : issue?.path.join(".");
    throw failure(422, place ? `${place}: ${message}` : message);
  });
