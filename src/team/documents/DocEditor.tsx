/*
 * Shows one document for writing or reading, with its comments, versions and the assistant's
 * suggestion around it. The open DocSync from useDocSync holds the text and the meta, which the
 * pane, the preview, the toolbar and the panels share. Both live outside React's state, so code
 * that changes them here calls `redraw`. Most requests run through `attempt`, which puts a failure
 * into the single error line; saving a version and the usual export first flush what was typed.
 */
import type { EditorView } from "@codemirror/view";
import { type RefObject, useRef, useState } from "react";
import { changeFields } from "../../app/changeFields.ts";
import { Button } from "../../app/controls/Button.tsx";
import { askTexts } from "../../app/notices/notices.ts";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useFailure } from "../../app/useAction.ts";
import { OutsideText } from "../../conversation/answer/OutsideText.tsx";
import { withKeyNames } from "../../lib/keyNames.ts";
import { downloadTextFile } from "../../services/downloadTextFile.ts";
import {
  addDocComment,
  assistDoc,
  type DocAssistAction,
  type DocThread,
  type DocVersion,
  exportDoc,
  listDocComments,
  listDocVersions,
  renameDoc,
  saveDocVersion,
} from "./client.ts";
import { DocHeader } from "./DocHeader.tsx";
import { DocComments } from "./panels/DocComments.tsx";
import { DocVersions } from "./panels/DocVersions.tsx";
import { type SuggestedText, Suggestion } from "./panels/Suggestion.tsx";
import type { DocSync } from "./sync/docSync.ts";
import { FORMAT_TOOLBAR } from "./text/formatting.ts";
import { markPassage } from "./text/passage.ts";
import { formatSelection, TextPane, writeText } from "./text/TextPane.tsx";
import { useDocSync } from "./useDocSync.ts";
import "./docEditor.css";

interface DocEditorProps {
  id: string;
  onClose(): void;
  /** Only the owner may share. */
  onShare(): void;
}

/**
 * Until the sync is there, `attempt` answers false without running its action, and the body shows
 * neither pane nor preview, so the header's buttons can be pressed early without harm.
 */
