import { useEffect, useState } from "react";
import { FileIcon } from "../../app/icons/FileIcon.tsx";
import { baseName } from "../../lib/paths.ts";
import { listAllFiles } from "../../services/workspace/index.ts";

interface FileSearchProps {
  text: string;
  activePath: string | undefined;
  onOpen(path: string): void;
}

const MAX_SHOWN = 200;

/** Files of the open folder whose path holds the text. */
export function FileSearch({ text, activePath, onOpen }: FileSearchProps) {
  const [paths, setPaths] = useState<readonly string[] | null>(null);
  useEffect(() => {
    listAllFiles().then(setPaths, () => setPaths([]));
  }, []);
  if (!paths) return <p className="fside-note">Indexing files…</p>;
  const wanted = text.toLowerCase();
  const found = paths.filter((path) => path.toLowerCase().includes(wanted)).slice(0, MAX_SHOWN);
  if (found.length === 0) return <p className="fside-note">No file has this in its name.</p>;
  return (
    <div className="fside-found">
      {found.map((path) => (
        <button
          key={path}
          type="button"
          className={`fside-hit ${path === activePath ? "is-active" : ""}`}
          data-tip={path}
          onClick={() => onOpen(path)}
        >
          <FileIcon name={baseName(path)} size={14} />
          <span>{baseName(path)}</span>
          <small>
            <bdi>{path}</bdi>
          </small>
        </button>
      ))}
    </div>
  );
}
