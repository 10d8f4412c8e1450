/*
 * Draws the popup that sets how sessions are grouped, displayed and filtered. The choices live in
 * the session view service and not here: a row calls a setter or toggle there, and the
 * subscription brings the new preferences back to redraw the check marks. Those rows never call
 * the close handler, while the two commands at the bottom do so after they have run. The option
 * tables above the component decide which rows a submenu has and in what order.
 */
import type { RefObject } from "react";
import {
  getSessionViewPrefs,
  onSessionViewChange,
  type SessionGroupBy,
  setSessionGroupBy,
  toggleSessionDisplayField,
  toggleSessionEnvFilter,
  toggleSessionSourceFilter,
  toggleSessionStatusFilter,
  toggleShowArchived,
  toggleTeamRuns,
} from "../../services/sessionView.ts";
import type { IconName } from "../icons/Icon.tsx";
import { Popup } from "../popup/Popup.tsx";
import { useStored } from "../useStored.ts";
import { FlyoutSubmenu } from "./FlyoutSubmenu.tsx";
import { MenuCheckRow, MenuItem, MenuLabel, MenuLine } from "./MenuRows.tsx";

/**
 * One row as data. The id is what gets stored and compared, the label is only shown. With the
 * default Id any string passes the type check, so a mistyped id in the filter tables isn't caught;
 * the grouping table narrows it to SessionGroupBy.
 */
type MenuOption<Id extends string = string> = readonly [id: Id, label: string, icon: IconName];

/**
 * Read twice: for the radio rows, and to find the label that the closed "Group by" row shows as
 * its value. A grouping without an entry here would show "Repository" there and leave every radio
 * row unchecked.
 */
const GROUP_BY_OPTIONS: MenuOption<SessionGroupBy>[] = [
  ["workspace", "Workspace", "folder"],
  ["repository", "Repository", "git-branch"],
  ["updated", "Updated", "history"],
  ["status", "Status", "circle-dashed"],
  ["environment", "Environment", "server"],
];
/**
 * Kept apart from the display fields only for the line between them. Both tables are checked
 * against prefs.display and use the same toggle, so an id must not occur in both.
 */
const DISPLAY_SORT_OPTIONS: MenuOption[] = [["updated", "Updated", "history"]];
const DISPLAY_FIELD_OPTIONS: MenuOption[] = [
  ["workspace", "Workspace", "folder"],
  ["branch", "Branch", "git-branch"],
  ["machine", "Machine", "server"],
];
const STATUS_FILTERS: MenuOption[] = [
  ["needs-attention", "Needs Attention", "circle-alert"],
  ["unread", "Unread", "bell"],
  ["working", "Working", "refresh"],
  ["draft", "Draft", "circle-dashed"],
  ["done", "Done", "circle-check"],
];
/**
 * Shares prefs.status and its toggle with the table above, hence the "pr-" in front of "draft": a
 * plain "draft" here would switch together with the session status of that name.
 */
const PR_STATUS_FILTERS: MenuOption[] = [
  ["pr-draft", "PR Draft", "git-pull-request-draft"],
  ["pr-open", "PR Open", "git-pull-request"],
  ["pr-merged", "PR Merged", "git-merge"],
  ["pr-closed", "PR Closed", "git-pull-request-closed"],
  ["no-pr", "No PR", "ban"],
];
const ENVIRONMENT_FILTERS: MenuOption[] = [
  ["cloud", "Cloud", "cloud"],
  ["local", "Local", "monitor"],
];
const SOURCE_FILTERS: MenuOption[] = [
  ["desktop", "Desktop", "monitor"],
  ["mobile", "Mobile", "smartphone"],
  ["web", "Web", "globe"],
  ["cli", "CLI", "terminal"],
  ["setup", "Setup", "settings"],
  ["slack", "Slack", "command"],
  ["linear", "Linear", "layers"],
  ["github", "GitHub / GitLab", "github"],
];
/**
 * The part of the sources below the line. It shares prefs.source with the table above, so the ids
 * have to differ across the two.
 */
const MORE_SOURCE_FILTERS: MenuOption[] = [
  ["sdk", "SDK", "braces"],
  ["api", "API", "code"],
  ["automations", "Automations", "refresh"],
  ["duvuve", "Duvuve", "bug"],
  ["frontend-qa", "Frontend QA", "eye"],
];

