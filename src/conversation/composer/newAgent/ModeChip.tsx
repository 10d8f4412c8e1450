/*
 * Draws the chip that names the current mode, and keeps two things apart: whether the menu is
 * open, and which mode the dialog is editing. The mode itself belongs to the parent, so saving or
 * deleting in the dialog changes the stored modes first and then reports the new choice through
 * onMode.
 */
import { useRef, useState } from "react";
import {
  type CustomMode,
  deleteCustomMode,
  resolveModeSpec,
  saveCustomMode,
} from "../../../agents/modes/index.ts";
import { Icon } from "../../../app/icons/Icon.tsx";
import { showUndo } from "../../../app/notices/notices.ts";
import { ComposerPlusMenu, type ComposerPlusMenuProps } from "../menus/ComposerPlusMenu.tsx";
import { CustomModeDialog } from "../menus/CustomModeDialog.tsx";

interface Props
  extends Pick<ComposerPlusMenuProps, "mode" | "onMode" | "worktree" | "onImage" | "onPickSkill"> {
  onOpenMarketplace?(filter: { kind: "skill" | "mcp" }): void;
}

/** Shows the mode and opens the menu in which it is chosen, among other things. */
export function ModeChip({ onOpenMarketplace, ...menu }: Props) {
  const [open, setOpen] = useState(false);
  // Three cases: null keeps the dialog closed, an empty object opens it for a new mode, and an
  // object with a mode opens it on that one.
  const [edited, setEdited] = useState<{ mode?: CustomMode } | null>(null);
  const chip = useRef<HTMLButtonElement>(null);
  const { label, hint } = resolveModeSpec(menu.mode);
  const edit = edited?.mode;
  return (
    <>
      <button
        ref={chip}
        type="button"
        className={`composer-chip composer-mode ${open ? "is-open" : ""}`}
        data-tip={hint}
        aria-label={`Mode: ${label}. Add modes, images, skills and tools`}
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        <Icon name="plus" size={14} />
        {label}
        {menu.worktree?.on && " · Worktree"}
      </button>
      {open && (
        <ComposerPlusMenu
          {...menu}
          anchor={chip}
          onCreateMode={() => setEdited({})}
          onEditMode={(mode) => setEdited({ mode })}
          onSkills={onOpenMarketplace && (() => onOpenMarketplace({ kind: "skill" }))}
          onMcp={onOpenMarketplace && (() => onOpenMarketplace({ kind: "mcp" }))}
          onClose={() => setOpen(false)}
        />
      )}
      {edited && (
        <CustomModeDialog
          initial={edit}
          onClose={() => setEdited(null)}
          onSave={(draft) => {
            // A saved mode is chosen at once, whether it is new or edited.
            menu.onMode(saveCustomMode(draft).id);
            setEdited(null);
          }}
          onDelete={
            edit &&
            (() => {
              deleteCustomMode(edit.id);
              // The parent must not go on pointing at a mode that is gone; another chosen mode
              // stays.
              if (menu.mode === edit.id) menu.onMode("plan");
              setEdited(null);
              // The closure still holds the whole mode after the dialog has closed, so undo can
              // save it again. It does not choose it again.
              showUndo(`“${edit.label}” deleted`, () => void saveCustomMode(edit));
            })
          }
        />
      )}
    </>
  );
}
