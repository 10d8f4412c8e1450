/**
 * What git follows in a repository's records besides settings and hooks: links that lead out of them, and the next steps
 * of work that was stopped in the middle.
 */
import { readlinkSync, statSync } from "node:fs";
import { readdir } from "node:fs/promises";
import path from "node:path";
import { placeNamed } from "./gitFolders.ts";
import { isInside, realPlace, standingAt } from "./roots.ts";

/** Folders whose files git writes to, sends or takes over as they are; so it does with all files beside them. */
const FOLLOWED = ["logs", "rebase-merge", "rebase-apply", "sequencer", "rr-cache", "lfs", "worktrees"];
const MOST_LINKS = 40;

/** Where writing to the link would write, also when nothing is there yet. */
function endOf(link: string): string {
  let place = link;
  for (let links = 0; links < MOST_LINKS; links++) {
    if (!standingAt(place)?.isSymbolicLink()) break;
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

/** This very folder, and not another one that has come into its place. */
function nameOf(folder: string): string | null {
  const stats = statSync(folder, { throwIfNoEntry: false });
  return stats?.isDirectory() ? [folder, stats.dev, stats.ino].join() : null;
}

/** git makes no links there, and looking through the records of a large repository takes a moment. */
const withoutLinks = new Set<string>();

async function findLinks(folder: string): Promise<string[]> {
  const name = nameOf(folder);
  if (!name || withoutLinks.has(name)) return [];
  const links = await linksOutOf(realPlace(folder));
  if (links.length === 0) withoutLinks.add(name);
  return links;
}

/** Files that name remotes, as git had them before its settings did. */
async function oldRemotes(common: string): Promise<string[]> {
  const folders = ["remotes", "branches"].map((name) => path.join(common, name));
  const files = folders.map(async (folder) =>
    (await readdir(folder).catch(unlessGone([]))).map((name) => path.join(folder, name)),
  );
  return (await Promise.all(files)).flat();
}

/** Their next steps, options and messages lie there, to be carried out by whoever goes on. */
const STOPPED_WORK = ["rebase-merge", "rebase-apply", "sequencer"];

/** What stops there later on was begun here. */
const withoutWork = new Set<string>();

function stoppedWork(folder: string): string[] {
  const name = nameOf(folder);
  if (!name || withoutWork.has(name)) return [];
  const places = STOPPED_WORK.map((entry) => path.join(folder, entry));
  const found = places.filter(standingAt);
  if (found.length === 0) withoutWork.add(name);
  return found.map((place) => `${place}: work that somebody has begun`);
}

/** `folder`: of one work tree; `common`: what it shares with others. `mayGoOn`: git is to do more than to look. */
export async function strangeRecords(folder: string, common: string, mayGoOn: boolean): Promise<string[]> {
  const stopped = stoppedWork(folder);
  const found = await Promise.all([...[...new Set([folder, common])].map(findLinks), oldRemotes(common)]);
  return [...found.flat(), ...(mayGoOn ? stopped : [])];
}
