/*
 * Draws the bar above a document: the way back, the title and the actions. It keeps no state and
 * sends nothing itself; each control calls a handler from the props, and the editor decides what
 * happens. What is shown depends on two things: `canEdit` brings the assistant, saving a version
 * and the preview switch, while sharing needs the access "owner".
 */
import { Button } from "../../app/controls/Button.tsx";
import { Dropdown } from "../../app/controls/Dropdown.tsx";
import { toOptions } from "../../app/controls/options.ts";
import { SavedField } from "../../app/controls/SavedField.tsx";
import { DOC_ASSIST_ACTIONS, type DocAssistAction, type DocRecord } from "./client.ts";

interface DocHeaderProps {
  /** Absent until the document is open. */
  meta: DocRecord | null | undefined;
  canEdit: boolean;
  /**
   * Matters only together with `canEdit`, as viewers get no button to switch it.
   */
  isReading: boolean;
  showsComments: boolean;
  onClose(): void;
  onShare(): void;
  /** `read`: what it was when the user began to type. */
  onRename(title: string, read: string): Promise<boolean>;
  onAsk(action: DocAssistAction): void;
  onSaveVersion(): void;
  onShowVersions(): void;
  onToggleComments(): void;
  onToggleReading(): void;
  onExport(): void;
}

/**
 * Comes from the same list as DocAssistAction. The cast in the dropdown's `onChange` relies on
 * that: an option added from elsewhere would pass the compiler and reach the service as an unknown
 * action.
 */
const ASSIST_OPTIONS = toOptions(DOC_ASSIST_ACTIONS);

/**
 * Without meta there is no title field and no Share button, but History, Comments and Export are
 * already there. A title is trimmed before it is saved, so "  Plan " becomes "Plan"; a blank one
 * is answered with a message, and onRename isn't called.
 */
export function DocHeader(props: DocHeaderProps) {
  const { meta, canEdit, isReading, showsComments } = props;
  return (
    <header className="doc-head">
      <div className="doc-name">
        <Button variant="quiet" aria-label="Back to Drive" onClick={props.onClose}>
          ‹ Drive
        </Button>
        {meta && (
          <SavedField
            of={`title of ${meta.id}`}
            className="doc-title"
            aria-label="Title"
            maxLength={200}
            disabled={!canEdit}
            value={meta.title}
            onSave={(text, read) =>
              text.trim() ? props.onRename(text.trim(), read) : "A document needs a title."
            }
          />
        )}
      </div>
      <div className="doc-actions">
        {canEdit && (
          <>
            <Dropdown
              value=""
              placeholder="Ask VARO…"
              label="Ask VARO"
              groups={ASSIST_OPTIONS}
              onChange={(action) => props.onAsk(action as DocAssistAction)}
            />
            <Button variant="quiet" onClick={props.onSaveVersion}>
              Save version
            </Button>
          </>
        )}
        <Button variant="quiet" onClick={props.onShowVersions}>
          History
        </Button>
        <Button variant="quiet" aria-pressed={showsComments} onClick={props.onToggleComments}>
          Comments
        </Button>
        {canEdit && (
          <Button variant="quiet" aria-pressed={isReading} onClick={props.onToggleReading}>
            {isReading ? "Edit" : "Preview"}
          </Button>
        )}
        <Button variant="quiet" onClick={props.onExport}>
          Export
        </Button>
        {meta?.access === "owner" && <Button onClick={props.onShare}>Share</Button>}
      </div>
    </header>
  );
}
