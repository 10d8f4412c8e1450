import { FileIcon } from "../../app/icons/FileIcon.tsx";
import { baseName } from "../../lib/paths.ts";

interface FileHitProps {
  path: string;
  /** The open file. */
  active?: boolean;
  onOpen(): void;
}

/** A file in a list: its name, and where it lies. */
export const FileHit = ({ path, active, onOpen }: FileHitProps) => (
  <button type="button" className={`fside-hit ${active ? "is-active" : ""}`} data-tip={path} onClick={onOpen}>
    <FileIcon name={baseName(path)} size={14} />
    <span>{baseName(path)}</span>
    <small>
      <bdi>{path}</bdi>
    </small>
  </button>
);
