/*
 * Draws the sidebar from top to bottom: window buttons, search, the open folder with its host, the
 * modules, the content passed in, and the account. Navigation state and its actions come from the
 * frame, and the caller handles search and language models. The folder and the remote connection
 * are read from their own stores, so they update without the frame.
 */
import type { ReactNode } from "react";
import { IconButton } from "../app/controls/Button.tsx";
import { ShortcutKeys } from "../app/controls/ShortcutKeys.tsx";
import { HostMenuRows } from "../app/hostMenu/HostMenuRows.tsx";
import { Icon, type IconName } from "../app/icons/Icon.tsx";
import { MenuButton } from "../app/menu/MenuButton.tsx";
import { NotificationBell } from "../app/notifications/NotificationBell.tsx";
import { useHost } from "../app/useHost.ts";
import { useStored } from "../app/useStored.ts";
import { UsagePill } from "../home/usage/UsagePill.tsx";
import {
  MODULE_INFO,
  moduleShortcutLabel,
  TOOL_MODULE_IDS,
  TOOL_MODULE_INFO,
} from "../services/modules/index.ts";
import { getRemoteConnection, onRemoteConnectionChanged } from "../services/remote/index.ts";
import { rootDisplayName } from "../services/repos/index.ts";
import { getWorkspaceRoot, onWorkspaceRootChanged } from "../services/workspace/index.ts";
import { AccountMenu, useAccountNames } from "./AccountMenu.tsx";
import { RunOnButton } from "./RunOnButton.tsx";
import type { Frame } from "./useFrame.ts";
import "./sidebar.css";

/**
 * The sidebar keeps no state of its own for these; it passes clicks on and shows what it is given.
 */
interface SidebarProps {
  frame: Frame;
  onSearch(): void;
  onLanguageModels(): void;
  /** The sessions, and whatever else fills the middle. */
  children?: ReactNode;
  /** Notices above the account. */
  notice?: ReactNode;
}

/**
 * The build module has no entry under its own name: “New Agent” stands for it, and is marked
 * active while the view is “home”. Other modules appear if they are visible, in the order of the
 * frame. Tools follow the order of TOOL_MODULE_IDS, whatever order the frame's set has.
 */
export function Sidebar({ frame, onSearch, onLanguageModels, children, notice }: SidebarProps) {
  const { view, modules, tools } = frame;
  // While this is empty, the sidebar says that no folder is open, but the button for choosing
  // another place stays.
  const root = useStored(onWorkspaceRootChanged, getWorkspaceRoot);
  return (
    <aside className="aw-side" aria-label="Sidebar">
      <div className="aw-side-top window-drag">
        <IconButton
          data-toggles="sidebar"
          icon="panel-left"
          label="Hide sidebar"
          onClick={frame.toggleCollapsed}
        />
        <NotificationBell />
        <IconButton
          icon="arrow-left"
          label="Back"
          className="aw-back"
          disabled={!frame.canGoBack}
          onClick={frame.goBack}
        />
      </div>
      <button
        type="button"
        className="aw-search"
        data-tip="Search files, actions, agents (⌘K)"
        onClick={onSearch}
      >
        <Icon name="search" size={14} />
        <span className="aw-label">Search…</span>
        <ShortcutKeys keys="⌘K" />
      </button>
      <div className="aw-place">
        {root ? (
          <div className="aw-folder" data-tip={root} data-tip-side="right">
            <Icon name="folder" size={14} />
            <span className="aw-label">
              {rootDisplayName(root)}
              <FolderHost root={root} />
            </span>
          </div>
        ) : (
          <span className="aw-label">No folder open</span>
        )}
        <RunOnButton showHome={() => frame.show("home")} />
      </div>
      <nav className="aw-nav" aria-label="Modules">
        <NavEntry
          icon="sparkles"
          label="New Agent"
          keys="⌘N"
          tip={`${MODULE_INFO.build.label}: ${MODULE_INFO.build.tagline} (${moduleShortcutLabel("build")})`}
          active={view === "home"}
          onClick={frame.newAgent}
        />
        {modules
          .filter(({ id, visible }) => visible && id !== "build")
          .map(({ id }) => (
            <NavEntry
              key={id}
              {...MODULE_INFO[id]}
              keys={moduleShortcutLabel(id)}
              tip={`${MODULE_INFO[id].tagline} (${moduleShortcutLabel(id)})`}
              active={view === id}
              onClick={() => frame.openModule(id)}
            />
          ))}
        {TOOL_MODULE_IDS.filter((id) => tools.has(id)).map((id) => (
          <NavEntry
            key={id}
            {...TOOL_MODULE_INFO[id]}
            tip={TOOL_MODULE_INFO[id].tagline}
            active={view === id}
            onClick={() => frame.show(id)}
          />
        ))}
      </nav>
      <div className="aw-side-main">{children}</div>
      <div className="aw-side-foot">
        {notice}
        <AccountArea onLanguageModels={onLanguageModels} />
      </div>
    </aside>
  );
}

/** The other computer that the open folder lies on, and the way to its connection. */
function FolderHost({ root }: { root: string }) {
  // The host belongs to the folder and the connection to the window, so one can be there without
  // the other.
  const { host, isComingBack } = useHost(root);
  const connection = useStored(onRemoteConnectionChanged, getRemoteConnection);
  // Without a host nothing is drawn. A host without a connection gives a plain label, since the
  // menu rows need a connection to act on. Only with both does the label become a menu button.
  if (!host || !connection) return host && <small className="aw-host">{host}</small>;
  // The label keeps naming the host while the button's text says “reconnecting…”, so assistive
  // technology can still tell which connection is meant.
  return (
    <MenuButton
      label={`Connection to ${host}`}
      button={(props) => (
        <button {...props} type="button" className="aw-host">
          {isComingBack ? "reconnecting…" : host}
        </button>
      )}
    >
      {(close) => <HostMenuRows connection={connection} close={close} />}
    </MenuButton>
  );
}

/**
 * Icon and label of a module come from its info object, which is spread first, so that the props
 * written after it win.
 */
interface NavEntryProps {
  icon: IconName;
  label: string;
  /**
   * Left out for the tool modules, whose entries then show no shortcut.
   */
  keys?: string;
  tip: string;
  /**
   * Sets both the highlight and aria-current, so the two can't disagree.
   */
  active: boolean;
  onClick(): void;
}

function NavEntry({ icon, label, keys, tip, active, onClick }: NavEntryProps) {
  return (
    <button
      type="button"
      className={`aw-entry ${active ? "is-active" : ""}`}
      aria-current={active ? "page" : undefined}
      data-tip={tip}
      data-tip-side="right"
      onClick={onClick}
    >
      <Icon name={icon} size={16} />
      <span className="aw-label">{label}</span>
      {keys && <ShortcutKeys keys={keys} />}
    </button>
  );
}

/**
 * The label falls back step by step: the name, then the part of the email before the “@”, then
 * “Local Account”. An account without a name whose email starts with “kim@” is shown as “kim”. An
 * empty string counts as missing at each step, because the fallback uses || and not ??.
 */
function AccountArea({ onLanguageModels }: Pick<SidebarProps, "onLanguageModels">) {
  const { name, email } = useAccountNames();
  return (
    <div className="aw-account">
      <AccountMenu
        align="left"
        label={name || email?.split("@")[0] || "Local Account"}
        onLanguageModels={onLanguageModels}
      />
      <UsagePill />
    </div>
  );
}