export function DocEditor({ id, onClose, onShare }: DocEditorProps) {
  const { sync, error: syncError, isRefused, redraw } = useDocSync(id);
  // Handed to TextPane alone to fill. Someone who may only view never gets a pane, so whoever
  // reads this has to cope with null.
  const view = useRef<EditorView>(null);
  const [error, setError] = useState<string | null>(null);
  const [status, setStatus] = useState<string | null>(null);
  const [isReading, setReading] = useState(false);
  const [suggestion, setSuggestion] = useState<SuggestedText | null>(null);
  // Doubles as the switch of the comments panel: null means closed. Closing drops the loaded
  // comments, so each opening asks the service again.
  const [thread, setThread] = useState<DocThread | null>(null);
  const [versions, setVersions] = useState<DocVersion[] | null>(null);

  const meta = sync?.meta;
  // False while the meta is still unknown, so no editing tools appear before the access has been
  // read. After that only "viewer" is kept from writing.
  const canEdit = meta !== null && meta !== undefined && meta.access !== "viewer";
  const isWriting = canEdit && !isReading;

  /** Answers whether it worked. */
  const fail = useFailure(setError);
  // Clears the last error, runs the action with the open sync and turns a rejection into a shown
  // error and `false`. Callers can therefore chain on the answer and need no catch of their own.
  const attempt = async (action: (open: DocSync) => Promise<unknown>): Promise<boolean> => {
    if (!sync) return false;
    setError(null);
    try {
      await action(sync);
      return true;
    } catch (reason) {
      fail(reason);
      return false;
    }
  };
  /** What the service makes of the text has to hold the last words, too. */
  const attemptWithAll = (action: (open: DocSync) => Promise<unknown>) =>
    attempt(async (open) => {
      // Throwing leads into the catch of `attempt`: the message is shown and the action never
      // runs. Without this stop, a version or an export could lack the latest words.
      if (!(await open.flush()))
        throw new Error("Your last changes haven't been saved yet. Try again in a moment.");
      await action(open);
    });
  // Replaces the whole text, for a taken suggestion as well as for a restored version. The redraw
  // is needed because the preview reads the text only while rendering.
  const write = (next: string) => {
    if (sync) writeText(sync.text, next);
    redraw();
  };
  // Setting the thread also opens the panel, so a comment made from the toolbar brings the
  // comments into view.
  const loadComments = () => attempt(async () => setThread(await listDocComments(id)));

  // The outer `read` is the title the user started from. changeFields passes its own `read` to the
  // callback, and that one, which shadows the outer, goes to the service.
  const rename = (title: string, read: string) =>
    attempt((open) =>
      changeFields(id, { title }, { title: read }, async (read) => {
        const { title: renamed, access } = await renameDoc(id, title, read);
        // Takes over the title and access that the service answered, not the title that was typed,
        // and keeps the other fields of the meta.
        if (open.meta) open.meta = { ...open.meta, title: renamed, access };
        redraw();
      }),
    );
  // Asks about the selection, or about the whole document when nothing is selected. In "Hello
  // world" with 6 to 11 selected the assistant gets "world"; with a mere cursor it gets all 11
  // characters. The document itself stays as it is until the user takes the suggestion.
  const ask = (action: DocAssistAction) =>
    attempt(async ({ text }) => {
      const { start, end } = selectionIn(view) ?? { start: 0, end: text.length };
      const asked = text.toString().slice(start, end);
      // Blank text ends here, before any request or status message.
      if (!asked.trim()) return;
      // Has to come before the request: the text can change while the assistant writes, and plain
      // offsets would then point at other words.
      const passage = markPassage(text, start, end);
      setStatus("VARO is writing…");
      try {
        setSuggestion({ text: await assistDoc(id, action, asked), passage });
      } finally {
        // Runs after a failure, too; otherwise the waiting message would stay beside the error.
        setStatus(null);
      }
    });
  // Puts `inserted` in place of start to end, measured in the text as it is now. take(4, 7, "2")
  // turns "one two" into "one 2"; with start equal to end nothing is removed. Afterwards the box
  // closes and the focus returns to the editor, if there is one.
  const take = (start: number, end: number, inserted: string) => {
    const now = sync?.text.toString() ?? "";
    write(now.slice(0, start) + inserted + now.slice(end));
    setSuggestion(null);
    view.current?.focus();
  };
  const comment = () => {
    const { start, end } = selectionIn(view) ?? { start: 0, end: 0 };
    // A selection of 600 characters is quoted with its first 500, and the question shows just 80
    // of them. The quote is fixed before the question opens, so a later change of selection
    // doesn't alter it.
    const quote = sync?.text.toString().slice(start, end).slice(0, 500) ?? "";
    const about = quote ? `Comment on “${quote.slice(0, 80)}”` : "Comment on this document";
    return askTexts(about, [{ label: about }], {
      of: `comment on document ${id}`,
      // A failed post rejects towards askTexts. A failed reload doesn't, because loadComments
      // reports it through `attempt`, so a comment that did arrive isn't taken for a lost one.
      send: ([body = ""]) => addDocComment(id, body, { quote }).then(loadComments),
    });
  };

  return (
    <div className="doc">
      <DocHeader
        meta={meta}
        canEdit={canEdit}
        isReading={isReading}
        showsComments={thread !== null}
        onClose={onClose}
        onShare={onShare}
        onRename={rename}
        onAsk={ask}
        onSaveVersion={() =>
          attemptWithAll(async () => {
            const version = await saveDocVersion(id);
            setStatus(version ? `Saved version ${version}` : "No changes since the last version");
          })
        }
        onShowVersions={() => attempt(async () => setVersions(await listDocVersions(id)))}
        onToggleComments={() => (thread ? setThread(null) : void loadComments())}
        onToggleReading={() => setReading(!isReading)}
        onExport={() => {
          const download = (text: string) =>
            downloadTextFile(`${meta?.title || "document"}.md`, text, "text/markdown");
          // After a refusal the text held here is saved as it is, with no flush and no request. In
          // the other case the service makes the file, once it has the last changes.
          if (isRefused && sync) download(sync.text.toString());
          else void attemptWithAll(async () => download(await exportDoc(id, "md")));
        }}
      />
      <SuiteError text={error ?? syncError} />
      {status && (
        <p className="doc-hint" role="status">
          {status}
        </p>
      )}
      {meta && !canEdit && <p className="doc-hint">You can view this document.</p>}
      {suggestion && (
        <Suggestion
          suggestion={suggestion}
          onReplace={() => {
            // Looked up again at the click, since the passage may have moved or gone after the
            // button was drawn. If it is gone, nothing is replaced.
            const place = suggestion.passage.find();
            if (place) take(place.start, place.end, suggestion.text);
          }}
          onInsert={() => take(suggestion.passage.end(), suggestion.passage.end(), `\n\n${suggestion.text}`)}
          onDiscard={() => setSuggestion(null)}
        />
      )}
      {versions && (
        <DocVersions
          docId={id}
          versions={versions}
          {...(canEdit && {
            // Left out for viewers, which is how DocVersions knows not to offer restoring. A
            // restored version is written as an ordinary edit of the current text.
            onRestore: (text) => {
              write(text);
              setVersions(null);
            },
          })}
          onError={fail}
          onClose={() => setVersions(null)}
        />
      )}
      {isWriting && sync && (
        <div className="doc-tools" role="toolbar" aria-label="Format">
          {FORMAT_TOOLBAR.map(([action, label, tip]) => (
            <button
              key={action}
              type="button"
              aria-label={withKeyNames(tip)}
              data-tip={tip}
              // The text keeps its selection.
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => view.current && formatSelection(view.current, sync.text, action)}
            >
              {label}
            </button>
          ))}
          <Button
            variant="quiet"
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => void comment()}
          >
            Comment on selection
          </Button>
        </div>
      )}
      <div className="doc-body">
        {sync && isWriting && <TextPane text={sync.text} view={view} />}
        {sync && !isWriting && (
          <div className="doc-preview">
            <OutsideText text={sync.text.toString()} />
          </div>
        )}
        {thread && (
          <DocComments
            docId={id}
            thread={thread}
            canDeleteAll={meta?.access === "owner"}
            act={async (change) => (await attempt(change)) && loadComments()}
          />
        )}
      </div>
    </div>
  );
}

/** Null when nothing is selected. */
function selectionIn({ current }: RefObject<EditorView | null>) {
  // Looks at the main selection only; further cursors are ignored. CodeMirror keeps `from` at or
  // before `to`, whichever way the user dragged, so both can go straight to `slice`.
  const selection = current?.state.selection.main;
  return selection && !selection.empty ? { start: selection.from, end: selection.to } : null;
}
