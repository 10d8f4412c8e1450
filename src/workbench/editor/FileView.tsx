import type { editor, IRange } from "monaco-editor";
import { type KeyboardEvent, type ReactNode, useCallback, useEffect, useRef, useState } from "react";
import { formatForSaving } from "../../app/codeEditor/formatter.ts";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { LinkedText } from "../../app/controls/LinkedText.tsx";
import { noteSaving } from "../../app/documents/documents.ts";
import { FileNotice } from "../../app/documents/FileNotice.tsx";
import type { TextDocument } from "../../app/documents/textDocument.ts";
import { useDiskChecks, useDocument, useDocumentState } from "../../app/documents/useDocument.ts";
import { focusNextFrame } from "../../app/popup/dismiss.ts";
import { fileKind } from "../../lib/fileKind.ts";
import { baseName } from "../../lib/paths.ts";
import { plainFailure } from "../../lib/plainFailure.ts";
import { hasStatus, isNoText } from "../../services/orchestrator/index.ts";
import { loadEditorSettings } from "../../services/settings/editorSettings.ts";
import { InlineEdit } from "../inlineEdit/InlineEdit.tsx";
import type { OpenFile } from "../language/openers.ts";
import { MediaPreview } from "../preview/MediaPreview.tsx";
import { CodeView } from "./CodeView.tsx";
import { dropEarlyKeys, keepEarlyKey, keepEarlyPaste } from "./earlyKeys.ts";
import { isStillWanted } from "./lineReveal.ts";
import type { OpenedFile } from "./useFileHistory.ts";
import "./fileView.css";

/** What can be done about the text now. */
export interface Saving {
  dirty: boolean;
  saving: boolean;
  save(): void;
}

interface FileViewProps {
  file: OpenedFile;
  /** On the screen. */
  shown: boolean;
  inRepository: boolean;
  refreshKey: number;
  /** There is room for more than the text. */
  hasRoom?: boolean;
  /** Drawn above; without an argument for a file that is no text. */
  head?(saving?: Saving): ReactNode;
  onWidget?(widget: editor.IStandaloneCodeEditor | null): void;
  /** Opens the file of a definition. */
  onOpen: OpenFile;
}

/** One file: as text where it is text, else as what it is. */
export function FileView(props: FileViewProps) {
  const { file, head } = props;
  const kind = fileKind(file.path);
  return kind === "code" ? (
    <TextView {...props} />
  ) : (
    <>
      {head?.()}
      <MediaPreview path={file.path} root={file.root} kind={kind} />
    </>
  );
}

const FAILURES: [status: number, text: string][] = [
  // The file's folder has gone or is a file now, or a folder has taken the file's name.
  [400, "There is no file at this place any more."],
  [404, "This file doesn’t exist any more."],
  [413, "This file is too large to open as text."],
];

function TextView(props: FileViewProps) {
  const { file, shown, head, onWidget } = props;
  const { document, error, isReading } = useDocument(file);
  const state = useDocumentState(document);
  const [widget, setWidget] = useState<editor.IStandaloneCodeEditor | null>(null);
  const takeWidget = useCallback(
    (next: editor.IStandaloneCodeEditor | null) => {
      setWidget(next);
      onWidget?.(next);
    },
    [onWidget],
  );
  const view = useRef<HTMLDivElement>(null);
  const isComing = !widget || isReading;
  // Until the text takes the focus, which is later than it is there.
  const keepsKeys = useRef(false);
  useEffect(() => {
    // The text takes a while. Keys pressed until then are meant for it, and must press no button.
    if (!isComing || !file.reveal || !isStillWanted(file.reveal)) return;
    view.current?.focus();
    keepsKeys.current = true;
  }, [isComing, file.reveal]);
  const endKeeping = () => {
    keepsKeys.current = false;
    dropEarlyKeys();
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: a file that can't be read takes no keys
  useEffect(() => dropEarlyKeys, [error]);
  const [edit, setEdit] = useState<{ range: IRange; of: TextDocument } | null>(null);
  const [isReviewing, setReviewing] = useState(false);
  useDiskChecks(document, shown);
  useEffect(() => {
    const closing = edit?.of.model.onWillDispose(() => setEdit(null));
    return () => closing?.dispose();
  }, [edit]);

  const write = async (document: TextDocument) => {
    const formatted =
      widget && loadEditorSettings().formatOnSave ? await formatForSaving(document, widget) : undefined;
    // Whoever saves although the editor says that the file has gone wants it again.
    await document.save({ formatted, overwrite: document.state.onDisk === "deleted" });
  };
  const save = () => {
    if (document && !isReading) noteSaving(document, write(document));
  };
  const isEditing = document !== undefined && edit?.of === document && !isReading;
  const onKey = (event: KeyboardEvent) => {
    if (keepsKeys.current && event.target === view.current) keepEarlyKey(event);
    // Where the code editor has no use for it, it closes what the editor has opened.
    if (event.key === "Escape" && isEditing && !event.defaultPrevented) endEdit();
    if (!(event.metaKey || event.ctrlKey) || event.shiftKey || event.altKey) return;
    if (event.key.toLowerCase() !== "s") return;
    event.preventDefault();
    save();
  };
  const endEdit = () => {
    setEdit(null);
    setReviewing(false);
    focusNextFrame(() => widget?.focus());
  };
  if (error && !isReading)
    return (
      <>
        {head?.()}
        {isNoText(error) ? (
          <MediaPreview path={file.path} root={file.root} kind="binary" />
        ) : (
          <EmptyState icon="circle-alert" title={baseName(file.path)}>
            <LinkedText
              text={FAILURES.find(([status]) => hasStatus(error, status))?.[1] ?? plainFailure(error)}
              own
            />
          </EmptyState>
        )}
      </>
    );
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a key for all that is in the view
    <div
      ref={view}
      className="fview"
      tabIndex={-1}
      onKeyDown={onKey}
      onPaste={(event) => keepsKeys.current && event.target === view.current && keepEarlyPaste(event)}
      onBlur={({ target }) => target === view.current && endKeeping()}
    >
      {head?.({
        dirty: state.dirty && !isReading,
        saving: state.saving || isReading,
        save,
      })}
      {document && !isReading && <FileNotice document={document} state={state} />}
      {edit && (
        // The edit goes on while the user looks at other files.
        <InlineEdit
          key={edit.of.model.uri.toString()}
          document={edit.of}
          hidden={!isEditing}
          range={edit.range}
          onReview={setReviewing}
          onClose={endEdit}
        />
      )}
      {document && (
        <CodeView
          document={document}
          reveal={isReading ? undefined : file.reveal}
          inRepository={props.inRepository}
          refreshKey={props.refreshKey}
          hasRoom={props.hasRoom}
          hidden={isReading || (isEditing && isReviewing)}
          onWidget={takeWidget}
          onEditInline={(range) => setEdit({ range, of: document })}
          onOpen={props.onOpen}
        />
      )}
    </div>
  );
}
