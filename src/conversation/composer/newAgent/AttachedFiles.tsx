/*
 * Shows each attached path as a chip with its file name, the full path in the tooltip and a button
 * that removes it. The list belongs to the caller: removing passes a new array without that path
 * to `onChange`. Paths serve as keys and have to be unique.
 */
import { FileIcon } from "../../../app/icons/FileIcon.tsx";
import { Icon } from "../../../app/icons/Icon.tsx";
import { baseName } from "../../../lib/paths.ts";

/** Files that the prompt will name. */
export function AttachedFiles({ paths, onChange }: { paths: string[]; onChange(paths: string[]): void }) {
  // Leaves no empty box in the composer.
  if (paths.length === 0) return null;
  return (
    <div className="composer-files">
      {paths.map((path) => (
        <span key={path} className="composer-file" data-tip={path}>
          <FileIcon name={baseName(path)} size={14} />
          <span>{baseName(path)}</span>
          <button
            type="button"
            className="composer-remove"
            data-tip="Remove"
            aria-label={`Remove ${path}`}
            onClick={() => onChange(paths.filter((other) => other !== path))}
          >
            <Icon name="x" size={11} />
          </button>
        </span>
      ))}
    </div>
  );
}
