/*
 * Draws the bar above an open file and keeps no state of its own. `FileView` calls for it through
 * its `head` property and passes the state of the text along with the function that saves it.
 * Without that state, as for an image or a failed read, both the unsaved mark and the Save button
 * are left out.
 */
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { FileIcon } from "../../app/icons/FileIcon.tsx";
import { withKeyNames } from "../../lib/keyNames.ts";
import { baseName } from "../../lib/paths.ts";
import type { Saving } from "./FileView.tsx";

/**
 * While a text is being read, `FileView` reports it as saving and not dirty, so Save is disabled
 * then too.
 */
interface DockFileTabProps {
  path: string;
  /** Absent for a file that is no text. */
  saving: Saving | undefined;
  onNewFile(): void;
  /**
   * Already bound to the file's path and root. Without it the button is not drawn.
   */
  onOpenInEditor?: (() => void) | undefined;
}

/** The open file's name with what can be done with it. */
export const DockFileTab = ({ path, saving, onNewFile, onOpenInEditor }: DockFileTabProps) => (
  <div className="dfe-tab">
    <FileIcon name={baseName(path)} size={15} />
    <span className="dfe-name" data-tip={path}>
      {baseName(path)}
    </span>
    {saving?.dirty && <span className="fview-dirty" role="img" aria-label="Unsaved" data-tip="Unsaved" />}
    <span className="dfe-gap" />
    <IconButton icon="plus" label="New file" onClick={onNewFile} />
    {onOpenInEditor && (
      <IconButton icon="external-link" label="Open in editor window" onClick={onOpenInEditor} />
    )}
    {saving && (
      <Button
        variant="quiet"
        data-tip={withKeyNames("Save (⌘S)")}
        disabled={!saving.dirty || saving.saving}
        onClick={saving.save}
      >
        Save
      </Button>
    )}
  </div>
);
