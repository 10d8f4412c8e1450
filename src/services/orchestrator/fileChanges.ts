import type { ChangesOfFile, OwnPart, StepResult, WayBack } from "../../lib/fileChanges.ts";
import { serviceFor } from "./baseUrl.ts";
import { expectOkWithBody, sendJson } from "./http.ts";
import { foldersKnown } from "./workspace.ts";

async function ask<Answer>(what: string, at: string, files: readonly object[]): Promise<Answer[]> {
  if (files.length === 0) return [];
  await foldersKnown();
  const { base, root } = serviceFor(at);
  const reply = await sendJson("POST", `/v1/changes/${what}`, { root, files }, undefined, base);
  await expectOkWithBody(what, reply);
  return (await reply.json()) as Answer[];
}

/** How the files would be without these changes. */
export const planWayBack = (root: string, files: readonly ChangesOfFile[]) =>
  ask<WayBack>("way-back", root, files);

/** Brings files from one state to another, unless they have changed meanwhile. */
export const takeSteps = (
  root: string,
  files: readonly { path: string; from: string | null; to: string | null }[],
) => ask<StepResult>("steps", root, files);

/** What these changes make of the last commit. */
export const findOwnParts = (root: string, files: readonly ChangesOfFile[]) =>
  ask<OwnPart>("own-parts", root, files);
