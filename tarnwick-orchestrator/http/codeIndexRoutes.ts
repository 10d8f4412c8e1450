/*
 * Lets a caller follow the code index of one folder over a connection, handing what the index
 * returns to whileConnected.
 */
import { Hono } from "hono";
import type { CodeIndexes } from "../codeIndex/codeIndexes.ts";
import type { WorkspaceRoots } from "../workspace/roots.ts";
import { whileConnected } from "./whileConnected.ts";

export function codeIndexRoutes(indexes: CodeIndexes, roots: WorkspaceRoots): Hono {
  const routes = new Hono();
  routes.get(
    "/follow",
    whileConnected((context) => {
      // Without a repo, the root as it was sent, not as resolved, becomes the id. Only the exact
      // text "true" sets startsNew.
      const { root = "", repo = "", new: startsNew } = context.req.query();
      return indexes.follow({
        root: roots.resolve(root),
        repoId: repo || root,
        startsNew: startsNew === "true",
      });
    }),
  );
  return routes;
}
