/*
 * Draws the top bar: the workspace and its service, the pane toggles, and the ways to the agents
 * view, checkpoints and the account. Pane flags and workspace root come from two stores, so the
 * toggles also follow changes made from the command palette or by a narrowing window. `shown` goes
 * only to the service pill, which stops asking while it is false.
 */
import { Button, IconButton } from "../../app/controls/Button.tsx";
import type { IconName } from "../../app/icons/Icon.tsx";
import { showError } from "../../app/notices/notices.ts";
import { useStored } from "../../app/useStored.ts";
import { withKeyNames } from "../../lib/keyNames.ts";
import { openFolder, rootDisplayName } from "../../services/repos/index.ts";
import { requestUpdateInstall } from "../../services/updates.ts";
import { getWorkspaceRoot, onWorkspaceRootChanged } from "../../services/workspace/index.ts";
import { AccountMenu } from "../AccountMenu.tsx";
import { showMainView } from "../mainView.ts";
import { useUpdateNotice } from "../UpdateNotice.tsx";
import { type EditorPanes, getEditorPanes, onEditorPanesChange, togglePane } from "./editorPanes.ts";
import { ServicePill } from "./ServicePill.tsx";

interface TitleBarProps {
  /** On the screen. */
  shown: boolean;
  onCheckpoints(): void;
  onLanguageModels(): void;
}

/**
 * The order here is the order of the buttons. The labels hold Mac key signs and pass through
 * withKeyNames when they are drawn.
 */
const TOGGLES: {
  /**
   * The intersection ties the three names to EditorPanes: if a field is renamed there, its entry
   * here becomes a type error. All three fields are booleans, as the pressed state of the buttons
   * requires.
   */
  pane: keyof EditorPanes & ("sideBar" | "terminal" | "agent");
  icon: IconName;
  label: string;
}[] = [
  { pane: "sideBar", icon: "panel-left", label: "Toggle side bar" },
  { pane: "terminal", icon: "panel-bottom", label: "Toggle panel (⌘J)" },
  { pane: "agent", icon: "panel-right", label: "Toggle agent panel (⌘I)" },
];

export function TitleBar({ shown, onCheckpoints, onLanguageModels }: TitleBarProps) {
  const panes = useStored(onEditorPanesChange, getEditorPanes);
  // A root that is not set drops the tip, and where rootDisplayName yields nothing the bar reads
  // "Local Workspace".
  const root = useStored(onWorkspaceRootChanged, getWorkspaceRoot);
  return (
    <header className="ebar window-drag">
      <img src="/logo.png" alt="Tarnwick" width="18" height="18" />
      <strong data-tip={root || undefined}>{rootDisplayName(root) || "Local Workspace"}</strong>
      <IconButton
        icon="folder-open"
        label="Open Folder"
        tip="Open a folder as the active workspace"
        onClick={() => void openFolder().catch(showError)}
      />
      <ServicePill shown={shown} />
      <span className="ebar-gap" />
      <UpdateButton />
      {TOGGLES.map(({ pane, icon, label }) => (
        <IconButton
          key={pane}
          icon={icon}
          label={withKeyNames(label)}
          aria-pressed={panes[pane]}
          active={panes[pane]}
          onClick={() => togglePane(pane)}
        />
      ))}
      <span className="ebar-line" />
      <Button
        variant="quiet"
        data-tip={withKeyNames("Agents Window (⇧⌘A)")}
        onClick={() => showMainView("agents")}
      >
        Agents View
      </Button>
      <Button variant="quiet" onClick={onCheckpoints}>
        Checkpoints
      </Button>
      <AccountMenu align="right" onLanguageModels={onLanguageModels} />
    </header>
  );
}

/**
 * Holds the update notice by itself, so each step of a download draws this button again and not
 * the whole bar.
 */
function UpdateButton() {
  const [notice] = useUpdateNotice();
  if (!notice) return null;
  const { status, version, percent } = notice;
  // Every other status is drawn as a running download, with the button disabled. At 40 percent and
  // without a version the tip reads "Downloading update… 40%", since the filter drops the missing
  // part before joining.
  const isReady = status === "downloaded";
  return (
    <Button
      variant={isReady ? "primary" : "quiet"}
      disabled={!isReady}
      data-tip={
        isReady
          ? `Update ${version} ready — restart to install`
          : `${["Downloading update", version].filter(Boolean).join(" ")}… ${percent}%`
      }
      onClick={() => void requestUpdateInstall()}
    >
      {isReady ? "Update" : `${percent}%`}
    </Button>
  );
}
