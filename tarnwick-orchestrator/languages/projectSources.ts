/** Tells what a project is built from and what a build writes: whoever builds again after the latter never ends. */
import path from "node:path";
import { fileURLToPath } from "node:url";
import type { GlobPattern } from "vscode-languageserver-protocol/node";
import { repositoryOf } from "../../system/repositoryOf.ts";
import { IgnoredFolders, relativePath } from "../workspace/ignoredFolders.ts";
import { isInside, realPlace } from "../workspace/roots.ts";

function matches(file: string, glob: GlobPattern): boolean {
  if (typeof glob === "string") return path.matchesGlob(file, path.resolve("/", glob));
  const { baseUri, pattern } = glob;
  const base = fileURLToPath(typeof baseUri === "string" ? baseUri : baseUri.uri);
  return path.matchesGlob(path.relative(base, file), pattern);
}

export class ProjectSources {
  readonly #root: string;
  readonly #top: string;
  readonly #ignored: IgnoredFolders;
  readonly #patterns: GlobPattern[] = [];

  constructor(root: string) {
    this.#root = realPlace(root);
    this.#top = repositoryOf(this.#root);
    this.#ignored = new IgnoredFolders(this.#top);
  }

  /** Of the files that the server goes by. */
  add(patterns: GlobPattern[]): void {
    this.#patterns.push(...patterns);
  }

  async areAmong(changed: readonly string[]): Promise<boolean> {
    for (const file of changed) this.#ignored.noteChange(file);
    const files = changed.filter((file) => this.#patterns.some((pattern) => matches(file, pattern)));
    const names = files.map(this.#nameOf).filter((name) => !this.#isBuilt(name));
    await this.#ignored.learnAbout(names);
    return names.some((name) => !this.#isBuilt(name));
  }

  /** A build also generates code, which it keeps where git doesn't look. A whole project may lie there, too. */
  #isBuilt(name: string): boolean {
    const folder = this.#ignored.around(name);
    return folder !== undefined && !isInside(path.join(this.#top, folder), this.#root);
  }

  #nameOf = (file: string) => relativePath(this.#top, realPlace(file));
}
