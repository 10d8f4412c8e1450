import { spawnSync } from "node:child_process";
import { existsSync, mkdtempSync, openSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import type { GitOrder } from "../../src/lib/gitOrders.ts";
import { messageOf } from "../../src/lib/messageOf.ts";
import { shortList } from "../../src/lib/shortList.ts";
import { bytesOf, copyIndex, git, gitOnFiles, gitPath, listNames, tryGit } from "./git.ts";

const TRIES = 5;
/** How much of git's own words stands below the news. */
const MAX_SAID = 1500;

const AS_TARNWICK = ["-c", "user.name=Tarnwick", "-c", "user.email=checkpoint@localhost"];

function without(names: readonly string[], others: readonly string[]): string[] {
  const gone = new Set(others);
  return names.filter((name) => !gone.has(name));
}

/** What the user has changed beside a merge or the like, while that is ended or goes on. */
class OwnChanges {
  readonly #names: readonly string[];
  readonly #message: string;
  /** For what is needed only meanwhile. */
  readonly #folder: string;
  readonly #top = { cwd: gitPath(["--show-cdup"]) };
  #stash = "";

  constructor(names: readonly string[], operation: string, folder: string) {
    this.#names = names;
    this.#message = `Your changes beside a ${operation}`;
    this.#folder = folder;
  }

  /** Where another program has written into a file meanwhile, all is stored anew. */
  putAside(): void {
    for (let left = TRIES; ; left--) {
      const index = this.#copyIndex();
      // What is staged of a file isn't beside the operation: the changes begin there.
      const staged = git(["write-tree"], { index });
      gitOnFiles(["add", "-A"], this.#names, { ...this.#top, index });
      const own = git(["write-tree"], { index });
      this.#keep(own, this.#commit(staged, "HEAD"));
      // Unlike "restore" this refuses where a file was written since it was stored.
      if (tryGit(["read-tree", "-m", "-u", own, staged], { ...this.#top, index })) break;
      this.#drop(this.#stash);
      if (left === 1) throw new Error("Another program keeps writing into your changed files. Try again.");
    }
    tryGit(["update-index", "-q", "--refresh"], this.#top);
  }

  /** Joins them with the present texts. What doesn't fit stays among the stashes, and is answered. */
  bringBack(): readonly string[] {
    try {
      return this.#bringBack();
    } catch (error) {
      console.error(messageOf(error));
      return this.#names;
    }
  }

  #bringBack(): readonly string[] {
    // Own lines in a file in conflict would pass for a part of the solution.
    let fitting = without(this.#names, this.#inConflict());
    while (fitting.length > 0) {
      const refused = this.#join(this.#treeOf(fitting));
      if (refused.length === 0) break;
      const rest = without(fitting, refused);
      // Of renamed files it can't be told which one is meant.
      fitting = rest.length < fitting.length ? rest : [];
    }
    if (fitting.length === 0) return this.#names;
    const left = without(this.#names, fitting);
    const whole = this.#stash;
    if (left.length > 0) this.#keep(this.#treeOf(left), `${whole}^`);
    this.#drop(whole);
    return left;
  }

  /** An index of its own, but without what is in conflict: a tree can't hold that. */
  #copyIndex(): string {
    const index = path.join(this.#folder, "index");
    copyIndex(gitPath(["--git-path", "index"]), index);
    gitOnFiles(["reset", "-q"], this.#inConflict(), { ...this.#top, index });
    return index;
  }

  #inConflict = () => listNames(["diff", "--name-only", "--diff-filter=U"], this.#top);

  #commit = (tree: string, ...parents: string[]) =>
    git([...AS_TARNWICK, "commit-tree", tree, ...parents.flatMap((one) => ["-p", one]), "-m", this.#message]);

  #keep(tree: string, base: string): void {
    this.#stash = this.#commit(tree, base, this.#commit(`${base}^{tree}`, base));
    git(["stash", "store", "-m", `On (no branch): ${this.#message}`, this.#stash]);
  }

  /** All worktrees share the list, so its place may have changed. */
  #drop(stash: string): void {
    const place = git(["stash", "list", "--format=%H"]).split("\n").indexOf(stash);
    if (place >= 0) git(["stash", "drop", "-q", `stash@{${place}}`]);
  }

  /** In which only these files are changed. */
  #treeOf(names: readonly string[]): string {
    if (names.length === this.#names.length) return git(["rev-parse", `${this.#stash}^{tree}`]);
    const index = path.join(this.#folder, "part");
    git(["read-tree", `${this.#stash}^`], { index });
    gitOnFiles(["reset", "-q", this.#stash], names, { ...this.#top, index });
    return git(["write-tree"], { index });
  }

  /** Answers which files don't fit, or were written in this moment: then nothing is done. */
  #join(own: string): string[] {
    const index = this.#copyIndex();
    const now = git(["write-tree"], { index });
    const apart = { index: `${index}.apart`, cwd: mkdtempSync(path.join(this.#folder, "files-")) };
    const env = { GIT_DIR: gitPath(["--absolute-git-dir"]), GIT_WORK_TREE: apart.cwd };
    git(["read-tree", now], { ...apart, env });
    tryGit(["merge-recursive", `${this.#stash}^`, "--", now, own], { ...apart, env });
    const unmerged = listNames(["diff", "--name-only", "--diff-filter=U"], { ...apart, env });
    if (unmerged.length > 0) return unmerged;
    const joined = git(["write-tree"], { ...apart, env });
    tryGit(["update-index", "-q", "--refresh"], { ...this.#top, index });
    if (tryGit(["read-tree", "-m", "-u", now, joined], { ...this.#top, index })) return [];
    const concerned = listNames(["diff", "--name-only", "--no-renames", now, joined]);
    const written = new Set(listNames(["diff-files", "--name-only"], { ...this.#top, index }));
    const known = new Set(listNames(["ls-files"], { ...this.#top, index }));
    const isThere = (name: string) =>
      existsSync(Buffer.concat([Buffer.from(`${this.#top.cwd}/`), Buffer.from(name, "latin1")]));
    const refused = concerned.filter((name) => (known.has(name) ? written.has(name) : isThere(name)));
    return refused.length > 0 ? refused : concerned;
  }
}

export function beside({ names, operation, act }: GitOrder<"beside">["order"]): number {
  const folder = mkdtempSync(path.join(tmpdir(), "tarnwick-own-"));
  try {
    const own = new OwnChanges(names.map(bytesOf), operation, folder);
    own.putAside();
    const said = path.join(folder, "said");
    const output = openSync(said, "a");
    const { status } = spawnSync("sh", ["-c", act], { stdio: ["ignore", output, output] });
    const left = own.bringBack();
    const text = readFileSync(said, "utf8");
    if (left.length === 0) {
      process.stdout.write(text);
      return status ?? 1;
    }
    const kept = new Set(left);
    const files = shortList(names.filter((name) => kept.has(bytesOf(name))));
    // Below git's hints for the next conflict nobody would see it, and a long text is shown without its beginning.
    process.stdout.write(
      `What you have changed in ${files} beside the ${operation} doesn’t fit any more. It is kept under Stashes.\n${text.slice(-MAX_SAID)}`,
    );
    return 1;
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
