import type { Call } from "../testing/strangers.ts";
import type { Commented } from "./routes.ts";

/** For an item with the ids `id` and `comment`. */
export const commentRoutes = (path: Commented["path"]): Record<string, Call> => ({
  [`GET ${path}/:id/comments`]: {},
  [`POST ${path}/:id/comments`]: { body: { body: "hello" } },
  [`POST ${path}/:id/comments/:comment/resolve`]: { body: { resolved: true } },
  [`DELETE ${path}/:id/comments/:comment`]: {},
});
