import type { Context } from "hono";
import { HTTPException } from "hono/http-exception";
import type { ContentfulStatusCode } from "hono/utils/http-status";

/** `detail` is a sentence that the application shows to its user unchanged. */
export const failure = (
  status: ContentfulStatusCode,
  detail: string,
  headers: Record<string, string> = {},
): HTTPException => new HTTPException(status, { message: detail, res: new Response(null, { headers }) });

/** Calls of which the application shows the whole body of a refusal to its user. */
const SHOWN_WHOLE = new Set(["/v1/feedback", "/v1/billing/on-demand"]);

export function answerError(error: Error, c: Context): Response {
  const known = error instanceof HTTPException;
  if (!known) console.error(`[control-plane] ${c.req.method} ${c.req.path}:`, error);
  const status = known ? error.status : 500;
  const detail = known && error.message ? error.message : "Something went wrong on the control plane.";
  if (known) for (const [name, value] of error.res?.headers ?? []) c.header(name, value);
  if (SHOWN_WHOLE.has(c.req.path)) return c.text(detail, status);
  // Clients of the OpenAI protocol look for `error.message`.
  return c.json({ detail, error: { message: detail, type: "control_plane_error", code: status } }, status);
}
