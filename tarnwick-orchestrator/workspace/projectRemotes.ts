/** A project's own remotes, and what git knows to have come from them. */
import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { askGit, type Moves } from "./commitOrigins.ts";

export interface Project {
  remotes: string[];
  /** Where they are: the user may give them other names. */
  addresses?: string[];
  /** Everything in their history is known. */
  commits: string[];
}

export function readNote(records: string, name: string): string {
  const file = path.join(records, name);
  return existsSync(file) ? readFileSync(file, "utf8") : "";
}

export interface Remote {
  name: string;
  address: string;
}

/** As git notes it with what it has fetched. */
const plainAddress = (url: string): string =>
  url
    .replace(/^([^/]*:\/\/)?[^/@]*@/, "$1")
    .replace(/\/+$/, "")
    .replace(/\.git$/, "");

export const remotesOf = async (top: string): Promise<Remote[]> =>
  (await askGit(top, "remote", "-v")).flatMap((line) => {
    const [, name, url] = /^(.*?)\t(.*) \(fetch\)/.exec(line) ?? [];
    return name && url ? [{ name, address: plainAddress(url) }] : [];
  });

export const isKnown = ({ name, address }: Remote, { remotes, addresses = [] }: Project): boolean =>
  remotes.includes(name) || addresses.includes(address);

/** Where git keeps what are no branches of a remote: everybody's pull requests, for instance. */
async function placesOfOthers(top: string, moves: Moves): Promise<string[]> {
  const settings = ["config", "-z", "--get-regexp", String.raw`^remote\..*\.fetch$`];
  // Without any, git answers with a failure.
  const lines = await askGit(top, ...settings).catch(() => []);
  const named = lines.flatMap((line) => {
    const [source = "", target = ""] = line.split(":");
    return target && !/^\+?refs\/heads\//.test(source) ? [target] : [];
  });
  // What was fetched by a command alone.
  const noted = [...moves].filter(([, log]) => log.some(({ action }) => action.endsWith(": storing ref")));
  return [...named, ...noted.map(([place]) => place)];
}

/** Not everything that is fetched gets a name here. */
const fetchedFrom = (records: string, addresses: readonly string[]): string[] =>
  readNote(records, "FETCH_HEAD")
    .split("\n")
    .flatMap((line) => {
      const [, id, address] = /^(\w+)\t[^\t]*\t(?:branch|tag) '.*' of (.*)/.exec(line) ?? [];
      return id && address && addresses.includes(address) ? [id] : [];
    });

/** Revisions of which everything in their history is the project's own, as all that its `remotes` had. */
export async function ownRevisions(
  top: string,
  records: string,
  moves: Moves,
  known: Project,
  remotes: readonly Remote[],
): Promise<string[]> {
  const others = await placesOfOthers(top, moves);
  const isOthers = (place: string) =>
    others.some((pattern) => {
      const [start = "", end = ""] = pattern.split("*");
      return pattern.includes("*") ? place.startsWith(start) && place.endsWith(end) : place === pattern;
    });
  const excluded = others.map((place) => `--exclude=${place}`);
  const branches = remotes.flatMap(({ name }) => [...excluded, `--glob=refs/remotes/${name}/*`]);
  // A branch may have been put elsewhere since.
  const logs = [...moves].filter(
    ([place]) => !isOthers(place) && remotes.some(({ name }) => place.startsWith(`refs/remotes/${name}/`)),
  );
  const earlier = logs.flatMap(([, log]) => log.map(({ id }) => id));
  const addresses = remotes.map(({ address }) => address);
  return [...branches, ...earlier, ...fetchedFrom(records, addresses), ...known.commits];
}
