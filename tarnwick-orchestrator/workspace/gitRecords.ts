/**
 * What git follows in a repository's records besides settings and hooks: links that lead out of them, and the next steps
 * of work that was stopped in the middle.
 */
import { lstatSync, readlinkSync, statSync } from "node:fs";
import { readdir, readFile } from "node:fs/promises";
import path from "node:path";
import { placeNamed } from "./gitFolders.ts";
import { isInside, realPlace } from "./roots.ts";

/** Folders whose files git writes to, sends or takes over as they are; so it does with all files beside them. */
const FOLLOWED = ["logs", "rebase-merge", "rebase-apply", "sequencer", "rr-cache", "lfs", "worktrees"];
const MOST_LINKS = 40;

/** Where writing to the link would write, also when nothing is there yet. */
function endOf(link: string): string {
  let place = link;
  for (let links = 0; links < MOST_LINKS; links++) {
    if (!lstatSync(place, { throwIfNoEntry: false })?.isSymbolicLink()) break;
    place = placeNamed(path.dirname(place), readlinkSync(place));
  }
  return place;
}

/** git may just have done its work and removed the place. */
function unlessGone<T>(none: T): (error: NodeJS.ErrnoException) => T {
  return (error) => {
    if (error.code === "ENOENT" || error.code === "ENOTDIR") return none;
    throw error;
  };
}

async function linksOutOf(records: string, folder = records): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(unlessGone([]));
  const found = entries.map(async (entry) => {
    const place = path.join(folder, entry.name);
    const isFollowed = folder !== records || FOLLOWED.includes(entry.name);
    if (entry.isDirectory()) return isFollowed ? linksOutOf(records, place) : [];
    if (!entry.isSymbolicLink()) return [];
    const isFolder = statSync(place, { throwIfNoEntry: false })?.isDirectory();
    const end = endOf(place);
    return (isFolder && !isFollowed) || isInside(records, end) ? [] : [`${place} leads to ${end}`];
  });
  return (await Promise.all(found)).flat();
}

/** git makes no links there, and looking through the records of a large repository takes a moment. */
const withoutLinks = new Set<string>();

async function findLinks(folder: string): Promise<string[]> {
  const stats = statSync(folder, { throwIfNoEntry: false });
  if (!stats?.isDirectory()) return [];
  const name = [folder, stats.dev, stats.ino].join();
  if (withoutLinks.has(name)) return [];
  const links = await linksOutOf(realPlace(folder));
  if (links.length === 0) withoutLinks.add(name);
  return links;
}

const HARMLESS_STEP =
  /^(#.*|pick|p|reword|r|edit|e|squash|s|fixup|f|drop|d|break|b|label|l|reset|t|merge|m|update-ref|u|noop)?(\s|$)/;
/** Any other one is a program. */
export const MERGE_STRATEGY = /^(ort|recursive|resolve|octopus|ours|subtree)?\s*$/;

async function strangeLines(file: string, harmless: RegExp): Promise<string[]> {
  const text = await readFile(file, "utf8").catch(unlessGone(""));
  const lines = text.split("\n").filter((line) => !harmless.test(line));
  return lines.map((line) => `${file}: ${line}`);
}

/** Files that name remotes, as git had them before its settings did. */
async function oldRemotes(common: string): Promise<string[]> {
  const folders = ["remotes", "branches"].map((name) => path.join(common, name));
  const files = folders.map(async (folder) =>
    (await readdir(folder).catch(unlessGone([]))).map((name) => path.join(folder, name)),
  );
  return (await Promise.all(files)).flat();
}

/** `folder`: of one work tree; `common`: what it shares with others. */
export async function strangeRecords(folder: string, common: string): Promise<string[]> {
  const found = await Promise.all([
    ...[...new Set([folder, common])].map(findLinks),
    oldRemotes(common),
    strangeLines(path.join(folder, "rebase-merge/git-rebase-todo"), HARMLESS_STEP),
    strangeLines(path.join(folder, "rebase-merge/strategy"), MERGE_STRATEGY),
  ]);
  return found.flat();
}
