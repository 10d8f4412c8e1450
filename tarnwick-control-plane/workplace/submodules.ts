/** Submodules of a run's repository: the control plane fetches them, and git inside lays out the pinned commits. */
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import path from "node:path";
import type { Account } from "../accounts/accounts.ts";
import { git, splitRecords } from "../hosted-git/git.ts";
import { failure } from "../shared/errors.ts";
import { SETTINGS, WITHOUT_LFS } from "./gitInside.ts";
import { cloneSource, copiesIn, copyOf, openSource, type SourceServices } from "./source.ts";
import { withFilesOf } from "./trees.ts";
import type { Site } from "./workspace.ts";

interface Submodule {
  name: string;
  /** In the repository. */
  place: string;
  url: string;
}

/** Resolves addresses that begin with "../" as git does. */
function resolveAddress(url: string, parent: string): string {
  let [base, rest] = [parent.replace(/\/+$/, ""), url];
  for (let up = /^(\.\.?)\//.exec(rest); up; up = /^(\.\.?)\//.exec(rest)) {
    if (up[1] === "..") base = base.replace(/[/:][^/:]*$/, "");
    rest = rest.slice(up[0].length);
  }
  return rest === url ? url : `${base}/${rest}`;
}

/** The submodules of a branch, with whole addresses. */
export async function listSubmodules(
  runFolder: string,
  branch: string,
  parent: string,
): Promise<Submodule[]> {
  const file = ["config", "--blob", `refs/heads/${branch}:.gitmodules`, "--null"];
  const list = [...file, "--get-regexp", "^submodule\\..*\\.(path|url)$"];
  const { text } = await git(copyOf(runFolder), list, { answers: [0, 1, 128] });
  const found = new Map<string, Partial<Record<string, string>>>();
  for (const record of splitRecords(text)) {
    const [, name = "", key = "", value = ""] = /^submodule\.([^\n]*)\.(path|url)\n(.*)$/s.exec(record) ?? [];
    found.set(name, { ...found.get(name), [key]: value });
  }
  return [...found].flatMap(([name, { path: place, url }]) =>
    place && url ? [{ name, place, url: resolveAddress(url, parent) }] : [],
  );
}

/** A folder of this computer is nothing that a project could ask for. */
const hasHost = (url: string) => /^((https?|ssh):\/\/)?[\w.@-]+(:\d+)?[/:]./.test(url);

/** Clones it with the access of its user, and has git inside lay out the commit that the project names. */
export async function layOutSubmodule(
  services: SourceServices,
  account: Account,
  { sandbox, place: cwd, folder, secrets, signal }: Site,
  { name, place, url }: Submodule,
): Promise<void> {
  if (!hasHost(url)) throw failure(422, `Its address “${url}” names no host.`);
  const copy = copyFor(folder, place);
  await cloneSource(await openSource(services, account, url, { secrets }), copy, signal);
  const script = `git config "submodule.$1.url" "$3" || exit 1
if [ -e "$2/.git" ]; then git -C "$2" remote set-url origin "$3"; fi
git ${SETTINGS.join(" ")} -c protocol.file.allow=always submodule --quiet update --init --force -- "$2" &&
git -C "$2" config protocol.file.allow always`;
  const options = { cwd, signal, environment: WITHOUT_LFS };
  const { code, output } = await sandbox.run("bash", ["-c", script, "bash", name, place, copy], options);
  if (code !== 0) throw failure(409, output.trim() || "Git couldn't lay it out.");
}

const copyFor = (runFolder: string, place: string): string =>
  path.join(
    copiesIn(runFolder),
    `module-${createHash("sha256").update(place).digest("hex").slice(0, 16)}.git`,
  );

/** `tree` with those submodules as they are at `known` that others couldn't get. */
export async function withPublicLinks(runFolder: string, known: string, tree: string): Promise<string> {
  const copy = copyOf(runFolder);
  const changes = ["diff-tree", "-r", "-z", "--no-renames", known, tree];
  const records = splitRecords((await git(copy, changes)).text);
  const hidden: string[] = [];
  for (const [at, name] of records.entries()) {
    // Each name follows a record such as ":000000 160000 <before> <after> A".
    const [, mode, , after = ""] = at % 2 ? (records[at - 1]?.split(" ") ?? []) : [];
    if (mode !== "160000") continue;
    const module = copyFor(runFolder, name);
    const look = () => git(module, ["cat-file", "-e", `${after}^{commit}`], { answers: [0, 1, 128] });
    if (!existsSync(module) || (await look()).code !== 0) hidden.push(name);
  }
  return withFilesOf(copy, tree, known, hidden);
}
