import { CHECK_CONNECTION, messageOf } from "./messageOf.ts";

/** Said wherever something needs the server with the user's account while that is stopped or updated. */
export const SERVER_AWAY = "The Tarnwick server doesn't answer at the moment.";

/** The server says in JSON why it refuses. What stands before it answers with a page, a word or nothing. */
export function isServerAway(status: number, body: string): boolean {
  if (status < 502 || status > 504) return false;
  try {
    JSON.parse(body);
    return false;
  } catch {
    return true;
  }
}

/** A call to the server that failed on its way. What else is wrong, such as its certificate, keeps its own words. */
export const failureOnTheWay = (error: unknown): unknown =>
  messageOf(error).endsWith(CHECK_CONNECTION) ? new Error(SERVER_AWAY, { cause: error }) : error;
