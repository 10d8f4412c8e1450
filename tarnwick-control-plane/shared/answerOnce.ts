import type { MiddlewareHandler } from "hono";
import { REPEAT_HEADER, REPEATED_FOR_MS } from "../../src/lib/repeatedRequests.ts";
import type { SignedIn } from "../group.ts";

/** Longer answers are files and lists, not what becomes of a change. */
const LONGEST = 100_000;

/**
 * A change that is sent again, because the connection broke before its answer came, is made once. Whoever repeats it
 * while it is still being made waits for the same answer.
 */
export function answerOnce(): MiddlewareHandler<{ Variables: SignedIn }> {
  const answers = new Map<string, Promise<Response | null>>();
  return async (c, next) => {
    const id = c.req.method === "POST" && c.req.header(REPEAT_HEADER);
    if (!id) return next();
    const key = `${c.var.account.id} ${c.req.path} ${id}`;
    for (let known = answers.get(key); known; known = answers.get(key)) {
      const answer = await known;
      if (answer) return answer.clone();
    }
    const answer = Promise.withResolvers<Response | null>();
    answers.set(key, answer.promise);
    try {
      await next();
    } finally {
      const kept = await copyOf(c.res).catch(() => null);
      if (!kept) answers.delete(key);
      answer.resolve(kept);
    }
    setTimeout(() => answers.delete(key), REPEATED_FOR_MS).unref();
  };
}

/** Null for what may be tried anew, or isn't complete yet. */
async function copyOf(answer: Response): Promise<Response | null> {
  const type = answer.headers.get("content-type") ?? "";
  if (!answer.ok || (answer.body && !type.startsWith("application/json"))) return null;
  const text = answer.body && (await answer.clone().text());
  return text && text.length > LONGEST ? null : new Response(text, answer);
}
