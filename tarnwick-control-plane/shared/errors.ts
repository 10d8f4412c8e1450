import type { Context } from "hono";
import { HTTPException } from "hono/http-exception";
import { routePath } from "hono/route";
import type { ContentfulStatusCode } from "hono/utils/http-status";
import { retryAfterMs } from "../../src/lib/retryAfter.ts";
import { DISK_FULL, isDiskFull } from "./disk.ts";
import { noticePage } from "./page.ts";

/**
 * `detail` is a sentence that the application shows to its user unchanged, or a record that the caller reads
 * (the present version of a board that somebody else changed). The sentence of a record is its `detail` or `error`.
 */
export const failure = (
  status: ContentfulStatusCode,
  detail: string | object,
  headers: Record<string, string> = {},
): HTTPException =>
  new HTTPException(status, {
    message: typeof detail === "string" ? detail : sentenceOf(detail),
    cause: typeof detail === "string" ? undefined : detail,
    res: new Response(null, { headers }),
  });

/** What may work a little later: no connection, or a service that is busy. Jobs then try again. */
export class PassingFailure extends HTTPException {
  /** For how long the service wants to be left alone. */
  readonly waitMs: number;

  constructor(status: ContentfulStatusCode, message: string, retryAfter?: string | null) {
    super(status, {
      message,
      res: new Response(null, retryAfter ? { headers: { "retry-after": retryAfter } } : {}),
    });
    this.waitMs = retryAfterMs(retryAfter);
  }
}

/** Whether a service that answers so may answer otherwise a little later. */
export const isBusy = (status: number): boolean => status === 429 || status >= 500;

function sentenceOf(record: object): string {
  const { detail, error } = record as { detail?: unknown; error?: unknown };
  return String(detail ?? error ?? "This wasn't possible.");
}

/** Calls of which the application, or git's client, shows the whole body of a refusal to its user. */
const SHOWN_WHOLE =
  /^\/v1\/(feedback$|billing\/on-demand$|core\/git\/|environments(\/[^/]+(\/(versions|rollback|secrets)\b.*)?)?$)/;

/** Somebody has followed a link or sent a form in a browser, and reads the answer there. */
const isPageView = ({ req }: Context) => Boolean(req.header("accept")?.includes("text/html"));

export function answerError(cause: Error, c: Context): Response {
  const error = isDiskFull(cause) ? failure(507, DISK_FULL) : cause;
  const known = error instanceof HTTPException;
  // Some addresses hold a secret, such as those of web hooks: only the route is told.
  if (!known) console.error(`[control-plane] ${c.req.method} ${routePath(c, -1)}:`, error);
  const status = known ? error.status : 500;
  const message = known && error.message ? error.message : "Something went wrong on the control plane.";
  if (known) for (const [name, value] of error.res?.headers ?? []) c.header(name, value);
  if (SHOWN_WHOLE.test(c.req.path) && !(known && error.cause)) return c.text(message, status);
  // Clients of the OpenAI protocol look for `error.message`.
  if (isPageView(c)) return c.html(noticePage("This didn't work", message), status) as Response;
  const detail = known && error.cause ? error.cause : message;
  return c.json({ detail, error: { message, type: "control_plane_error", code: status } }, status);
}
