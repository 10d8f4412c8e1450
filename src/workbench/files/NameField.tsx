import { type KeyboardEvent, useEffect, useRef } from "react";
import { FileIcon } from "../../app/icons/FileIcon.tsx";
import { baseName } from "../../lib/paths.ts";
import { indentOf } from "./FileTreeRow.tsx";
import type { TreeRow } from "./treeRows.ts";

const CHEVRON = 18;

interface NameFieldProps {
  row: Extract<TreeRow, { kind: "naming" }>;
  /** null: the user has changed their mind. */
  onEnd(name: string | null): void;
}

const LABELS = { file: "New file name", folder: "New folder name", rename: "New name" };

/** Takes the place of a row for as long as the user writes the name. */
export function NameField({ row, onEnd }: NameFieldProps) {
  const { what, path, isFolder } = row.naming;
  const start = what === "rename" ? baseName(path) : "";
  const input = useRef<HTMLInputElement>(null);
  const hasEnded = useRef(false);
  useEffect(() => {
    // The end of a file's name tells its kind, which mostly stays.
    const dot = start.lastIndexOf(".");
    input.current?.focus();
    input.current?.setSelectionRange(0, dot > 0 && !isFolder ? dot : start.length);
  }, [start, isFolder]);
  const end = (name: string | null) => {
    if (hasEnded.current) return;
    hasEnded.current = true;
    const wanted = name?.trim();
    onEnd(wanted && wanted !== start ? wanted : null);
  };
  const onKey = (event: KeyboardEvent<HTMLInputElement>) => {
    // The tree around it has other uses for these keys.
    event.stopPropagation();
    if (event.key === "Enter") end(event.currentTarget.value);
    else if (event.key === "Escape") end(null);
  };
  return (
    <div className="fx-naming" style={{ paddingLeft: indentOf(row) + CHEVRON }}>
      <FileIcon name={start} isDir={isFolder} size={15} />
      <input
        ref={input}
        aria-label={LABELS[what]}
        defaultValue={start}
        spellCheck={false}
        autoComplete="off"
        onKeyDown={onKey}
        onBlur={(event) => end(event.currentTarget.value)}
      />
    </div>
  );
}
