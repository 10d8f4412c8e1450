/*
 * Shows the menu of a tree entry, and holds the steps for cutting, pasting and deleting that the
 * tree's keys use too. A choice first closes the menu and then runs in a later frame, with
 * failures shown as a notice. Cut and copy only note the entry in the shared explorerClipboard,
 * which a later paste reads. Entries that would change files or need a real folder are left out
 * for virtual roots.
 */
import { saveOpenFiles } from "../../app/documents/documents.ts";
import { MenuItem, MenuLine } from "../../app/menu/MenuRows.tsx";
import { confirmAction, showError } from "../../app/notices/notices.ts";
import { Popup } from "../../app/popup/Popup.tsx";
import type { Box } from "../../app/popup/place.ts";
import { pathOnHost } from "../../lib/folderAddress.ts";
import { isMac } from "../../lib/keyNames.ts";
import type { TreeEntry } from "../../lib/orchestratorApi.ts";
import { parentPath } from "../../lib/paths.ts";
import { addToChat } from "../../services/addToChat.ts";
import { copyToClipboard, explorerClipboard } from "../../services/clipboard.ts";
import { isVirtualRoot } from "../../services/orchestrator/virtualFiles.ts";
import { absolutePathOf, pathsToMentions } from "../../services/workspace/index.ts";
import { deleteEntry, hasTrash, pasteEntry, revealEntry, trashEntry } from "./fileOperations.ts";
import type { Naming } from "./treeRows.ts";

/**
 * A file under a virtual root is mentioned by its own path, the others by their absolute one.
 */
const mentionOf = (entry: TreeEntry, root: string) =>
  isVirtualRoot(root) ? `@${entry.path}` : pathsToMentions([absolutePathOf(entry, root)]);

export interface FileMenuActions {
  /** `keysStay`: the user only looks at it, and goes on in the tree. */
  onOpen(path: string, root: string, keysStay?: boolean): void;
  /** Opens a terminal in a folder, given by its absolute path. */
  onOpenTerminal?: ((folder: string) => void) | undefined;
}

interface FileMenuProps extends FileMenuActions {
  entry: TreeEntry;
  root: string;
  at: Box;
  /** The user is to write a name in the tree. */
  onName(naming: Naming): void;
  onClose(): void;
}

export function FileMenu({ entry, root, at, onName, onClose, onOpen, onOpenTerminal }: FileMenuProps) {
  const isOnDisk = !isVirtualRoot(root);
  // The terminal opens here: for src/a.ts that is src, for a folder the folder itself. A slash at
  // the end of its absolute path is cut below, but a lone "/" stays, as the lookbehind wants a
  // character before it.
  const folder = entry.is_dir ? entry.path : parentPath(entry.path);
  /** Closes the menu first: some entries ask something that stands over everything. */
  const act = (run: () => unknown) => () => {
    onClose();
    // Calling run inside then() turns an error that it throws at once into a rejection, so
    // showError gets both kinds.
    requestAnimationFrame(() => void Promise.resolve().then(run).catch(showError));
  };
  // The path is the entry to rename, or else the folder that is to hold the new item. A renamed
  // entry keeps its kind; a new one has the kind that was asked for.
  const name = (what: Naming["what"]) =>
    onName({ what, root, path: entry.path, isFolder: what === "rename" ? entry.is_dir : what === "folder" });
  return (
    <Popup anchor={at} placement={{ gap: 0 }} onClose={onClose} role="menu" aria-label={entry.name}>
      {entry.is_dir && isOnDisk && (
        <>
          <MenuItem label="New File…" onClick={act(() => name("file"))} />
          <MenuItem label="New Folder…" onClick={act(() => name("folder"))} />
        </>
      )}
      {!entry.is_dir && <MenuItem label="Open" onClick={act(() => onOpen(entry.path, root))} />}
      {isOnDisk && onOpenTerminal && (
        <MenuItem
          label="Open in Terminal"
          onClick={act(() => onOpenTerminal(absolutePathOf({ path: folder }, root).replace(/(?<=.)\/$/, "")))}
        />
      )}
      {isOnDisk && (
        <MenuItem
          label={isMac() ? "Reveal in Finder" : "Open Containing Folder"}
          onClick={act(() => revealEntry(entry, root))}
        />
      )}
      {!entry.is_dir && (
        <>
          <MenuLine />
          <MenuItem label="Add to Chat" onClick={act(() => addToChat(mentionOf(entry, root)))} />
        </>
      )}
      {isOnDisk && (
        <>
          <MenuLine />
          <MenuItem label="Cut" onClick={act(() => takeEntry("cut", entry, root))} />
          <MenuItem label="Copy" onClick={act(() => takeEntry("copy", entry, root))} />
          {explorerClipboard.current && (
            <MenuItem label="Paste" onClick={act(() => pasteTaken(entry, root))} />
          )}
        </>
      )}
      <MenuLine />
      <MenuItem
        label="Copy Path"
        onClick={act(() => copyToClipboard(pathOnHost(absolutePathOf(entry, root))))}
      />
      <MenuItem label="Copy Relative Path" onClick={act(() => copyToClipboard(entry.path))} />
      {isOnDisk && (
        <>
          <MenuLine />
          <MenuItem label="Rename…" onClick={act(() => name("rename"))} />
          <MenuItem label="Delete" danger onClick={act(() => confirmDelete(entry, root))} />
        </>
      )}
    </Popup>
  );
}

/**
 * Nothing is moved or copied yet, and a second cut or copy replaces the first.
 */
export function takeEntry(op: "cut" | "copy", { path, name }: TreeEntry, root: string): void {
  explorerClipboard.current = { path, name, root, op };
}

export async function pasteTaken(entry: TreeEntry, root: string): Promise<void> {
  const taken = explorerClipboard.current;
  if (!taken) return;
  await pasteEntry(taken, entry, root);
  // A copy can be pasted again and again, a cut once. When pasteEntry fails this line isn't
  // reached, so the cut can be tried again.
  if (taken.op === "cut") explorerClipboard.current = null;
}

/**
 * Asks once or twice. Where there is a trash, refusing the first question ends it, and so does a
 * successful move. If trashEntry answers false, a second question offers to delete for good.
 */
export async function confirmDelete(entry: TreeEntry, root: string): Promise<void> {
  // Comes before any question, because the message depends on whether unsaved changes remain.
  const unsaved = await saveOpenFiles(absolutePathOf(entry, root));
  let message = "This cannot be undone.";
  if (!isVirtualRoot(root) && (await hasTrash(root))) {
    const title = `Move "${entry.name}" to the trash?`;
    if (
      !(await confirmAction({
        title,
        message: `You can bring it back from there${unsaved.length > 0 ? ", without the changes that you haven't saved" : ""}.`,
        confirmLabel: "Move to Trash",
      }))
    )
      return;
    if (await trashEntry(entry, root)) return;
    message = `The trash can't take it. ${message}`;
  }
  // Reached for virtual roots, for roots without a trash, and when the trash didn't take the
  // entry.
  const yes = await confirmAction({
    title: `Delete "${entry.name}"?`,
    message,
    confirmLabel: "Delete",
    danger: true,
  });
  if (yes) await deleteEntry(entry, root);
}
