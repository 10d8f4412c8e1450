/**
 * Configuration that a user keeps in the home folder and a project in its own: the same file name in the
 * application's folder and in the one that another editor uses.
 */
import { projectOf } from "../lib/agentWorktrees.ts";
import type { UserFsEntry } from "../lib/bridgeTypes.ts";
import { getDesktopBridge } from "./desktopBridge.ts";
import { isVirtualRoot } from "./orchestrator/virtualFiles.ts";
import { listTree, readFile } from "./orchestrator/workspace.ts";

export type ConfigSource = "user" | "project";
export interface ConfigFile {
  source: ConfigSource;
  /** The path as it is shown: `~/…` for the user's files, relative to the folder for the project's. */
  path: string;
  text: string;
  /** A link of the project to a file elsewhere. */
  leadsOut?: true;
}

const CONFIG_FOLDERS = [".tarnwick", ".cursor"] as const;

async function readUserFile(path: string): Promise<ConfigFile | null> {
  const text = await getDesktopBridge()
    ?.userFs.read(path)
    .catch(() => null);
  return typeof text === "string" ? { source: "user", path: `~/${path}`, text } : null;
}

async function readProjectFile(path: string, root?: string): Promise<ConfigFile | null> {
  const file = await readFile(path, root).catch(() => null);
  if (typeof file?.content !== "string") return null;
  return { source: "project", path, text: file.content, ...(file.leads_out && { leadsOut: true }) };
}

/** All at once, in the order of the requests; what is missing or can't be read is left out. */
const readAll = async (requests: Promise<ConfigFile | null>[]): Promise<ConfigFile[]> =>
  (await Promise.all(requests)).filter((file) => file !== null);

/**
 * The user's files, then the project's as they stand now: an agent's own copy has only what was committed. A `github://`
 * root has none: they would act on this computer.
 */
export function readConfigFiles(name: string, root: string): Promise<ConfigFile[]> {
  const paths = CONFIG_FOLDERS.map((folder) => `${folder}/${name}`);
  const hasProject = root !== "" && !isVirtualRoot(root);
  return readAll([
    ...paths.map(readUserFile),
    ...(hasProject ? paths.map((path) => readProjectFile(path, projectOf(root))) : []),
  ]);
}

/** The entries of a folder below the user's home; none outside the desktop shell. */
export const listUserFolder = async (folder: string): Promise<UserFsEntry[]> =>
  (await getDesktopBridge()
    ?.userFs.list(folder)
    .catch(() => [])) ?? [];

export async function readUserFiles(paths: string[]): Promise<ConfigFile[]> {
  return readAll(paths.map(readUserFile));
}

export async function readProjectFiles(paths: string[], root?: string): Promise<ConfigFile[]> {
  return readAll(paths.map((path) => readProjectFile(path, root)));
}

/** Files that lie directly in the folder. */
export async function readUserFolder(folder: string, names: RegExp): Promise<ConfigFile[]> {
  const entries = await listUserFolder(folder);
  const files = entries.filter((entry) => !entry.dir && names.test(entry.name));
  return readUserFiles(files.map(({ name }) => `${folder}/${name}`));
}

export async function readProjectFolder(folder: string, names: RegExp, root?: string): Promise<ConfigFile[]> {
  const entries = await listTree(folder, root).catch(() => []);
  const files = entries.filter((entry) => !entry.is_dir && names.test(entry.name));
  return readProjectFiles(
    files.map(({ name }) => `${folder}/${name}`),
    root,
  );
}
