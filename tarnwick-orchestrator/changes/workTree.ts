import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import { SKIPPED_FOLDERS } from "../../src/lib/fileListing.ts";
import { copyIndex } from "../git/git.ts";
import { quietGit } from "../workspace/quietGit.ts";
import { isBehindLink, isInside, realPlace } from "../workspace/roots.ts";

/** git then remembers which folders hold nothing new. It does so for one way of asking only. */
const LOOK = ["-c", "core.untrackedCache=true", "-c", "status.showUntrackedFiles=all"];

export interface Listing {
  /** The commit that the files are compared with; "" before the first. */
  head: string;
  /** What a merge, or a step of a rebase, has made of the files that isn't committed yet. */
  merging?: Merging;
  stashes: number;
  /** Full paths of all files that aren't as in that commit, the new ones too. */
  files: string[];
  /** The files among these that the commit doesn't have. */
  news: Set<string>;
  /** Full paths of those that lie beside the folder, in the same repository. */
  beside: string[];
  /** Full paths of the repositories within that this one knows nothing of. */
  repositories: string[];
}

/** Of a large repository, what git has seen takes megabytes: with agents at work, it isn't written at each look. */
const NOTE_MS = 30_000;

/** A folder without a repository may be a whole disk. */
const PATIENCE_MS = 10_000;

/** Of those in a folder. Each is asked before and after every command. */
const MOST_REPOSITORIES = 20;

/** Lines of staged files, also of those that were only announced with `git add --intent-to-add`. */
const STAGED = /^(?:u |1 [^.]|1 \.A)/;

/** Git has stopped in the middle of something, and knows what it has made of the files by then. */
const WAITING = ["MERGE_HEAD", "CHERRY_PICK_HEAD", "REVERT_HEAD", "rebase-merge/onto"];

export interface Merging {
  tree: string;
  /** Full paths of the files that were or still are in conflict. */
  conflicts: Set<string>;
}

/**
 * What git lists as changed in a folder. Asked before and after each command, so it has an index of its own: there git may
 * note what it has seen, without ever locking that of the user, and what is staged makes no difference.
 */
export class WorkTree {
  readonly folder: string;
  /** An index for this folder alone; what else is noted of the folder lies beside it. */
  readonly index: string;
  /** From the top of the repository to the folder; null while none was found. */
  #prefix: string | null = null;
  #gitDir = "";
  /** Where the folder has no repository, an empty one stands in, in which every file is new. */
  #isStandIn = false;
  #notedAt = 0;
  #isTooLarge = false;
  #repositories: readonly string[] = [];
  #merging: Merging | null = null;
  #last: Promise<Listing | null> = Promise.resolve(null);

  /** `indexes`: a folder for what may be lost at any time. */
  constructor(folder: string, indexes: string) {
    this.folder = folder;
    this.index = path.join(indexes, createHash("sha256").update(folder).digest("hex").slice(0, 32));
  }

  /** Repositories within, also submodules, at git's last look, which doesn't list their files. */
  get repositories(): readonly string[] {
    return this.#repositories;
  }

  /** Null where git can't look. One at a time: git locks the index, and fails when it is locked. */
  list(): Promise<Listing | null> {
    this.#last = this.#last.then(() => this.#list());
    return this.#last;
  }

