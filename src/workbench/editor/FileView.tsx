import type { editor } from "monaco-editor";
import { type KeyboardEvent, type ReactNode, useCallback, useState } from "react";
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { FileIcon } from "../../app/icons/FileIcon.tsx";
import { fileKind } from "../../lib/fileKind.ts";
import { withKeyNames } from "../../lib/keyNames.ts";
import { baseName } from "../../lib/paths.ts";
import { loadEditorSettings } from "../../services/settings/editorSettings.ts";
import { MediaPreview } from "../preview/MediaPreview.tsx";
import { CodeView } from "./CodeView.tsx";
import { FileNotice } from "./FileNotice.tsx";
import { useDiskChecks, useDocument, useDocumentState } from "./useDocument.ts";
import type { OpenedFile } from "./useFileHistory.ts";

interface FileViewProps {
  file: OpenedFile;
  /** On the screen. */
  shown: boolean;
  inRepository: boolean;
  refreshKey: number;
  onNewFile(): void;
}

/** One file: as text where it is text, else as what it is. */
export function FileView(props: FileViewProps) {
  const { file, onNewFile } = props;
  const kind = fileKind(file.path);
  return kind === "code" ? (
    <TextView {...props} />
  ) : (
    <>
      <FileTab path={file.path} onNewFile={onNewFile} />
      <MediaPreview path={file.path} root={file.root} kind={kind} />
    </>
  );
}

/** The service refuses to read it as text. */
const isNoText = (error: string) => /^readFile failed: 415\b/.test(error);
const FAILURES: [RegExp, string][] = [
  [/: 404\b/, "This file doesn’t exist any more."],
  [/: 413\b/, "This file is too large to open as text."],
];

function TextView({ file, shown, inRepository, refreshKey, onNewFile }: FileViewProps) {
  const load = useDocument(file);
  const document = load && "document" in load ? load.document : undefined;
  const state = useDocumentState(document);
  const [widget, setWidget] = useState<editor.IStandaloneCodeEditor | null>(null);
  const takeWidget = useCallback(setWidget, []);
  useDiskChecks(document, shown);

  const save = async () => {
    if (!document?.state.dirty) return;
    if (loadEditorSettings().formatOnSave)
      await widget
        ?.getAction("editor.action.formatDocument")
        ?.run()
        .catch(() => {});
    await document.save();
  };
  const onKey = (event: KeyboardEvent) => {
    if (
      !(event.metaKey || event.ctrlKey) ||
      event.shiftKey ||
      event.altKey ||
      event.key.toLowerCase() !== "s"
    )
      return;
    event.preventDefault();
    void save();
  };
  if (load && "error" in load)
    return (
      <>
        <FileTab path={file.path} onNewFile={onNewFile} />
        {isNoText(load.error) ? (
          <MediaPreview path={file.path} root={file.root} kind="binary" />
        ) : (
          <EmptyState icon="circle-alert" title={baseName(file.path)}>
            {FAILURES.find(([pattern]) => pattern.test(load.error))?.[1] ?? load.error}
          </EmptyState>
        )}
      </>
    );
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a key for all that is in the view
    <div className="dfe-text" onKeyDown={onKey}>
      <FileTab path={file.path} dirty={state.dirty} onNewFile={onNewFile}>
        <Button
          variant="quiet"
          data-tip={withKeyNames("Save (⌘S)")}
          disabled={!state.dirty || state.saving}
          onClick={() => void save()}
        >
          Save
        </Button>
      </FileTab>
      {document && <FileNotice document={document} state={state} />}
      {document && (
        <CodeView
          document={document}
          reveal={file.reveal}
          inRepository={inRepository}
          refreshKey={refreshKey}
          onWidget={takeWidget}
        />
      )}
    </div>
  );
}

interface FileTabProps {
  path: string;
  dirty?: boolean;
  onNewFile(): void;
  children?: ReactNode;
}

const FileTab = ({ path, dirty, onNewFile, children }: FileTabProps) => (
  <div className="dfe-tab">
    <FileIcon name={baseName(path)} size={15} />
    <span className="dfe-name" data-tip={path}>
      {baseName(path)}
    </span>
    {dirty && <span className="dfe-dirty" role="img" aria-label="Unsaved" data-tip="Unsaved" />}
    <span className="dfe-gap" />
    <IconButton icon="plus" label="New file" onClick={onNewFile} />
    {children}
  </div>
);
