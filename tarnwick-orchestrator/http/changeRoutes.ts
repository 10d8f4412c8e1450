import { Hono } from "hono";
import { z } from "zod";
import type { OwnPart, StepResult, WayBack } from "../../src/lib/fileChanges.ts";
import { messageOf } from "../../src/lib/messageOf.ts";
import type { KeptFiles } from "../changes/keptFiles.ts";
import { planCommit, planWayBack, takeStep } from "../changes/takeBack.ts";
import type { WorkspaceRoots } from "../workspace/roots.ts";
import { readBody } from "./json.ts";

const state = z.string().nullable();
const change = z.union([z.object({ before: state, after: state }), z.object({ unified: z.string() })]);
const file = z.object({ path: z.string().min(1), changes: z.array(change) });
const wayBackBody = z.object({ root: z.string().min(1), files: z.array(file) });
const stepsBody = z.object({
  root: z.string().min(1),
  files: z.array(z.object({ path: z.string().min(1), from: state, to: state })),
});
const commitBody = z.object({
  root: z.string().min(1),
  files: z.array(file.extend({ from: z.int().min(0) })),
});

/** What agents have changed: taking it back, and telling it apart from what others have. */
export function changeRoutes(kept: KeptFiles, roots: WorkspaceRoots): Hono {
  const routes = new Hono();

  routes.post("/way-back", async (context) => {
    const { root, files } = await readBody(context, wayBackBody);
    const ways: WayBack[] = [];
    for (const { path, changes } of files)
      ways.push({ path, ...(await planWayBack(roots.resolvePath(root, path), changes, kept)) });
    return context.json(ways);
  });

  routes.post("/steps", async (context) => {
    const { root, files } = await readBody(context, stepsBody);
    const results: StepResult[] = [];
    for (const { path, ...step } of files) {
      const place = roots.resolvePath(root, path);
      const problem = await takeStep(roots.resolve(root), place, step, kept).catch(messageOf);
      results.push({ path, problem });
    }
    return context.json(results);
  });

  routes.post("/own-parts", async (context) => {
    const { root, files } = await readBody(context, commitBody);
    const parts: OwnPart[] = [];
    for (const { path, changes, from } of files) {
      const place = roots.resolvePath(root, path);
      parts.push({ path, ...(await planCommit(roots.resolve(root), place, changes, from, kept)) });
    }
    return context.json(parts);
  });
  return routes;
}
