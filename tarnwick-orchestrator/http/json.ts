import type { Context } from "hono";
import type { ZodType } from "zod";
import { RequestError } from "../requestError.ts";

/** The checked body of a request; the refusal names the first member that is wrong. */
export async function readBody<T>(context: Context, schema: ZodType<T>): Promise<T> {
  let body: unknown;
  try {
    body = await context.req.json();
  } catch {
    throw new RequestError(400, "The body isn't valid JSON.");
  }
  const result = schema.safeParse(body);
  if (result.success) return result.data;
  const issue = result.error.issues[0];
  const place = issue?.path.join(".");
  throw new RequestError(
    400,
    place ? `${place}: ${issue?.message}` : (issue?.message ?? "The body isn't valid."),
  );
}
