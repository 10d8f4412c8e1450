/*
 * Draws the column of buttons that choose an activity for the side bar, with a terminal toggle
 * after the gap. It keeps no state: clicks go to `openActivity` and `togglePane`, and the pressed
 * look comes back through the two subscribed stores.
 */
import { IconButton } from "../../app/controls/Button.tsx";
import type { IconName } from "../../app/icons/Icon.tsx";
import { useStored } from "../../app/useStored.ts";
import { type EditorActivity, getEditorView, onEditorViewChange } from "../../workbench/index.ts";
import { getEditorPanes, onEditorPanesChange, openActivity, togglePane } from "./editorPanes.ts";

/**
 * The buttons appear in this order.
 */
const ACTIVITIES: { id: EditorActivity; icon: IconName; label: string }[] = [
  { id: "explorer", icon: "files", label: "Explorer" },
  { id: "search", icon: "search", label: "Search" },
  { id: "scm", icon: "git-branch", label: "Source Control" },
  { id: "symbols", icon: "symbols", label: "Symbols" },
  { id: "agent", icon: "sparkles", label: "Sessions" },
];

export function ActivityBar() {
  // The activity is known even while the side bar is closed, so a button counts as pressed only if
  // `sideBar` is true as well.
  const { activity } = useStored(onEditorViewChange, getEditorView);
  const { sideBar, terminal } = useStored(onEditorPanesChange, getEditorPanes);
  return (
    <nav className="eactivities" aria-label="Activities">
      {ACTIVITIES.map(({ id, icon, label }) => (
        <IconButton
          key={id}
          icon={icon}
          size={19}
          label={label}
          data-tip-side="right"
          aria-pressed={sideBar && id === activity}
          active={sideBar && id === activity}
          onClick={() => openActivity(id)}
        />
      ))}
      <span className="ebar-gap" />
      <IconButton
        icon="terminal"
        size={19}
        label="Toggle terminal"
        data-tip-side="right"
        aria-pressed={terminal}
        active={terminal}
        onClick={() => togglePane("terminal")}
      />
    </nav>
  );
}
