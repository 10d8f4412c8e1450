/*
 * Draws one line of the file tree: the heading of a root, a file or folder, or a plain note while
 * there is nothing to list. It keeps no state: whether the row is active, focused or open comes in
 * with the props, and presses go back out through the callbacks. The three note kinds return
 * early, so everything after them deals with a root or an entry only. A file can also be dragged
 * out of the tree as a path.
 */
import type { MouseEvent, PointerEvent, ReactNode } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { FileIcon } from "../../app/icons/FileIcon.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { startPathDrag } from "../../services/dragAndDrop/index.ts";
import { isVirtualRoot } from "../../services/orchestrator/virtualFiles.ts";
import { absolutePathOf } from "../../services/workspace/index.ts";
import type { TreeRow } from "./treeRows.ts";

interface FileTreeRowProps {
  id: string;
  row: Exclude<TreeRow, { kind: "naming" }>;
  /** The open file. */
  active: boolean;
  /** Where the keys act. */
  focused: boolean;
  /** Letter of the git status. */
  status?: string | undefined;
  onPress(): void;
  /** Pressed twice. */
  onEnter(): void;
  onMenu(event: MouseEvent): void;
  onRemoveRoot?: (() => void) | undefined;
}

const INDENT = 12;
/**
 * Left padding in pixels: depth 0 gives 8, depth 2 gives 8 + 12 * 2 = 32. The name field uses it
 * too, so a row keeps its place while it is being renamed.
 */
export const indentOf = ({ depth }: Pick<TreeRow, "depth">): number => 8 + INDENT * depth;

export function FileTreeRow({
  id,
  row,
  active,
  focused,
  status,
  onPress,
  onEnter,
  onMenu,
  onRemoveRoot,
}: FileTreeRowProps) {
  const style = { paddingLeft: indentOf(row) };
  if (row.kind === "loading") return <Note style={style}>…</Note>;
  if (row.kind === "empty") return <Note style={style}>No files in this workspace.</Note>;
  if (row.kind === "failure") return <Note style={style}>{`${row.failure.title} ${row.failure.text}`}</Note>;

  // A root has no `entry`, so its kind is tested first; it counts as a folder.
  const isFolder = row.kind === "root" || row.entry.is_dir;
  const name = row.kind === "root" ? row.name : row.entry.name;
  const drag = (event: PointerEvent) => {
    // Only files start a drag. For folders and root headings the press does nothing here, and the
    // click handlers work as usual.
    if (row.kind !== "entry" || isFolder) return;
    const { entry, root } = row;
    // A file under a virtual root goes out with its path in the tree; any other gets the absolute
    // path made from its root.
    startPathDrag(event.nativeEvent, [isVirtualRoot(root) ? entry.path : absolutePathOf(entry, root)], name);
  };
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the tree has the focus and takes the keys
    <div
      id={id}
      role="treeitem"
      tabIndex={-1}
      aria-level={row.depth + 1}
      aria-selected={active}
      aria-expanded={isFolder ? row.open : undefined}
      className={`fx-row ${active ? "is-active" : ""} ${focused ? "is-focused" : ""} ${row.kind === "root" ? "is-root" : ""}`}
      data-tip={row.kind === "root" ? row.root : undefined}
      style={style}
      onClick={onPress}
      onDoubleClick={onEnter}
      onContextMenu={onMenu}
      onPointerDown={drag}
    >
      <span className="fx-chevron">
        {isFolder && <Icon name={row.open ? "chevron-down" : "chevron-right"} size={13} />}
      </span>
      {row.kind === "entry" && <FileIcon name={name} isDir={isFolder} open={row.open} size={15} />}
      <span className="fx-name">{name}</span>
      {status && (
        <span className={`fx-status fx-status-${status.toLowerCase()}`} data-tip="Git status">
          {status}
        </span>
      )}
      {onRemoveRoot && (
        <IconButton
          icon="x"
          size={12}
          label="Remove folder from workspace"
          onClick={(event) => {
            // The button lies inside the row, so without this the click would also reach the row's
            // `onClick` and press the root that is being removed.
            event.stopPropagation();
            onRemoveRoot();
          }}
        />
      )}
    </div>
  );
}

const Note = ({ style, children }: { style: { paddingLeft: number }; children: ReactNode }) => (
  <div className="fx-note" style={style}>
    {children}
  </div>
);
