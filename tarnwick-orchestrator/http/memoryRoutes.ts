/*
 * Serves the memory of a root over HTTP: /list gives its items and /file the content at one path,
 * with a missing query value passed on as an empty string.
 */
import { Hono } from "hono";
import type { MemoryStore } from "../memory/memoryStore.ts";
import type { WorkspaceRoots } from "../workspace/roots.ts";

export function memoryRoutes(memory: MemoryStore, roots: WorkspaceRoots): Hono {
  const routes = new Hono();
  routes.get("/list", async (context) => {
    return context.json({ items: await memory.list(roots.resolve(context.req.query("root") ?? "")) });
  });
  routes.get("/file", async (context) => {
    const { root = "", path = "" } = context.req.query();
    return context.json({ content: await memory.read(path, roots.resolve(root)) });
  });
  return routes;
}
