import { existsSync, statSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { projectOf } from "../../src/lib/agentWorktrees.ts";
import { PROJECT_SKILL_DIRS, RULE_DIRS, USER_SKILL_DIRS } from "../../src/lib/guidanceFiles.ts";
import type { AskForPermission, CommandPlace, PermissionGate } from "../permissions/permissionGate.ts";
import { asOnDisk, foldersAbove, isInside, isReallyInside, realPlace } from "../workspace/roots.ts";
import { decidesWhatRuns } from "./decidingFiles.ts";
import type { IsIgnored } from "./ignoreFiles.ts";
import { KEPT_TEXTS } from "./longTexts.ts";
import { ToolError } from "./tool.ts";

export interface FilePlace {
  absolute: string;
  /** Relative to the session's root with "/"; the full path for files elsewhere. */
  shown: string;
}

/**
 * Rules and skills are written for agents, so reading them needs no word: the user's, and those of the project. A link in
 * place of such a folder would open whatever a branch wants read.
 */
function guidanceFor(root: string, file: string): string[] {
  const project = projectOf(root);
  const ofProject = [...RULE_DIRS, ...PROJECT_SKILL_DIRS].map((folder) => path.join(project, folder));
  return [
    ...USER_SKILL_DIRS.map((folder) => skillAround(path.join(homedir(), folder), file)),
    ...ofProject.filter((folder) => isReallyInside(project, folder)),
  ];
}

/** Installers keep a skill in one place and link it into each tool's folder: what it leads to is the skill. */
function skillAround(folder: string, file: string): string {
  const [name = ""] = path.relative(folder, file).split(path.sep);
  return isInside(folder, file) ? path.join(folder, name) : folder;
}

type Use = "read" | "write";

/** Where an agent works. Anything outside needs the user's word. */
export class AgentFolders {
  readonly root: string;
  readonly extra: readonly string[];
  readonly isIgnored: IsIgnored;
  readonly #permissions: PermissionGate;
  readonly #texts: string | null;

  /** `texts`: the folder with the long texts of the conversation. */
  constructor(
    root: string,
    extra: readonly string[],
    permissions: PermissionGate,
    isIgnored: IsIgnored = () => false,
    texts: string | null = null,
  ) {
    this.root = root;
    this.extra = extra;
    this.#permissions = permissions;
    this.isIgnored = isIgnored;
    this.#texts = texts;
  }

  /** Of folders in one another only the first: what changes there would be told twice. */
  get apart(): string[] {
    const apart: string[] = [];
    for (const folder of [this.root, ...this.extra])
      if (!apart.some((other) => isReallyInside(other, folder) || isReallyInside(folder, other)))
        apart.push(folder);
    return apart;
  }

  /** The one of them that a file belongs to. */
  folderOf(file: string): string {
    return this.apart.find((folder) => isInside(folder, file)) ?? this.root;
  }

  locate(target: string): FilePlace {
    const absolute = asOnDisk(path.resolve(this.root, target));
    if (!isInside(this.root, absolute)) return { absolute, shown: absolute };
    return { absolute, shown: path.relative(this.root, absolute).split(path.sep).join("/") || "." };
  }

  /** A long text of the conversation, or all of them. Only tools know them by this name, no command does. */
  #keptText(target: string): FilePlace | null {
    const match = new RegExp(`^${KEPT_TEXTS}(?:/(\\w+\\.txt)?)?$`).exec(target);
    if (!match || !this.#texts) return null;
    const absolute = path.join(this.#texts, match[1] ?? "");
    return existsSync(absolute) ? { absolute, shown: target } : null;
  }

  /** Whether the agent may use it without a word of the user. */
  #isOwn(file: string, use: Use): boolean {
    const own = [this.root, ...this.extra, ...(use === "read" ? guidanceFor(this.root, file) : [])];
    return own.some((folder) => isInside(realPlace(folder), realPlace(file)));
  }

  /** Where a command is to run, which whoever agrees to it must know. */
  placeOfCommand(target = "."): CommandPlace {
    const { absolute, shown } = this.locate(target);
    return {
      absolute,
      real: realPlace(absolute),
      shown: shown === "." ? null : shown,
      isOutside: !this.#isOwn(absolute, "read"),
    };
  }

  /** `written`: what the agent wants to put there. Whoever is asked about a file reads it first. */
  async open(
    target: string,
    use: Use,
    ask: AskForPermission,
    written?: Record<string, string>,
  ): Promise<FilePlace> {
    const text = this.#keptText(target);
    if (text && use === "write") throw new ToolError("The texts of the conversation can only be read.");
    if (text) return text;
    const place = this.locate(target);
    const real = realPlace(place.absolute);
    const inside = this.#isOwn(place.absolute, use);
    const sensitive = use === "write" && decidesWhatRuns(real, this.root);
    if (inside && !sensitive) return place;
    const verb = use === "read" ? "Read" : "Change";
    const isFolder = statSync(real, { throwIfNoEntry: false })?.isDirectory();
    await this.#permissions.check(
      `${use} ${real}`,
      {
        title: inside
          ? `${verb} ${place.shown}?`
          : `${verb} ${isFolder ? "all that lies in a folder" : "a file"} outside the workspace?`,
        detail: inside ? "This file decides what may run on this computer." : real,
        risk: use === "read" ? "read_only" : "modifies_local",
        ...(written && { args: written }),
      },
      ask,
      foldersAbove(real).map((folder) => `${use} ${folder}`),
    );
    return place;
  }
}