  async #list(): Promise<Listing | null> {
    try {
      // The folder may have got its own meanwhile.
      if (this.#isStandIn) this.#prefix = null;
      this.#prefix ??= await this.#begin();
    } catch {
      return null;
    }
    try {
      // Git would go on to the one around it.
      if (!this.#isStandIn && !existsSync(this.#atTop(".git"))) throw new Error("The repository is gone.");
      const listing = await this.#status();
      this.#repositories = await this.#findRepositories(listing);
      this.#merging = await this.#readMerging();
      return this.#merging ? { ...listing, merging: this.#merging } : listing;
    } catch (error) {
      // Removed, or made anew.
      this.#prefix = null;
      this.#gitDir = "";
      this.#isTooLarge = this.#isStandIn && (error as { killed?: boolean }).killed === true;
      console.warn("[changes] git could not list what has changed:", error);
      return null;
    }
  }

  async #begin(): Promise<string> {
    await mkdir(path.dirname(this.index), { recursive: true, mode: 0o700 });
    const find = ["rev-parse", "--absolute-git-dir", "--show-prefix"];
    const printed = await quietGit(this.folder, find).catch(() => null);
    this.#isStandIn = printed === null;
    const [dir = "", prefix = ""] = printed?.toString().split("\n") ?? [await this.#makeStandIn()];
    this.#gitDir = dir;
    // Of a git that was killed: nobody else uses this index.
    await rm(`${this.index}.lock`, { force: true });
    // For the times of the files, which git would otherwise have to read once.
    copyIndex(path.join(dir, "index"), this.index);
    return prefix;
  }

  async #makeStandIn(): Promise<string> {
    // At home all programs write all the time: that would pass for the agent's work.
    if (this.#isTooLarge || isInside(this.folder, homedir())) throw new Error("Too much lies there.");
    const dir = `${this.index}.git`;
    if (this.#gitDir === dir) return dir;
    await quietGit(this.folder, ["init", "-q", "--bare", "--template=", dir]);
    // Nobody may have written down yet what is to be ignored.
    await mkdir(path.join(dir, "info"), { recursive: true });
    await writeFile(path.join(dir, "info/exclude"), [...SKIPPED_FOLDERS, ""].join("/\n"));
    return dir;
  }

  async #findRepositories({ repositories }: Listing): Promise<string[]> {
    // Anybody may have written the names of submodules: one that leads back here would have no end.
    const isWithin = (place: string) =>
      place !== this.folder &&
      isInside(this.folder, place) &&
      existsSync(path.join(place, ".git")) &&
      !isBehindLink(this.folder, path.join(place, ".git"));
    return [...new Set([...repositories, ...(await this.#submodules())])]
      .filter(isWithin)
      .slice(0, MOST_REPOSITORIES);
  }

  async #submodules(): Promise<string[]> {
    const file = this.#atTop(".gitmodules");
    if (this.#isStandIn || !existsSync(file)) return [];
    const ask = ["config", "--file", file, "-z", "--get-regexp", "^submodule\\..*\\.path$"];
    const printed = await quietGit(this.folder, ask).catch(() => "");
    return [...printed.toString().matchAll(/\n([^\0]+)/g)].map(([, name = ""]) => this.#placeOf(name));
  }

  /** A file in the top folder, wherever a link has led to the folder within. */
  #atTop(name: string): string {
    return path.join(realPlace(this.folder), path.relative(this.#prefix ?? "", name));
  }

  /** `name`: as git writes it, from the top of the repository. */
  #placeOf(name: string): string {
    return path.join(this.folder, path.relative(this.#prefix ?? "", name));
  }

  async #readMerging(): Promise<Merging | null> {
    const read = (name: string) => readFile(path.join(this.#gitDir, name), "utf8").catch(() => "");
    const signs = await Promise.all(WAITING.map(read));
    if (!signs.some(Boolean)) return null;
    const tree = (await read("AUTO_MERGE")).trim();
    if (!tree) return null;
    const unmerged = (await quietGit(this.folder, ["ls-files", "--unmerged", "-z"])).toString().split("\0");
    const names = unmerged.flatMap((line) => /\t(.+)$/s.exec(line)?.[1] ?? []);
    // What was resolved stays among them until the merge is done.
    const earlier = this.#merging?.tree === tree ? this.#merging.conflicts : [];
    return { tree, conflicts: new Set([...earlier, ...names.map((name) => path.join(this.folder, name))]) };
  }

  /** `isRead`: the index holds the commit, and neither what was staged nor a former one. */
  async #status(isRead = false): Promise<Listing> {
    const flags = ["--porcelain=v2", "--branch", "-z", "--no-renames", "--no-ahead-behind", "--show-stash"];
    const mayNote = Date.now() - this.#notedAt > NOTE_MS;
    if (mayNote) this.#notedAt = Date.now();
    const args = [
      ...(mayNote ? [] : ["--no-optional-locks"]),
      ...LOOK,
      "status",
      ...flags,
      "--ignore-submodules=all",
    ];
    const prefix = this.#prefix ?? "";
    const listing: Listing = {
      head: "",
      stashes: 0,
      files: [],
      news: new Set(),
      beside: [],
      repositories: [],
    };
    const own = this.#isStandIn ? { repository: this.#gitDir, timeout: PATIENCE_MS } : {};
    const lines = (await quietGit(this.folder, args, { index: this.index, ...own })).toString().split("\0");
    for (const line of lines) {
      const oid = /^# branch\.oid (\w+)$/.exec(line)?.[1];
      if (oid) listing.head = oid;
      listing.stashes ||= Number(/^# stash (\d+)$/.exec(line)?.[1] ?? 0);
      const name = /^(?:1 (?:\S+ ){7}|u (?:\S+ ){9}|\? )(.+)$/s.exec(line)?.[1];
      if (!name) continue;
      const isRepository = name.endsWith("/");
      if (!name.startsWith(prefix)) {
        if (!isRepository) listing.beside.push(this.#placeOf(name));
        continue;
      }
      if (isRepository) {
        listing.repositories.push(this.#placeOf(name));
        continue;
      }
      const file = path.join(this.folder, name.slice(prefix.length));
      listing.files.push(file);
      if (line.startsWith("?")) listing.news.add(file);
    }
    if (isRead || !lines.some((line) => STAGED.test(line))) return listing;
    const { head } = listing;
    const read = ["read-tree", ...(head ? ["--reset", head] : ["--empty"])];
    await quietGit(this.folder, read, { index: this.index, ...own });
    return this.#status(true);
  }
}
