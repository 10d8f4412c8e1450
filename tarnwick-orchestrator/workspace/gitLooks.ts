/**
 * Looks at repositories that somebody else may have made. git runs with settings, hooks and further programs of ours, so
 * that nothing in them can start a program, and nobody has to judge what their settings say.
 */
import { createHash } from "node:crypto";
import { mkdtempSync } from "node:fs";
import { mkdir, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { OFFLINE_GIT } from "../../src/lib/offlineGit.ts";
import { writeFileAtomic } from "../../system/atomicFile.ts";
import { answerFor, askGit } from "./askGit.ts";
import { commonFolder, type GitFolder, gitFoldersAbove } from "./gitFolders.ts";
import { isInside, realPlace } from "./roots.ts";

/** What git reads of the repository itself, beside its settings. */
const SHARED = [
  ...["HEAD", "objects", "refs", "packed-refs", "reftable", "logs", "info", "worktrees", "shallow"],
];

/**
 * Settings that are taken over: how files are to be read, what remotes and branches are called, and habits that decide
 * what an action will be. Any other one, known or not, is left out: files may then look changed until the user trusts the
 * folder, and that is all.
 */
const COPIED = [
  /^core\.(autocrlf|eol|filemode|ignorecase|symlinks|precomposeunicode|sparsecheckout(cone)?)$/,
  /^(core\.repositoryformatversion|extensions\.(objectformat|refstorage)|index\.sparse)$/,
  /^((remote|branch|user)\..*|submodule\..*\.url)$/s,
  /^((pull|push|fetch)\..*|merge\.(ff|autostash|conflictstyle))$/s,
];

const OWN_SETTINGS = `[core]
	hooksPath = /dev/null
	fsmonitor = false
[diff]
	ignoreSubmodules = dirty
`;

let ownPlace = "";
/** Made for the first look. */
let own: Promise<string> | undefined;

/** Keeps there what looks need; it may be lost between two starts. */
export function keepLooksIn(folder: string): void {
  ownPlace = folder;
  own = undefined;
}

/** With the one program that git finds when it wants to start another: a `git` that does nothing. */
async function makeOwn(folder: string): Promise<string> {
  await rm(folder, { recursive: true, force: true });
  await mkdir(path.join(folder, "programs"), { recursive: true, mode: 0o700 });
  await writeFile(path.join(folder, "programs/git"), "#!/bin/sh\nexit 0\n", { mode: 0o700 });
  return folder;
}

const quoted = (text: string) =>
  `"${text.replace(/["\\]/g, "\\$&").replaceAll("\n", "\\n").replaceAll("\t", "\\t")}"`;

/** `entry`: as git lists it, with the value behind a line break; a name alone means "true". */
function settingLine(entry: string): string {
  const [, name = "", value = "true"] = /^([^\n]*)(?:\n(.*))?$/s.exec(entry) ?? [];
  const [, section = "", part, key = ""] = /^([^.]*)(?:\.(.*))?\.([^.]*)$/s.exec(name) ?? [];
  return `[${section}${part === undefined ? "" : ` ${quoted(part)}`}]\n\t${key} = ${quoted(value)}\n`;
}

/** The settings of a repository, where git is to find them and all that its work trees share. */
async function makeRecords(place: string, common: string, entries: readonly string[]): Promise<void> {
  await mkdir(place, { recursive: true, mode: 0o700 });
  const links = SHARED.map((name) =>
    symlink(path.join(common, name), path.join(place, name)).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== "EEXIST") throw error;
    }),
  );
  await Promise.all(links);
  const copied = entries.filter((entry) => COPIED.some((name) => name.test(entry.split("\n", 1)[0] ?? "")));
  await writeFileAtomic(path.join(place, "config"), copied.map(settingLine).join("") + OWN_SETTINGS);
}

const made = new Map<string, { entries: string[][]; records: Promise<void> }>();

export interface GitLook {
  env: Record<string, string>;
  /** What was printed, with the repository's own place wherever git has named ours. */
  tell: (text: string) => string;
}

/** The records of repositories in which the user has let agents work, or git change something. */
const known = new Set<string>();

const isRepository = ({ folder, top }: GitFolder) => folder !== top;

export function noteTrusted(folder: string): void {
  const found = gitFoldersAbove(realPlace(folder)).find(isRepository);
  if (found) known.add(commonFolder(found.folder));
}

/** For the service's own looks; submodules lie within. */
export const isNoted = ({ folder }: GitFolder): boolean => {
  const common = commonFolder(folder);
  return [...known].some((records) => isInside(records, common));
};

/** What a look at the folder gets. `isTrusted`: of which repositories it may start programs. */
export async function prepareLook(
  folder: string,
  isTrusted: (found: GitFolder) => boolean,
): Promise<GitLook> {
  own ??= makeOwn(ownPlace || mkdtempSync(path.join(tmpdir(), "tarnwick-looks-")));
  const ours = await own;
  const always = { ...OFFLINE_GIT, GIT_OPTIONAL_LOCKS: "0", GIT_EXEC_PATH: path.join(ours, "programs") };
  // Plain files can pass for a repository as well.
  const found = gitFoldersAbove(realPlace(folder)).find(isRepository);
  // Where we find none, git must find none either.
  if (!found) return { env: { ...always, GIT_DIR: path.join(ours, "none") }, tell: (text) => text };
  if (isTrusted(found)) return { env: {}, tell: (text) => text };

  const common = commonFolder(found.folder);
  const files = [path.join(common, "config"), path.join(found.folder, "config.worktree")];
  const list = (file: string) => askGit(file, ["config", "--file", file, "--no-includes", "--list", "-z"]);
  const entries = await Promise.all(files.map((file) => answerFor(file, () => list(file))));
  const name = createHash("sha256").update(`${found.folder}\0${common}`).digest("hex").slice(0, 32);
  // git takes the folder around for the first work tree.
  const place = path.join(ours, name, ".git");
  const last = made.get(place);
  if (!last || entries.some((list, index) => list !== last.entries[index])) {
    const records = makeRecords(place, common, entries.flat());
    made.set(place, { entries, records });
    records.catch(() => made.delete(place));
  }
  await made.get(place)?.records;
  const firstTree = path.basename(common) === ".git" ? path.dirname(common) : common;
  return {
    env: { ...always, GIT_DIR: found.folder, GIT_WORK_TREE: found.top, GIT_COMMON_DIR: place },
    tell: (text) => text.replaceAll(place, common).replaceAll(path.dirname(place), firstTree),
  };
}
