import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Dropdown } from "../../app/controls/Dropdown.tsx";
import { toOptions } from "../../app/controls/options.ts";
import { DOC_ASSIST_ACTIONS, type DocAssistAction, type DocRecord } from "./client.ts";

interface DocHeaderProps {
  /** Absent until the document is open. */
  meta: DocRecord | null | undefined;
  canEdit: boolean;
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

const ASSIST_OPTIONS = toOptions(DOC_ASSIST_ACTIONS);

export function DocHeader(props: DocHeaderProps) {
  const { meta, canEdit, isReading, showsComments } = props;
  return (
    <header className="doc-head">
      <div className="doc-name">
        <Button variant="quiet" aria-label="Back to Drive" onClick={props.onClose}>
          ‹ Drive
        </Button>
        <TitleField title={meta?.title ?? ""} disabled={!canEdit} onRename={props.onRename} />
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

interface TitleFieldProps {
  title: string;
  disabled: boolean;
  onRename(title: string, read: string): Promise<boolean>;
}

function TitleField({ title, disabled, onRename }: TitleFieldProps) {
  /** Null while nobody types: then the title is what it is for everybody. */
  const [draft, setDraft] = useState<{ text: string; read: string } | null>(null);
  const leave = async () => {
    const next = draft?.text.trim();
    if (!draft || !next || next === title || (await onRename(next, draft.read))) setDraft(null);
  };
  return (
    <input
      className="doc-title"
      aria-label="Title"
      maxLength={200}
      disabled={disabled}
      value={draft?.text ?? title}
      onChange={({ target }) => setDraft({ text: target.value, read: draft?.read ?? title })}
      onBlur={() => void leave()}
      onKeyDown={({ key, currentTarget }) => {
        if (key === "Enter") currentTarget.blur();
      }}
    />
  );
}
