/*
 * Answers three questions about files that agents have changed: how each could be put back, what
 * came of putting it back, and which part of it is the agent's own for a commit. Each route checks
 * the body, turns names into places below the root and works through the files by inTurns. A
 * failure in planning or taking a step becomes that file's own result, so the remaining files
 * still get theirs.
 */
import path from "node:path";
import { Hono } from "hono";
import { z } from "zod";
import type { OwnPart, StepResult, WayBack } from "../../src/lib/fileChanges.ts";
import { messageOf } from "../../src/lib/messageOf.ts";
import { isLink } from "../changes/fileState.ts";
import { inTurns } from "../changes/inTurns.ts";
import type { KeptFiles } from "../changes/keptFiles.ts";
import {
  isReplacedByLink,
  NOBODY_KNOWS,
  namesIn,
  planCommit,
  planWayBack,
  takeStep,
} from "../changes/takeBack.ts";
import type { WorkspaceRoots } from "../workspace/roots.ts";
import { readBody } from "./json.ts";

/**
 * Names the state of a file, where null stands for no file: a step to null is a removal.
 */
const state = z.string().nullable();
/**
 * before and after may be null but not absent. An entry with neither key therefore fails the first
 * shape and is tried as a unified diff.
 */
const change = z.union([
  z.object({
    before: state,
    after: state,
    wasCommitted: z.boolean().optional(),
    isAside: z.boolean().optional(),
    isUndo: z.boolean().optional(),
  }),
  z.object({ unified: z.string() }),
]);
const file = z.object({ path: z.string().min(1), changes: z.array(change) });
const wayBackBody = z.object({ root: z.string().min(1), files: z.array(file) });
const stepsBody = z.object({
  root: z.string().min(1),
  files: z.array(z.object({ path: z.string().min(1), from: state, to: state })),
});
/**
 * origins are further files with changes of their own, each located by itself and given to
 * planCommit beside the file's own changes.
 */
const commitBody = z.object({
  root: z.string().min(1),
  files: z.array(file.extend({ origins: z.array(file).optional() })),
});

/** What agents have changed: taking it back, and telling it apart from what others have. */
export function changeRoutes(kept: KeptFiles, roots: WorkspaceRoots): Hono {
  const routes = new Hono();
  /** A link may lead out of the folder, and yet be removed or put back. */
  const locate = (root: string, name: string, states: readonly (string | null)[]) =>
    states.some(isLink)
      ? path.join(roots.resolvePath(root, path.dirname(name)), path.basename(name))
      : roots.resolvePath(root, name);

  const isReplaced = (root: string, { path: name, changes }: z.infer<typeof file>) => {
    const folder = roots.resolve(root);
    return isReplacedByLink(folder, path.join(folder, name), changes);
  };

  routes.post("/way-back", async (context) => {
    const { root, files } = await readBody(context, wayBackBody);
    const ways = await inTurns(files, async (file): Promise<WayBack> => {
      const { path: name, changes } = file;
      // Being async matters: what locate throws on the spot becomes a rejection too, which the
      // catch below sees. Called directly, one bad path would fail the whole request.
      const plan = async () =>
        planWayBack(locate(root, name, namesIn(changes)), changes, kept, isReplaced(root, file));
      // A file whose plan fails is reported as clashing, with no state to start from, instead of
      // as ready to be taken back.
      return { path: name, ...(await plan().catch(() => ({ from: null, clashes: true }))) };
    });
    return context.json(ways);
  });

  routes.post("/steps", async (context) => {
    const { root, files } = await readBody(context, stepsBody);
    const take = async ({ path: name, from, to }: (typeof files)[number]): Promise<StepResult> => {
      const step = async () =>
        takeStep(roots.resolve(root), locate(root, name, [from, to]), { from, to }, kept);
      // A failed step leaves its message as the problem and doesn't stop the others, so a request
      // can end partly done.
      return { path: name, problem: await step().catch(messageOf) };
    };
    // A file may come where a folder was, or the other way round.
    const removed = await inTurns(
      files.filter(({ to }) => to === null),
      take,
    );
    // Runs only after all removals have been tried. If file "a" goes and "a/b.txt" comes, writing
    // first would find a file where the folder has to be.
    const written = await inTurns(
      files.filter(({ to }) => to !== null),
      take,
    );
    // Removals stand first whatever the order of the request: for x written and y removed the
    // answer is y, x. Callers have to match results by path, not by position.
    const results = [...removed, ...written];
    return context.json(results);
  });

  routes.post("/own-parts", async (context) => {
    const { root, files } = await readBody(context, commitBody);
    const parts = await inTurns(files, async (file): Promise<OwnPart> => {
      const { path: name, changes, origins = [] } = file;
      // The commit of the link takes it away.
      if (isReplaced(root, file)) return { path: name, ...NOBODY_KNOWS, isBegun: false };
      // A function and not a list, so that an origin that can't be located fails inside plan and
      // yields NOBODY_KNOWS for this file alone.
      const places = () =>
        origins.map((origin) => ({
          file: locate(root, origin.path, namesIn(origin.changes)),
          changes: origin.changes,
        }));
      const plan = async () =>
        planCommit(roots.resolve(root), locate(root, name, namesIn(changes)), changes, kept, places());
      return { path: name, ...(await plan().catch(() => NOBODY_KNOWS)) };
    });
    return context.json(parts);
  });
  return routes;
}
