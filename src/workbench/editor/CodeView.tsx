import type { editor, IRange } from "monaco-editor";
import { useEffect, useRef, useState } from "react";
import { codeViewOptions } from "../../app/codeEditor/codeViewOptions.ts";
import { loadCodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import type { TextDocument } from "../../app/documents/textDocument.ts";
import { showError } from "../../app/notices/notices.ts";
import { useLatest } from "../../app/popup/dismiss.ts";
import { editorThemeName, onThemeChange } from "../../app/theme/theme.ts";
import { useAnswer } from "../../app/useAnswer.ts";
import { type EditorCommand, setEditorContextProvider } from "../../services/editorContext.ts";
import { readHeadVersion } from "../../services/git/diff.ts";
import { onEditorSettingsChange } from "../../services/settings/editorSettings.ts";
import { installLanguageServices } from "../language/index.ts";
import { type OpenFile, setOpener } from "../language/openers.ts";
import { followServerProblems } from "../language/serverProblems.ts";
import { dropEarlyKeys, enterText } from "./earlyKeys.ts";
import { addEditorActions } from "./editorActions.ts";
import { attachGitGutter, type GitGutter } from "./gitGutter.ts";
import { isStillWanted, type LineReveal } from "./lineReveal.ts";
import { followView, restoreView } from "./viewStates.ts";
import { attachVimKeys } from "./vimKeys.ts";

interface CodeViewProps {
  document: TextDocument;
  reveal: LineReveal | undefined;
  /** The file's folder is a git repository. */
  inRepository: boolean;
  /** Another value means that the file's last commit may have changed. */
  refreshKey: unknown;
  /** There is room for more than the text. */
  hasRoom?: boolean | undefined;
  /** Something else stands in its place. */
  hidden: boolean;
  onWidget(widget: editor.IStandaloneCodeEditor | null): void;
  onEditInline(range: IRange): void;
  /** Opens the file of a definition. */
  onOpen: OpenFile;
}

const ROOM_FOR_MAP = 560;

/** `ScrollType.Immediate`: a smooth way to a line ends where it is when the text has just been shown. */
const AT_ONCE: editor.ScrollType = 1;

/** The code-editor widget; it stays while the documents in it change. */
export function CodeView(props: CodeViewProps) {
  const { document, reveal, inRepository, refreshKey, hidden, onWidget } = props;
  const container = useRef<HTMLDivElement>(null);
  const vimStatus = useRef<HTMLDivElement>(null);
  const [widget, setWidget] = useState<editor.IStandaloneCodeEditor | null>(null);
  const gutter = useRef<GitGutter | null>(null);
  const latest = useLatest(props);

  useEffect(() => {
    let left = false;
    let remove = () => {};
    const create = async () => {
      const monaco = await loadCodeEditor();
      if (left || !container.current || !vimStatus.current) return;
      installLanguageServices(monaco);
      const options = () =>
        codeViewOptions(latest.current.hasRoom && (container.current?.offsetWidth ?? 0) > ROOM_FOR_MAP);
      const created = monaco.editor.create(container.current, { ...options(), model: null });
      const place = () => latest.current.document.place;
      setOpener(created, (request) => latest.current.onOpen(request));
      addEditorActions(monaco, created, {
        path: () => place().path,
        root: () => place().root,
        editInline: (range) => latest.current.onEditInline(range),
      });
      const context = () => contextOf(created, place().path);
      created.onDidLayoutChange(() => created.updateOptions(options()));
      created.onMouseDown(({ event, target }) => {
        // A suggestion's later lines are no text: a click there would take the keys away.
        if (target.type !== monaco.editor.MouseTargetType.CONTENT_VIEW_ZONE) return;
        event.preventDefault();
        created.focus();
      });
      setEditorContextProvider(context);
      created.onDidFocusEditorWidget(() => setEditorContextProvider(context));
      const stops = [
        onThemeChange(() => monaco.editor.setTheme(editorThemeName())),
        onEditorSettingsChange(() => created.updateOptions(options())),
        attachVimKeys(created, vimStatus.current),
        followServerProblems(monaco, created),
      ];
      gutter.current = attachGitGutter(created);
      setWidget(created);
      onWidget(created);
      remove = () => {
        for (const stop of stops) stop();
        gutter.current?.dispose();
        created.dispose();
      };
    };
    create().catch(showError);
    return () => {
      left = true;
      onWidget(null);
      remove();
    };
  }, [onWidget, latest]);

  useEffect(() => {
    if (!widget) return;
    const { model, place } = document;
    widget.setModel(model);
    // The widget forgets to look, and Tab would write a word into a text that begins with its caret.
    widget.createContextKey("atEndOfWord", false);
    restoreView(place, widget);
    return followView(place, widget);
  }, [widget, document]);

  useEffect(() => {
    if (!widget || !reveal) return;
    const { line, column = 1 } = reveal;
    const go = () => {
      if (!line) return;
      widget.setPosition({ lineNumber: line, column });
      // While the file was read, there was no room whose middle could show the line.
      widget.layout();
      widget.revealLineInCenter(line, AT_ONCE);
    };
    go();
    if (isStillWanted(reveal) || container.current?.closest(":focus"))
      void enterText(widget).catch(showError);
    else dropEarlyKeys();
    // Somebody else may have written the file since it was last in view, and the line is one of theirs.
    const { model } = document;
    const known = model.getVersionId();
    let isOver = false;
    void document.checkDisk().then(() => {
      if (!isOver && !document.state.dirty && model.getVersionId() !== known) go();
    });
    return () => {
      isOver = true;
    };
  }, [widget, reveal, document]);

  const baseline = useAnswer([document, inRepository], [refreshKey], async () => {
    const { path, root } = document.place;
    const text = inRepository ? await readHeadVersion(path, root).catch(() => undefined) : undefined;
    return { document, text };
  });
  useEffect(() => {
    if (widget && baseline?.document === document) gutter.current?.setBaseline(baseline.text);
  }, [widget, document, baseline]);

  return (
    <>
      <div ref={container} className="fview-code" hidden={hidden} />
      <div ref={vimStatus} className="fview-vim" hidden />
    </>
  );
}

/** Opens the list that asks for them. */
const LIST = "editor.action.quickCommand";

function commandsOf(widget: editor.IStandaloneCodeEditor): EditorCommand[] {
  if (!widget.getDomNode()?.checkVisibility()) return [];
  return widget
    .getSupportedActions()
    .filter(({ id, label }) => label && id !== LIST)
    .map(({ id, label }) => ({
      id,
      label,
      run: () => {
        widget.focus();
        void widget.getAction(id)?.run();
      },
    }));
}

/** null once the widget has gone. */
function contextOf(widget: editor.IStandaloneCodeEditor, path: string) {
  const [model, selection] = [widget.getModel(), widget.getSelection()];
  if (!model || !selection) return null;
  return {
    path,
    language: model.getLanguageId(),
    selection: model.getValueInRange(selection),
    full: model.getValue(),
    insert: (text: string) => {
      widget.pushUndoStop();
      widget.executeEdits("answer", [{ range: selection, text, forceMoveMarkers: true }]);
      widget.pushUndoStop();
      widget.focus();
    },
    commands: () => commandsOf(widget),
  };
}
