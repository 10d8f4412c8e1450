/**
 * Where the pull requests of a fork's clone go. `gh` asks for that in a terminal only, and opens them in the fork
 * otherwise. The answer is kept where it keeps it too, so that all of its commands follow it.
 */
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { askGhJson } from "./ghJson.ts";
import { getHomeRemote } from "./remotes.ts";
import { readGit, runGit } from "./run.ts";

export interface Fork {
  /** "owner/name" */
  name: string;
  original: string;
}

interface GhRepository {
  nameWithOwner: string;
  parent?: { name: string; owner: { login: string } } | null;
}

/** The fork of which nobody has said yet where its pull requests go; null for other repositories. */
export async function findUndecidedFork(root?: string): Promise<Fork | null> {
  if (await readGit("config --get-regexp '^remote[.].*[.]gh-resolved$'", root)) return null;
  const found = await askGhJson<GhRepository>("repo view --json nameWithOwner,parent", root).catch(
    () => null,
  );
  if (!found?.parent) return null;
  const { name, owner } = found.parent;
  return { name: found.nameWithOwner, original: `${owner.login}/${name}` };
}

export async function decideFork({ original }: Fork, chosen: string, root?: string): Promise<void> {
  const name = quoteShellArg(`remote.${await getHomeRemote(root)}.gh-resolved`);
  await runGit(`config ${name} ${quoteShellArg(chosen === original ? original : "base")}`, root);
}