interface SessionFilterMenuProps {
  /**
   * Belongs to the caller, as does the decision when this menu is mounted; there is no open state
   * in here.
   */
  anchor: RefObject<HTMLElement | null>;
  onClose(): void;
  onCollapseAll(): void;
  onMarkAllRead(): void;
}

/** Groups, displays and filters the session list. Choices apply at once and leave the menu open. */
export function SessionFilterMenu({ anchor, onClose, onCollapseAll, onMarkAllRead }: SessionFilterMenuProps) {
  // Nothing is copied into local state, so a change made elsewhere through the same service shows
  // up here as well.
  const prefs = useStored(onSessionViewChange, getSessionViewPrefs);
  // For the commands that end the menu. The command runs first; if it throws, the menu stays open.
  const thenClose = (run: () => void) => () => {
    run();
    onClose();
  };
  return (
    <Popup anchor={anchor} onClose={onClose} role="menu" aria-label="Filter sessions" style={{ width: 268 }}>
      <FlyoutSubmenu
        label="Group by"
        value={GROUP_BY_OPTIONS.find(([id]) => id === prefs.groupBy)?.[1] ?? "Repository"}
      >
        {GROUP_BY_OPTIONS.map(([id, label, icon]) => (
          <MenuCheckRow
            key={id}
            radio
            icon={icon}
            label={label}
            checked={id === prefs.groupBy}
            onClick={() => setSessionGroupBy(id)}
          />
        ))}
      </FlyoutSubmenu>
      <FlyoutSubmenu label="Display">
        <CheckRows
          options={DISPLAY_SORT_OPTIONS}
          checked={prefs.display}
          toggle={toggleSessionDisplayField}
        />
        <MenuLine />
        <CheckRows
          options={DISPLAY_FIELD_OPTIONS}
          checked={prefs.display}
          toggle={toggleSessionDisplayField}
        />
        <MenuLine />
        <MenuCheckRow
          icon="archive"
          label="Archived sessions"
          checked={prefs.showArchived}
          onClick={toggleShowArchived}
        />
      </FlyoutSubmenu>
      <MenuLabel>Filter by</MenuLabel>
      <FlyoutSubmenu label="Status">
        <CheckRows options={STATUS_FILTERS} checked={prefs.status} toggle={toggleSessionStatusFilter} />
        <MenuLine />
        <CheckRows options={PR_STATUS_FILTERS} checked={prefs.status} toggle={toggleSessionStatusFilter} />
      </FlyoutSubmenu>
      <FlyoutSubmenu label="Environment">
        <CheckRows options={ENVIRONMENT_FILTERS} checked={prefs.env} toggle={toggleSessionEnvFilter} />
        <MenuLine />
        <MenuCheckRow
          icon="user"
          label="Whole team's runs"
          checked={prefs.teamRuns}
          onClick={toggleTeamRuns}
        />
      </FlyoutSubmenu>
      <FlyoutSubmenu label="Source">
        <CheckRows options={SOURCE_FILTERS} checked={prefs.source} toggle={toggleSessionSourceFilter} />
        <MenuLine />
        <CheckRows options={MORE_SOURCE_FILTERS} checked={prefs.source} toggle={toggleSessionSourceFilter} />
      </FlyoutSubmenu>
      <MenuLine />
      <MenuItem label="Collapse All" onClick={thenClose(onCollapseAll)} />
      <MenuItem label="Mark All as Read" onClick={thenClose(onMarkAllRead)} />
    </Popup>
  );
}

interface CheckRowsProps {
  options: readonly MenuOption[];
  /**
   * Gets the id alone and has to work out itself whether that switches it on or off.
   */
  checked: readonly string[];
  toggle(id: string): void;
}

/**
 * Turns a table into check rows. With checked as ["draft", "done"], the row "draft" gets its mark
 * and "unread" doesn't; an id in checked that the table lacks is ignored, which lets two tables
 * share one list.
 */
function CheckRows({ options, checked, toggle }: CheckRowsProps) {
  return options.map(([id, label, icon]) => (
    <MenuCheckRow
      key={id}
      icon={icon}
      label={label}
      checked={checked.includes(id)}
      onClick={() => toggle(id)}
    />
  ));
}
