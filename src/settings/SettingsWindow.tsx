/*
 * Lays out the settings as a side column with search, navigation and account next to one content
 * area. The parent owns the page id and is told of each choice, while the search text lives here.
 * As long as that text isn't blank, the search results replace the page; choosing an entry clears
 * it and brings the page back. Pages and results receive the same set of actions, so a control
 * does the same in either place.
 */
import { type RefObject, useEffect, useRef, useState } from "react";
import { IconButton } from "../app/controls/Button.tsx";
import { Modal } from "../app/controls/Modal.tsx";
import { SettingsFilter } from "../app/controls/SettingsFilter.tsx";
import { TextField } from "../app/controls/TextField.tsx";
import { Icon } from "../app/icons/Icon.tsx";
import { initialsFor } from "../lib/format/person.ts";
import { getAccount } from "../services/account.ts";
import { webAppBase } from "../services/controlPlane/index.ts";
import { openExternalUrl } from "../services/openExternal.ts";
import { SETTINGS_ENTRIES, SETTINGS_NAV } from "./navigation.ts";
import { SETTINGS_PAGES, type SettingsPageProps } from "./settingsPages.ts";
import "./settingsWindow.css";

/**
 * The window holds no page of its own: onShowPage must lead to a new page value, or the content
 * stays where it was.
 */
interface SettingsWindowProps {
  /** Id of the page to show; an unknown one shows the first. */
  page: string;
  onShowPage(id: string): void;
  onManageModels(): void;
  onBrowseMarketplace(words?: string): void;
  onSignOut(): void;
  onClose(): void;
}

/** All settings, over the whole window. Every change is stored and acts at once. */
export function SettingsWindow({
  page,
  onShowPage,
  onManageModels,
  onBrowseMarketplace,
  onSignOut,
  onClose,
}: SettingsWindowProps) {
  const [search, setSearch] = useState("");
  const side = useRef<HTMLDivElement>(null);
  useSearchKeys(side);
  // Blanks alone don't count as a search, so typing a space keeps the current page.
  const isSearching = search.trim() !== "";
  // Looking the id up in the entries turns free text into an id known to SETTINGS_PAGES;
  // "no-such-page" ends as "general".
  const shown = SETTINGS_ENTRIES.find(({ id }) => id === page)?.id ?? "general";
  // The content is keyed by this id, so another page starts with fresh state in a new element
  // instead of inheriting the scroll position of the last.
  const Page = SETTINGS_PAGES[shown];
  const actions: SettingsPageProps = {
    onManageModels,
    onBrowseMarketplace,
    onSignOut,
  };
  // The search must be cleared as well: otherwise the results would go on covering the page just
  // chosen, or the same page chosen again.
  const show = (id: string) => {
    setSearch("");
    onShowPage(id);
  };
  return (
    <Modal plain title="Settings" width="auto" className="settings-window" onClose={onClose}>
      <div className="settings-drag window-drag" aria-hidden="true" />
      <div ref={side} className="settings-side">
        <button type="button" className="settings-entry settings-back" onClick={onClose}>
          <Icon name="arrow-left" size={15} />
          Back
        </button>
        <TextField
          data-autofocus
          icon="search"
          className="settings-search"
          aria-label="Search settings"
          placeholder="Search settings"
          value={search}
          onChange={(event) => setSearch(event.target.value)}
        />
        <nav className="settings-nav" aria-label="Settings">
          {SETTINGS_NAV.map((group) => (
            <div key={group[0]?.id} className="settings-group">
              {group.map(({ id, label, icon }) => {
                // While results are shown no entry is marked, since they come from all pages; the
                // mark returns with the page once the search is emptied.
                const isCurrent = !isSearching && id === shown;
                return (
                  <button
                    key={id}
                    type="button"
                    className={`settings-entry ${isCurrent ? "is-active" : ""}`}
                    aria-current={isCurrent ? "page" : undefined}
                    onClick={() => show(id)}
                  >
                    <Icon name={icon} size={15} />
                    <span>{label}</span>
                  </button>
                );
              })}
            </div>
          ))}
          <button
            type="button"
            className="settings-entry"
            onClick={() => void openExternalUrl(`${webAppBase()}/docs`)}
          >
            <Icon name="book" size={15} />
            <span>Docs</span>
            <Icon name="external-link" size={12} />
          </button>
        </nav>
        <AccountFoot onSettings={() => show("general")} />
      </div>
      {isSearching ? (
        <SearchResults query={search} actions={actions} />
      ) : (
        <div key={shown} className="settings-content">
          <div className="settings-page">
            <Page {...actions} />
          </div>
        </div>
      )}
    </Modal>
  );
}

/** The keys that search elsewhere in the window search here too. */
function useSearchKeys(side: RefObject<HTMLElement | null>): void {
  // Listens on the window, so the keys work wherever the focus is, and stops when the settings
  // close.
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      // Ignores case, because the key arrives as "K" or "F" with Shift or Caps Lock.
      const isSearch = (event.ctrlKey || event.metaKey) && /^[kf]$/i.test(event.key);
      // More than one modal means another dialog is open as well. The event is then left untouched
      // for it.
      if (!isSearch || document.querySelectorAll('[aria-modal="true"]').length > 1) return;
      // Keeps the browser from opening its own search for the same keys.
      event.preventDefault();
      // Takes the first input in the side column, which is the search field; an input placed
      // before it would be selected instead.
      side.current?.querySelector("input")?.select();
    };
    window.addEventListener("keydown", onKey);
    return () => window.removeEventListener("keydown", onKey);
  }, [side]);
}

/** The rows themselves, ready to be changed; pages and sections without one hide by their style. */
const SearchResults = ({ query, actions }: { query: string; actions: SettingsPageProps }) => (
  <div className="settings-content">
    <div className="settings-found">
      <SettingsFilter query={query}>
        {SETTINGS_ENTRIES.map(({ id, label }) => {
          // The real page is rendered, not a copy of its rows, so a setting changed among the
          // results runs the page's own code.
          const Page = SETTINGS_PAGES[id];
          return (
            <SettingsFilter key={id} heading={label}>
              <div className="settings-page">
                <Page {...actions} />
              </div>
            </SettingsFilter>
          );
        })}
      </SettingsFilter>
      <p className="settings-none" role="status">
        No settings match “{query.trim()}”.
      </p>
    </div>
  </div>
);

function AccountFoot({ onSettings }: { onSettings(): void }) {
  const account = getAccount();
  // Uses || so that an empty text falls through like a missing one: a name of blanks trims to
  // nothing and gives way to the first name, then to the fixed text. The initials thus always have
  // a name to work from.
  const name = account?.name?.trim() || account?.firstName || "Tarnwick User";
  return (
    <div className="settings-account">
      <span className="pm-avatar" aria-hidden="true">
        {initialsFor(name)}
      </span>
      <strong>{name}</strong>
      <IconButton icon="settings" label="Account settings" onClick={onSettings} />
    </div>
  );
}
