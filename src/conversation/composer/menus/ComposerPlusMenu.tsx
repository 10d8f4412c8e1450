/*
 * Shows the menu behind the composer's plus button and passes each choice to the composer's
 * callbacks. Nearly all rows go through `then`, which closes the menu before acting; the worktree
 * row calls its toggle directly and leaves the menu open. Rows whose optional callback is absent
 * are left out or shown as plain labels. Custom modes come from a store, and the server names are
 * loaded only when their submenu asks.
 */
import { type RefObject, useRef } from "react";
import { SKILL_COMMANDS } from "../../../agents/commands/index.ts";
import {
  AGENT_MODE_IDS,
  AGENT_MODES,
  type CustomMode,
  listCustomModes,
  subscribeCustomModes,
} from "../../../agents/modes/index.ts";
import { IconButton } from "../../../app/controls/Button.tsx";
import { FlyoutSubmenu } from "../../../app/menu/FlyoutSubmenu.tsx";
import { MenuCheckRow, MenuItem, MenuLabel, MenuLine } from "../../../app/menu/MenuRows.tsx";
import { Popup } from "../../../app/popup/Popup.tsx";
import { useStored } from "../../../app/useStored.ts";
import { loadMergedMcpConfig } from "../../../services/mcp/index.ts";
import { McpServerRows } from "./McpServerRows.tsx";
import "./composerPlusMenu.css";

export interface ComposerPlusMenuProps {
  anchor: RefObject<Element | null>;
  /** Built-in or custom. */
  mode: string;
  onMode(id: string): void;
  /**
   * Without this the row for a new mode is missing.
   */
  onCreateMode?(): void;
  /**
   * Gets the whole mode, not just its id as `onMode` does. Without it the custom modes have no
   * pencil.
   */
  onEditMode?(mode: CustomMode): void;
  /** For composers that start agents. */
  worktree?: { on: boolean; onToggle(): void };
  onImage(): void;
  onPickSkill(name: string): void;
  /** Opens Connect, where that is to be had. */
  onSkills?(): void;
  /**
   * Without this the servers are listed as labels that can't be pressed.
   */
  onMcp?(): void;
  /** Called after every choice but the worktree's. */
  onClose(): void;
}

/**
 * Pixels, shared by both submenus so that they look alike.
 */
const SUBMENU_WIDTH = 264;

/** What can be added to a message: a mode, images, skills and tools. */
export function ComposerPlusMenu({ anchor, mode, worktree, onClose, ...choose }: ComposerPlusMenuProps) {
  // Redraws the rows when a custom mode is added, changed or removed while the menu is open.
  const customModes = useStored(subscribeCustomModes, listCustomModes);
  // Kept across renders, but not beyond this menu: the next time it opens, the configuration is
  // read afresh.
  const servers = useRef<Promise<string[]>>(undefined);
  const loadServers = () => {
    // The promise itself is kept, so a second call shares the first read even while that is still
    // under way. A failed read counts as no servers, and that answer is kept as well.
    servers.current ??= loadMergedMcpConfig().then(
      ({ mcpServers }) => Object.keys(mcpServers),
      () => [],
    );
    return servers.current;
  };
  // Taken out as constants so that the checks in the markup still hold inside the click handlers;
  // TypeScript forgets such a check on a property of `choose`.
  const { onCreateMode, onEditMode, onSkills, onMcp } = choose;
  // Builds a click handler and runs nothing yet. Closing comes first, so what the action opens or
  // focuses comes after the request to close the menu.
  const then = (action: () => void) => () => {
    onClose();
    action();
  };
  return (
    <Popup
      anchor={anchor}
      className="plus-menu"
      placement={{ minRoom: 420 }}
      role="menu"
      aria-label="Add to the message"
      onClose={onClose}
    >
      <MenuLabel>Mode</MenuLabel>
      {AGENT_MODE_IDS.map((id) => (
        <MenuCheckRow
          key={id}
          radio
          label={AGENT_MODES[id].label}
          hint={AGENT_MODES[id].hint}
          checked={id === mode}
          onClick={then(() => choose.onMode(id))}
        />
      ))}
      {customModes.length > 0 && <MenuLine />}
      {customModes.map((custom) => (
        <div key={custom.id} className="plus-menu-custom">
          <MenuCheckRow
            radio
            label={custom.label}
            hint={custom.hint}
            checked={custom.id === mode}
            onClick={then(() => choose.onMode(custom.id))}
          />
          {onEditMode && (
            <IconButton
              icon="pencil"
              role="menuitem"
              label={`Edit mode ${custom.label}`}
              tip="Edit mode"
              size={13}
              onClick={then(() => onEditMode(custom))}
            />
          )}
        </div>
      ))}
      {onCreateMode && (
        <MenuItem label="+ Create mode" hint="Define your own instructions" onClick={then(onCreateMode)} />
      )}
      <MenuLine />
      <MenuItem label="Image" hint="Attach a screenshot or picture" onClick={then(choose.onImage)} />
      <FlyoutSubmenu label="Skills" hint="Built-in agent skills" width={SUBMENU_WIDTH}>
        {SKILL_COMMANDS.map(({ name, description }) => (
          <MenuItem
            key={name}
            label={name}
            hint={description}
            onClick={then(() => choose.onPickSkill(name))}
          />
        ))}
        {onSkills && (
          <>
            <MenuLine />
            <MenuItem label="Browse Connect →" onClick={then(onSkills)} />
          </>
        )}
      </FlyoutSubmenu>
      <FlyoutSubmenu label="MCP Servers" hint="Connect tools" width={SUBMENU_WIDTH}>
        <McpServerRows load={loadServers} onChoose={onMcp && then(onMcp)} />
      </FlyoutSubmenu>
      {worktree && (
        <>
          <MenuLine />
          <MenuCheckRow label="Isolated worktree" checked={worktree.on} onClick={worktree.onToggle} />
        </>
      )}
    </Popup>
  );
}
