/*
 * A chip that grows and empties a list of folders held by its parent: a click asks for one folder
 * and appends it, a right-click hands back an empty list.
 */
import { chooseFolder } from "../../../services/desktopDialogs.ts";

const MAX_FOLDERS = 8;

/** Further folders in which the agent may work. */
export function ExtraFoldersButton({
  folders,
  onChange,
}: {
  folders: string[];
  onChange(folders: string[]): void;
}) {
  const add = async () => {
    const folder = await chooseFolder();
    // The Set drops a folder chosen twice, and the cut takes from the end: with eight present, a
    // ninth is left out.
    if (folder) onChange([...new Set([...folders, folder])].slice(0, MAX_FOLDERS));
  };
  return (
    <button
      type="button"
      className={`composer-chip ${folders.length > 0 ? "is-on" : ""}`}
      data-tip={
        folders.length > 0
          ? `Also works in: ${folders.join(", ")} (click to add another, right-click to clear)`
          : "Let this agent also work in another folder"
      }
      onClick={() => void add()}
      onContextMenu={(event) => {
        event.preventDefault();
        onChange([]);
      }}
    >
      {folders.length === 0 ? "+ Folder" : `+${folders.length} folder${folders.length > 1 ? "s" : ""}`}
    </button>
  );
}
