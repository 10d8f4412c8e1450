/*
 * Shows a searchable popup menu for choosing where to work: recent places, home, the listed
 * repositories, or a way to add another. The search text is the state that filters all of these,
 * while the entries that open or connect something new stay visible. The component changes no
 * repository itself and hands each choice to a callback from its props. Most choices first close
 * the menu; closing a repository leaves it open.
 */
import { type ReactNode, type RefObject, useRef, useState } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { Icon, type IconName } from "../../app/icons/Icon.tsx";
import { FlyoutSubmenu } from "../../app/menu/FlyoutSubmenu.tsx";
import { MenuItem, MenuLabel, MenuLine } from "../../app/menu/MenuRows.tsx";
import { moveFocusByKey } from "../../app/popup/listKeys.ts";
import { Popup } from "../../app/popup/Popup.tsx";
import { hostOfFolder } from "../../lib/folderAddress.ts";
import { isMac } from "../../lib/keyNames.ts";
import { isVirtualRoot } from "../../services/orchestrator/virtualFiles.ts";
import { getRecentRepos, type RepoEntry } from "../../services/repos/index.ts";
import "./runOnMenu.css";

/**
 * The part that recent entries and listed repositories have in common, so one row can draw both.
 */
type Place = Pick<RepoEntry, "path" | "name">;

interface RunOnMenuProps {
  anchor: RefObject<HTMLElement | null>;
  /**
   * Each of these appears in both submenus, and may also be among the recent ones.
   */
  repos: readonly Place[];
  /** The root that is open; null for none. */
  active: string | null;
  onClose(): void;
  /** Null goes home, where no repository is open. */
  onSelectRepo(path: string | null): void;
  /**
   * Runs without `onClose`, so several repositories can be closed one after the other.
   */
  onCloseRepo(path: string): void;
  onOpenFolder(): void;
  onCloneGitHub(): void;
  onOpenRemote(): void;
  onConnectSsh(): void;
  onRunInCloud(): void;
}

/**
 * The cut comes before the search, so a seventh recent place isn't found under Recents whatever is
 * typed.
 */
const MAX_RECENT = 6;
/**
 * The order decides: a virtual root gets the cloud even if its address also names a host, and only
 * a path with neither counts as a local folder.
 */
const iconOf = ({ path }: Place): IconName =>
  isVirtualRoot(path) ? "cloud" : hostOfFolder(path) ? "server" : "folder";

/** Where to work: a repository that is listed, one that was open lately, or a new one. */
export function RunOnMenu(props: RunOnMenuProps) {
  const { anchor, repos, active, onClose, onSelectRepo, onCloseRepo } = props;
  const [search, setSearch] = useState("");
  // Read once when the menu opens, so the list doesn't change order or length under the pointer
  // while the menu is shown.
  const [recent] = useState(() => getRecentRepos().slice(0, MAX_RECENT));
  // Lets the arrow keys move the focus from the search field to the rows of the popup.
  const list = useRef<HTMLDivElement>(null);
  // Blanks alone leave an empty query, which every place contains, so nothing is filtered out.
  const query = search.trim().toLowerCase();
  // The line break keeps a query from matching across the two parts. With the name "app" and the
  // path "/src/app", "app/src" finds nothing, while "src/app" finds the path.
  const matches = ({ name, path }: Place) => `${name}\n${path}`.toLowerCase().includes(query);
  // The menu is told to close before the action starts, so what the action opens comes after it.
  const act = (action: () => void) => () => {
    onClose();
    action();
  };
  // The path is the key, so it must be unique within each list. The same place may still have a
  // row in several lists.
  const placeRow = (place: Place, tools?: ReactNode) => (
    <PlaceRow
      key={place.path}
      place={place}
      active={place.path === active}
      onSelect={act(() => onSelectRepo(place.path))}
    >
      {tools}
    </PlaceRow>
  );
  const shownRecent = recent.filter(matches);
  // Home is no entry of any list, so it is searched as if it were a place: "ho" keeps it, "src"
  // hides it.
  const showsHome = matches({ name: "home", path: "home" });
  // Empty also when the search matches nothing, so the submenus then show their "No …" lines even
  // though repositories are open.
  const shownRepos = repos.filter(matches);
  // One element shown in two places: at the end of the first submenu and in the main list.
  const openFolderItem = (
    <MenuItem icon="folder-open" label="Open Folder…" onClick={act(props.onOpenFolder)} />
  );
  return (
    <Popup
      ref={list}
      anchor={anchor}
      placement={{ gap: 6 }}
      role="menu"
      aria-label="Run Tarnwick anywhere"
      className="run-on"
      onClose={onClose}
    >
      <TextField
        icon="search"
        autoFocus
        aria-label="Search repositories"
        placeholder="Run Tarnwick anywhere..."
        value={search}
        onChange={(event) => setSearch(event.target.value)}
        onKeyDown={(event) => event.key.startsWith("Arrow") && moveFocusByKey(event, list.current)}
      />
      {(shownRecent.length > 0 || showsHome) && <MenuLabel>Recents</MenuLabel>}
      {shownRecent.map((place) => placeRow(place))}
      {showsHome && (
        <MenuItem
          icon="home"
          label="Home"
          value={!active && <Icon name="check" size={14} />}
          onClick={act(() => onSelectRepo(null))}
        />
      )}
      <MenuLabel>Run On</MenuLabel>
      <FlyoutSubmenu icon="monitor" label={isMac() ? "This Mac" : "This Computer"} width={240}>
        {shownRepos.length === 0 && <p className="run-on-none">No local repositories.</p>}
        {shownRepos.map((place) => placeRow(place))}
        <MenuLine />
        {openFolderItem}
      </FlyoutSubmenu>
      <FlyoutSubmenu icon="folder" label="Repos" width={240}>
        {shownRepos.length === 0 && <p className="run-on-none">No repositories connected.</p>}
        {shownRepos.map((place) =>
          placeRow(
            place,
            <IconButton
              icon="x"
              size={12}
              label={`Close ${place.name}`}
              tip="Close repository"
              onClick={() => onCloseRepo(place.path)}
            />,
          ),
        )}
      </FlyoutSubmenu>
      <MenuLine />
      {openFolderItem}
      <MenuItem icon="github" label="Clone from GitHub…" onClick={act(props.onCloneGitHub)} />
      <MenuItem icon="globe" label="Open Remote Repository…" onClick={act(props.onOpenRemote)} />
      <MenuItem icon="server" label="Connect SSH…" onClick={act(props.onConnectSsh)} />
      <MenuItem icon="cloud" label="Run in the Cloud…" onClick={act(props.onRunInCloud)} />
      <MenuItem icon="cloud" label="Start a Cloud Run…" onClick={act(props.onRunInCloud)} />
    </Popup>
  );
}

interface PlaceRowProps {
  place: Place;
  active: boolean;
  onSelect(): void;
  /**
   * Controls for the place, such as the one that closes it.
   */
  children?: ReactNode;
}

/**
 * The children stand beside the button, not in it: HTML allows no button inside another, and a
 * click on a tool would otherwise select the place as well. The full path is in the tip, since two
 * places may share a name.
 */
const PlaceRow = ({ place, active, onSelect, children }: PlaceRowProps) => (
  <div className="run-on-place">
    <button type="button" role="menuitem" className="menu-row" data-tip={place.path} onClick={onSelect}>
      <Icon name={iconOf(place)} size={15} />
      <span className="menu-row-label">{place.name}</span>
      <small>{hostOfFolder(place.path)}</small>
      {active && <Icon name="check" size={14} />}
    </button>
    {children}
  </div>
);
