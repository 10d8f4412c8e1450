/*
 * Draws the symbols of the active file and, once one is clicked, the places where its name occurs
 * in the open files. Both come from the same list of texts, which is read again when the refresh
 * key or the unsaved texts change. A click on a symbol does two things: it opens the symbol's line
 * and makes its name the one searched for. Occurrences are matched by word, so equal names of
 * different things are listed together.
 */
import { useState } from "react";
import { textsOf } from "../../app/documents/documents.ts";
import type { FilePlace } from "../../app/documents/textDocument.ts";
import { getUnsavedTexts, onUnsavedTextsChange } from "../../app/documents/unsavedTexts.ts";
import { FileIcon } from "../../app/icons/FileIcon.tsx";
import { useAnswer } from "../../app/useAnswer.ts";
import { useStored } from "../../app/useStored.ts";
import {
  extractSymbols,
  findWordOccurrences,
  type SourceFile,
  type SymbolEntry,
  type SymbolKind,
} from "../../lib/codeSymbols.ts";
import { baseName } from "../../lib/paths.ts";
import { ResultList, type ResultRow } from "./ResultList.tsx";
import "./searchPanel.css";

interface OutlinePanelProps {
  files: readonly FilePlace[];
  active: FilePlace | null;
  /** A change has the texts read again. */
  refreshKey: unknown;
  onOpen(path: string, root: string, line: number): void;
}

/**
 * The Record type makes a new symbol kind a type error here until it has a glyph.
 */
const SYMBOL_KIND_GLYPHS: Record<SymbolKind, string> = {
  function: "ƒ",
  class: "C",
  interface: "I",
  type: "T",
  method: "m",
  const: "□",
};

/** The symbols of the shown file and, for a chosen one, where its name stands in the open files. */
export function OutlinePanel({ files, active, refreshKey, onOpen }: OutlinePanelProps) {
  const texts = useTexts(files, refreshKey);
  // Holds the entry itself and is not reset with the active file, so the references stay on screen
  // while the user follows them into other files.
  const [chosen, setChosen] = useState<SymbolEntry | null>(null);
  // Path and root must both match, as two open folders can contain the same relative path.
  const current = texts.find(({ path, root }) => path === active?.path && root === active.root);
  const symbols = current ? extractSymbols(current) : [];
  // The limit of 120 is for all files together, and the number in the heading counts what is left
  // after it.
  const uses = chosen ? texts.flatMap((file) => usesIn(file, chosen.name)).slice(0, 120) : [];
  if (!active)
    return (
      <section className="outline" aria-label="Symbols">
        <header className="search-head">
          <h2>Symbols</h2>
        </header>
        <p className="search-note">Open a file to see its outline.</p>
      </section>
    );
  return (
    <section className="outline" aria-label="Symbols">
      <header className="search-head">
        <h2>Outline · {baseName(active.path)}</h2>
      </header>
      {symbols.length === 0 && <p className="search-note">No symbols detected.</p>}
      <ResultList
        label="Symbols"
        rows={symbols.map((symbol) => ({
          key: symbol.id,
          tip: symbol.signature,
          content: (
            <>
              <b className={`sym-kind sym-kind-${symbol.kind}`}>{SYMBOL_KIND_GLYPHS[symbol.kind]}</b>
              <span className={symbol.id === chosen?.id ? "is-active" : ""}>{symbol.name}</span>
              <small>{symbol.lineNo}</small>
            </>
          ),
          open() {
            setChosen(symbol);
            // The symbol's file is the active one, so its root serves here.
            onOpen(symbol.path, active.root, symbol.lineNo);
          },
        }))}
      />
      {chosen && (
        <>
          <header className="search-head outline-uses">
            <h2>References to {chosen.name}</h2>
            <small className="outline-count">{uses.length}</small>
          </header>
          <ResultList label={`References to ${chosen.name}`} rows={rowsOfUses(uses, onOpen)} />
        </>
      )}
    </section>
  );
}

/**
 * Searches one file at a time so that its root can be added to each use; `onOpen` needs it to find
 * the file again.
 */
const usesIn = (file: FilePlace & SourceFile, name: string) =>
  findWordOccurrences([file], name).map((use) => ({ ...use, root: file.root }));

type Use = ReturnType<typeof usesIn>[number];

/** Below the name of each file. */
const rowsOfUses = (uses: readonly Use[], onOpen: OutlinePanelProps["onOpen"]): ResultRow[] =>
  [...Map.groupBy(uses, ({ root, path }) => `${root}\0${path}`)].flatMap(([key, inFile]) => [
    {
      key,
      tip: inFile[0]?.path,
      content: (
        <>
          <FileIcon name={baseName(inFile[0]?.path ?? "")} size={14} />
          <span>{baseName(inFile[0]?.path ?? "")}</span>
        </>
      ),
    },
    ...inFile.map(({ path, root, lineNo, line }) => ({
      key: `${key}\0${lineNo}`,
      tip: `${path}:${lineNo}`,
      content: (
        <>
          <small className="result-line">{lineNo}</small>
          <code>{line.slice(0, 160)}</code>
        </>
      ),
      // Only the rows for lines can be opened; the row with the file's name above them has no
      // `open`.
      open: () => onOpen(path, root, lineNo),
    })),
  ]);

/**
 * One shared array, so that renders before the first answer get the same value and not a new empty
 * list each time.
 */
const NO_TEXTS: (FilePlace & SourceFile)[] = [];

function useTexts(files: readonly FilePlace[], refreshKey: unknown) {
  // What is typed is kept a moment later.
  const typed = useStored(onUnsavedTextsChange, getUnsavedTexts);
  // The unsaved texts stand beside the refresh key, so typing has the symbols and references
  // worked out anew as well.
  return useAnswer([files], [refreshKey, typed], () => textsOf(files)) ?? NO_TEXTS;
}
