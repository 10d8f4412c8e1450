/*
 * Draws the bar below the editor and decides how much may be said about the problems of the shown
 * file. The path gives the language; the language, the state of the check and the gap together
 * decide between a count, a check state and a plain note that nothing checks the file. Cursor and
 * indentation are read from the widget through its events. Without a widget only the chips for the
 * remote computer and the active issue remain.
 */
import type { editor } from "monaco-editor";
import { useEffect, useState } from "react";
import { isMakefile } from "../../app/codeEditor/indentRules.ts";
import { Icon } from "../../app/icons/Icon.tsx";
import { hasSymbols } from "../../lib/codeSymbols.ts";
import { languageForPath } from "../../lib/languageIds.ts";
import { SERVED_LANGUAGES } from "../../services/orchestrator/languageServers.ts";
import { useCheck } from "../language/checkedTexts.ts";
import { ActiveIssueChip } from "./ActiveIssueChip.tsx";
import { CheckChip } from "./CheckChip.tsx";
import { LanguageGapChip, useLanguageGap } from "./LanguageGapChip.tsx";
import { RemoteStatusChip } from "./RemoteStatusChip.tsx";
import { TabChip } from "./TabChip.tsx";
import { type EditorProblem, SEVERITY } from "./useProblems.ts";
import "../../app/controls/spoken.css";

/** By the widget itself, wherever the file is. */
const WIDGETS_LANGUAGES = ["json", "css", "scss", "less"];

interface StatusBarProps {
  path: string;
  root: string;
  /** Absent for a file that is no text. */
  widget: editor.IStandaloneCodeEditor | null;
  /** null until the widget shows the file. */
  problems: readonly EditorProblem[] | null;
  /**
   * Whether the list is open is kept by the owner; the bar only shows it and asks for the change.
   */
  problemsOpen: boolean;
  onToggleProblems(): void;
}

export function StatusBar({ path, root, widget, problems, problemsOpen, onToggleProblems }: StatusBarProps) {
  const cursor = useCursor(widget);
  const language = languageForPath(path);
  const gap = useLanguageGap(language, path, root);
  const check = useCheck(widget);
  const isServed = SERVED_LANGUAGES.includes(language);
  // A zero may be shown only where something has really looked. For a served language such as
  // TypeScript that takes a finished check and no missing part; a gap that names no missing part
  // doesn't hide the count. JSON counts as checked at once, since the widget does it by itself.
  const isChecked = isServed ? check === "done" && !gap?.missing : WIDGETS_LANGUAGES.includes(language);
  // Only code gets the note, so a language without symbols shows neither this nor a zero. Problems
  // that are known for an unserved language are counted all the same, beside the note.
  const isNeverChecked = !isChecked && !isServed && hasSymbols(language);
  return (
    <footer className="estatus">
      <RemoteStatusChip />
      <ActiveIssueChip />
      {widget && (
        <>
          {problems && (isChecked || (!isServed && problems.length > 0)) && (
            <ProblemCount problems={problems} isOpen={problemsOpen} onToggle={onToggleProblems} />
          )}
          {problems && isServed && !gap?.missing && (
            <CheckChip check={check} language={language} widget={widget} />
          )}
          {isNeverChecked && (
            <span className="estatus-item" data-tip="Errors are found only by your own build">
              Not checked
            </span>
          )}
          <LanguageGapChip
            gap={gap}
            language={language}
            path={path}
            root={root}
            enterText={() => widget?.focus()}
          />
          <span className="estatus-gap" />
          <span className="estatus-item">
            Ln {cursor.line}, Col {cursor.column}
          </span>
          <span className="estatus-item is-spare">{cursor.indentation}</span>
          <span className="estatus-item">{isMakefile(path) ? "makefile" : language}</span>
          <TabChip language={language} />
        </>
      )}
    </footer>
  );
}

interface ProblemCountProps {
  problems: readonly EditorProblem[];
  isOpen: boolean;
  onToggle(): void;
}

function ProblemCount({ problems, isOpen, onToggle }: ProblemCountProps) {
  // Other severities go into neither number: two errors, one warning and three hints show as 2 and
  // 1.
  const count = (severity: number) => problems.filter((problem) => problem.severity === severity).length;
  const [errors, warnings] = [count(SEVERITY.error), count(SEVERITY.warning)];
  const numbers = (
    <>
      <span className={errors > 0 ? "is-error" : ""}>
        <Icon name="circle-alert" size={12} /> {errors}
        <span className="spoken"> errors, </span>
      </span>
      <span className={warnings > 0 ? "is-warn" : ""}>
        <Icon name="triangle-alert" size={12} /> {warnings}
        <span className="spoken"> warnings</span>
      </span>
    </>
  );
  // There is no list to open.
  if (problems.length === 0)
    return (
      <span className="estatus-item" data-tip="No problems found">
        {numbers}
      </span>
    );
  // The choice of a button goes by the length of the list, not by the two numbers. With nothing
  // but hints it reads 0 and 0 and still opens.
  return (
    <button
      type="button"
      className="estatus-item"
      aria-expanded={isOpen}
      data-tip="Toggle Problems"
      onClick={onToggle}
    >
      {numbers}
    </button>
  );
}

/**
 * Copies the position and the indentation out of the widget into React state, as the widget
 * changes them without a render.
 */
function useCursor(widget: editor.IStandaloneCodeEditor | null) {
  const [cursor, setCursor] = useState({ line: 1, column: 1, indentation: "" });
  useEffect(() => {
    if (!widget) return;
    const read = () => {
      const { lineNumber: line = 1, column = 1 } = widget.getPosition() ?? {};
      // As the code editor has found it in the text, or by the settings where there is none.
      const { insertSpaces = true, indentSize = 2, tabSize = 2 } = widget.getModel()?.getOptions() ?? {};
      // Spaces are told by the size of one indent, tabs by their width: with insertSpaces false
      // and a tabSize of 4 it reads Tabs: 4.
      const indentation = insertSpaces ? `Spaces: ${indentSize}` : `Tabs: ${tabSize}`;
      // Giving back the same object lets React skip the render when an event has changed none of
      // the three values.
      setCursor((now) =>
        now.line === line && now.column === column && now.indentation === indentation
          ? now
          : { line, column, indentation },
      );
    };
    // The events tell only of later changes, so the present state has to be read once by hand.
    read();
    const subscriptions = [
      widget.onDidChangeCursorPosition(read),
      widget.onDidChangeModel(read),
      // The project's own settings are known a moment later.
      widget.onDidChangeModelOptions(read),
    ];
    // The subscriptions belong to this widget and must end with it, or an old one would go on
    // writing into the state.
    return () => {
      for (const subscription of subscriptions) subscription.dispose();
    };
  }, [widget]);
  return cursor;
}
