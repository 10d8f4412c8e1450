import type { Call } from "../../testing/strangers.ts";

/** For an item with the ids `id` and `comment`. */
export const commentRoutes = (kind: "boards" | "flows"): Record<string, Call> => {
  const path = `/v1/design/${kind}/:id/comments`;
  return {
    [`GET ${path}`]: {},
    [`POST ${path}`]: { body: { body: "hello" } },
    [`POST ${path}/:comment/resolve`]: { body: { resolved: true } },
    [`DELETE ${path}/:comment`]: {},
  };
};
