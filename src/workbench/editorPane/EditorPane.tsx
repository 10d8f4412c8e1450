/*
 * Lays out the open files as tabs above the shown one, with breadcrumbs, the list of problems and
 * the status bar. Tabs and the active file live in a store outside the component: clicks and keys
 * change the store, and the pane renders from it. The widget takes the other way, up from the file
 * view into the pane's state, and from there to whatever needs the cursor or the markers.
 */
import type { editor } from "monaco-editor";
import { useEffect, useState } from "react";
import { onFileMove, placeAfterMove } from "../../app/documents/fileMoves.ts";
import type { FilePlace } from "../../app/documents/textDocument.ts";
import { FileIcon } from "../../app/icons/FileIcon.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { isCoveredByDialog, onCommandKey } from "../../app/popup/dismiss.ts";
import { useStored } from "../../app/useStored.ts";
import { withKeyNames } from "../../lib/keyNames.ts";
import { loadEditorSettings, onEditorSettingsChange } from "../../services/settings/editorSettings.ts";
import { expectText } from "../editor/earlyKeys.ts";
import { FileView } from "../editor/FileView.tsx";
import type { RepositoryOf } from "../editor/useRepositories.ts";
import {
  getEditorView,
  goOnAt,
  keepOnlyEditorTabs,
  onEditorViewChange,
  openEditorTab,
} from "./editorTabs.ts";
import { ProblemsList } from "./ProblemsList.tsx";
import { RemoteStatusChip } from "./RemoteStatusChip.tsx";
import { StatusBar } from "./StatusBar.tsx";
import { TabStrip } from "./TabStrip.tsx";
import { isSameFile } from "./tabList.ts";
import { useProblems } from "./useProblems.ts";
import "./editorPane.css";

interface EditorPaneProps {
  /** On the screen. */
  shown: boolean;
  /**
   * Answers for any root, since the tabs may come from several folders; the pane asks it for the
   * active file's.
   */
  repositoryOf: RepositoryOf;
  refreshKey: number;
}

/** The open files in tabs, with what the editor knows about the shown one. */
export function EditorPane({ shown, repositoryOf, refreshKey }: EditorPaneProps) {
  // `reveal` is kept beside the active file and joined to it only when the file view gets both.
  const { tabs, active, reveal } = useStored(onEditorViewChange, getEditorView);
  const { breadcrumbs } = useStored(onEditorSettingsChange, loadEditorSettings);
  // null until the file view reports its widget, so those who get it must cope with none.
  const [widget, setWidget] = useState<editor.IStandaloneCodeEditor | null>(null);
  const problems = useProblems(widget, active);
  const [problemsOpen, setProblemsOpen] = useState(false);
  // This hook and the next stand before the early return below, because React needs the same hooks
  // in each render, with or without an open file.
  useTabKeys(shown);
  useCaretAfterMove(widget, active);
  if (!active)
    return (
      <section className="epane" aria-label="Editor">
        <div className="epane-empty">
          <img src="/logo.png" alt="Tarnwick" width="56" height="56" />
          <p>Open a file from the Explorer to start editing.</p>
          <small>{withKeyNames("⌘S save · ⌘K inline edit · Tab to accept Varo-Tab")}</small>
        </div>
        <footer className="estatus">
          <RemoteStatusChip />
        </footer>
      </section>
    );
  return (
    <section className="epane" aria-label="Editor">
      <TabStrip tabs={tabs} active={active} />
      {breadcrumbs && <Breadcrumbs path={active.path} />}
      <div className="epane-file">
        <FileView
          file={{ ...active, reveal }}
          shown={shown}
          inRepository={repositoryOf(active.root).isRepo}
          refreshKey={refreshKey}
          hasRoom
          onWidget={setWidget}
          onOpen={({ path, root, line, column }) => openEditorTab(path, root ?? active.root, line, column)}
        />
      </div>
      {problemsOpen && problems && problems.length > 0 && (
        <ProblemsList
          problems={problems}
          onShow={({ startLineNumber: lineNumber, startColumn: column }) => {
            // The cursor goes to the start of the problem, the line is scrolled to the middle, and
            // the focus leaves the list so that the user can type there at once.
            widget?.setPosition({ lineNumber, column });
            widget?.revealLineInCenter(lineNumber);
            widget?.focus();
          }}
          onClose={() => setProblemsOpen(false)}
        />
      )}
      <StatusBar
        path={active.path}
        root={active.root}
        widget={widget}
        problems={problems}
        problemsOpen={problemsOpen}
        onToggleProblems={() => setProblemsOpen(!problemsOpen)}
      />
    </section>
  );
}

/** Where the file lies. */
function Breadcrumbs({ path }: { path: string }) {
  // Empty parts are dropped, so a leading slash gives no blank crumb: "/src/app.ts" becomes "src"
  // and "app.ts". Only the last gets a file icon.
  const names = path.split("/").filter(Boolean);
  return (
    <div className="ecrumbs">
      {names.map((name, depth) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two folders may have one name
        <span key={depth}>
          {depth > 0 && <Icon name="chevron-right" size={11} />}
          {depth === names.length - 1 && <FileIcon name={name} size={13} />}
          {name}
        </span>
      ))}
    </div>
  );
}

/** A file that has moved is opened anew. Whoever is writing in it writes on, where they were. */
function useCaretAfterMove(widget: editor.IStandaloneCodeEditor | null, active: FilePlace | null): void {
  useEffect(
    () =>
      onFileMove((move) => {
        // Getting the same object back means that the move didn't touch this file. Without an
        // active file there is nothing to follow.
        const next = active && placeAfterMove(active, move);
        // Read during the move, while the widget still has the cursor of the old place.
        const caret = widget?.getPosition();
        if (!next || next === active || !caret) return;
        // Only somebody with the focus in the text gets the keys held for the new view; for others
        // just the position goes along.
        const isWriting = widget?.hasTextFocus();
        if (isWriting) expectText();
        goOnAt(caret, isWriting);
      }),
    [widget, active],
  );
}

/** ⌥⌘T closes all other files, ⌥⌘W those behind the shown one. */
function useTabKeys(shown: boolean): void {
  // Listens only while the pane is on the screen; the function returned at the end takes the
  // listener away when it is hidden or gone.
  useEffect(() => {
    if (!shown) return;
    const onKey = (event: KeyboardEvent) => {
      // Read at the key press and not taken from the render, so the effect needn't run again for
      // each change of the tabs.
      const { tabs, active } = getEditorView();
      if (!event.altKey || event.shiftKey) return;
      // Looked up by the physical key, because Option changes the character that a key types on a
      // Mac. With tabs a, b, c and b shown, W keeps a and b, and T keeps b alone. If the shown
      // file isn't found, the index -1 becomes 0 and W keeps none.
      const kept: Record<string, readonly FilePlace[] | null> = {
        KeyT: active && [active],
        KeyW: tabs.slice(0, tabs.findIndex((tab) => isSameFile(active, tab)) + 1),
      };
      const those = kept[event.code];
      // Any other key goes on its way untouched.
      if (!those) return;
      // Without a file and over the settings, too: elsewhere the key closes the whole workspace.
      if (!isCoveredByDialog()) keepOnlyEditorTabs(those);
      // Done even when a dialog covers the pane and no tab was closed, so that the key doesn't
      // reach what would otherwise handle it.
      event.preventDefault();
      event.stopPropagation();
    };
    return onCommandKey(onKey, { early: true, yielding: () => 1 });
  }, [shown]);
}
