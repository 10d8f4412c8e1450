/*
 * Draws the small chips that name a file or a symbol within a step. The file chip hands its full
 * path to the thread's openFile but shows just the base name, and it throws outside a thread.
 */
import { FileIcon } from "../../app/icons/FileIcon.tsx";
import { baseName } from "../../lib/paths.ts";
import { useThreadActions } from "../state/threadActions.ts";
import { LineCount } from "./LineCount.tsx";
import "./chips.css";

interface Props {
  path: string;
  add?: number;
  del?: number;
  isNew?: boolean;
}

/** A file that a press opens. */
export function FileChip({ path, add = 0, del = 0, isNew = false }: Props) {
  const { openFile } = useThreadActions();
  return (
    <button type="button" className="file-chip" data-tip={`Open ${path}`} onClick={() => openFile(path)}>
      <FileIcon name={baseName(path)} />
      <span className="file-chip-name">{baseName(path)}</span>
      <LineCount add={add} del={del} />
      {isNew && <span className="new-badge">New</span>}
    </button>
  );
}

/**
 * The sign is hidden from screen readers, which get the symbol alone.
 */
export function SymbolChip({ symbol }: { symbol: string }) {
  return (
    <span className="symbol-chip" data-tip={`Symbol · ${symbol}`}>
      <span aria-hidden="true">⎈</span> {symbol}
    </span>
  );
}
