/** What the menu of a file tree does on disk: plain commands of the local service. */

import { saveSooner } from "../../app/documents/documents.ts";
import { tellFileMove } from "../../app/documents/fileMoves.ts";
import { hostOfFolder, pathOnHost } from "../../lib/folderAddress.ts";
import { isMac } from "../../lib/keyNames.ts";
import type { TreeEntry } from "../../lib/orchestratorApi.ts";
import { joinPath, parentPath, pathWithin } from "../../lib/paths.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import type { ExplorerClipboard } from "../../services/clipboard.ts";
import { exec } from "../../services/orchestrator/index.ts";
import { absolutePathOf, notifyWorkspaceChanged } from "../../services/workspace/index.ts";

const quotePath = (address: string) => quoteShellArg(pathOnHost(address));

/** Throws what the command complained about. */
async function run(command: string, root: string): Promise<void> {
  const { code, stderr, stdout } = await exec(command, "", root, { changesFiles: true });
  if (code !== 0) throw new Error(stderr.trim() || stdout.trim() || `The command ended with ${code}.`);
}

async function change(
  command: string,
  root: string,
  moved?: Parameters<typeof tellFileMove>[0],
): Promise<void> {
  try {
    await run(command, root);
    if (moved) tellFileMove(moved);
  } finally {
    notifyWorkspaceChanged();
  }
}

/** "mv" and "cp" would write over a file, or put the copy into a folder of that name. */
function transferCommand(program: "mv" | "cp -R", source: string, target: string): string {
  const [from, to] = [quotePath(source), quotePath(target)];
  // On disks that ignore case a file may be renamed to its own name in other letters.
  return `if [ -e ${to} ] && ! [ ${from} -ef ${to} ]; then echo ${quoteShellArg(`${pathOnHost(target)} exists already.`)} >&2; exit 1; fi
${program} -- ${from} ${to}`;
}

async function move(from: string, to: string, root: string): Promise<void> {
  await saveSooner();
  await change(transferCommand("mv", from, to), root, { from, to });
}

/** Answers the new file's path. */
export async function createFile(folder: TreeEntry, root: string, name: string): Promise<string> {
  // Under one path only, or it could be open twice.
  const path = pathWithin(root, joinPath(folder.path, name));
  if (!path) throw new Error(`${name} leads out of the folder.`);
  const file = absolutePathOf({ path }, root);
  await change(`mkdir -p -- ${quotePath(parentPath(file))} && touch -- ${quotePath(file)}`, root);
  return path;
}

export const createFolder = (folder: TreeEntry, root: string, name: string): Promise<void> =>
  change(`mkdir -p -- ${quotePath(absolutePathOf({ path: joinPath(folder.path, name) }, root))}`, root);

export function renameEntry(entry: TreeEntry, root: string, name: string): Promise<void> {
  const source = absolutePathOf(entry, root);
  return move(source, joinPath(parentPath(source), name), root);
}

export async function deleteEntry(entry: TreeEntry, root: string): Promise<void> {
  const path = absolutePathOf(entry, root);
  await change(`rm -rf -- ${quotePath(path)}`, root, { from: path, to: null });
}

/** The system's own program; newer Macs have one as well. */
const trashProgram = () => (isMac() ? "trash" : "gio");
const trashCommand = () => (isMac() ? "trash" : "gio trash --");

export const hasTrash = async (root: string): Promise<boolean> =>
  (await exec(`command -v ${trashProgram()}`, "", root)).code === 0;

/** Answers false where the disk has no trash. */
export async function trashEntry(entry: TreeEntry, root: string): Promise<boolean> {
  const path = absolutePathOf(entry, root);
  return change(`${trashCommand()} ${quotePath(path)}`, root, { from: path, to: null }).then(
    () => true,
    () => false,
  );
}

/** Into the folder, or beside the file. Nothing happens in the place where the entry is already. */
export async function pasteEntry(cut: ExplorerClipboard, entry: TreeEntry, root: string): Promise<void> {
  const folder = entry.is_dir ? entry.path : parentPath(entry.path);
  const source = absolutePathOf(cut, cut.root);
  const target = absolutePathOf({ path: joinPath(folder, cut.name) }, root);
  if (source === target) return;
  // "cp" notices only when half of it is there, or never ends.
  if (target.startsWith(`${source}/`)) throw new Error(`${cut.name} can't be put into itself.`);
  if (hostOfFolder(source) !== hostOfFolder(target))
    throw new Error(`${cut.name} is on another computer. Copy it over in a terminal.`);
  if (cut.op === "cut") await move(source, target, root);
  else await change(transferCommand("cp -R", source, target), root);
}

/** Shows the entry in the system's file manager. */
export function revealEntry(entry: TreeEntry, root: string): Promise<void> {
  const path = absolutePathOf(entry, root);
  return run(
    isMac() ? `open -R ${quotePath(path)}` : `xdg-open ${quotePath(parentPath(path))} >/dev/null 2>&1`,
    root,
  );
}
