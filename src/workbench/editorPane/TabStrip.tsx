/*
 * Draws the open files as a row of tabs, with a menu for each on a right click. The list and the
 * active file come from the owner, and the marks for unsaved files from a store; only the open
 * menu is state of its own. Clicks, keys and menu entries change nothing here: they call the
 * functions of editorTabs, and the new list comes back through the props.
 */
import { type KeyboardEvent, type MouseEvent, useEffect, useId, useRef, useState } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { OwnedTabs } from "../../app/controls/OwnedTabs.tsx";
import type { FilePlace } from "../../app/documents/textDocument.ts";
import { getUnsavedTexts, onUnsavedTextsChange } from "../../app/documents/unsavedTexts.ts";
import { FileIcon } from "../../app/icons/FileIcon.tsx";
import { MenuItem } from "../../app/menu/MenuRows.tsx";
import { Popup } from "../../app/popup/Popup.tsx";
import type { Box } from "../../app/popup/place.ts";
import { useStored } from "../../app/useStored.ts";
import { baseName, joinPath } from "../../lib/paths.ts";
import { closeEditorTab, enterEditorTab, keepOnlyEditorTabs, stepEditorTab } from "./editorTabs.ts";
import { tabLabel } from "./tabLabel.ts";
import { isSameFile } from "./tabList.ts";

interface TabStripProps {
  tabs: readonly FilePlace[];
  active: FilePlace | null;
}

/**
 * A path can't contain a null character, so it parts the two without doubt: root /a with b/c and
 * root /a/b with c get different keys.
 */
const keyOf = ({ root, path }: FilePlace) => `${root}\0${path}`;

/** The open files, in the order in which they were opened. */
export function TabStrip({ tabs, active }: TabStripProps) {
  // The buttons carry the same ids that OwnedTabs is given. Both are built from the index, so a
  // change to one has to be made in the other.
  const ids = useId();
  const [menu, setMenu] = useState<{ tab: FilePlace; at: Box } | null>(null);
  const unsaved = new Set(useStored(onUnsavedTextsChange, getUnsavedTexts).map(keyOf));
  const isDirty = (tab: FilePlace) => unsaved.has(keyOf(tab));
  const onMenu =
    (tab: FilePlace) =>
    (event: MouseEvent): void => {
      event.preventDefault();
      const { clientX: left, clientY: top } = event;
      // A box without width or height, at the pointer: the popup is anchored to that point and not
      // to the tab.
      setMenu({ tab, at: { left, right: left, top, bottom: top } });
    };
  return (
    <div className="etabs">
      <OwnedTabs label="Open files" ids={tabs.map((_, index) => `${ids}-${index}`)} />
      {tabs.map((tab, index) => (
        <Tab
          key={keyOf(tab)}
          id={`${ids}-${index}`}
          tab={tab}
          label={tabLabel(tab, tabs)}
          active={isSameFile(active, tab)}
          dirty={isDirty(tab)}
          onMenu={onMenu(tab)}
          onStep={stepEditorTab}
        />
      ))}
      {menu && <TabMenu {...menu} tabs={tabs} dirty={tabs.filter(isDirty)} onClose={() => setMenu(null)} />}
    </div>
  );
}

interface TabProps {
  id: string;
  tab: FilePlace;
  label: string;
  active: boolean;
  dirty: boolean;
  onMenu(event: MouseEvent): void;
  onStep(by: 1 | -1): void;
}

function Tab({ id, tab, label, active, dirty, onMenu, onStep }: TabProps) {
  const frame = useRef<HTMLDivElement>(null);
  const button = useRef<HTMLButtonElement>(null);
  // Runs when a tab becomes the active one. It takes the focus only if that is already within the
  // strip, so a file opened from elsewhere doesn't pull the keys out of the text.
  useEffect(() => {
    if (!active) return;
    // With nearest, a tab that is in full view doesn't move.
    frame.current?.scrollIntoView({ block: "nearest", inline: "nearest" });
    // The arrow keys lead on from tab to tab.
    if (frame.current?.parentElement?.contains(document.activeElement)) button.current?.focus();
  }, [active]);
  const onKey = (event: KeyboardEvent) => {
    // A key other than the two arrows gives undefined and falls through to the next case.
    const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key] as 1 | -1 | undefined;
    if (step) onStep(step);
    else if (event.key === "Delete") closeEditorTab(tab);
    else return;
    // Reached only for keys that were handled; the others keep what the browser does with them.
    event.preventDefault();
  };
  // Only the active tab can be reached with the Tab key; the arrows do the rest, and the cross is
  // left out because Delete closes too. Holding back the mouse press on the cross keeps the focus
  // where it was.
  return (
    <div ref={frame} className={`etab ${active ? "is-active" : ""}`}>
      <button
        ref={button}
        id={id}
        type="button"
        role="tab"
        aria-selected={active}
        tabIndex={active ? 0 : -1}
        data-tip={joinPath(tab.root, tab.path)}
        onClick={() => enterEditorTab(tab)}
        onAuxClick={(event) => event.button === 1 && closeEditorTab(tab)}
        onContextMenu={onMenu}
        onKeyDown={onKey}
      >
        <FileIcon name={baseName(tab.path)} size={14} />
        <span className="etab-name">{label}</span>
        {dirty && <span className="fview-dirty" role="img" aria-label="Unsaved" />}
      </button>
      <IconButton
        icon="x"
        size={12}
        label={`Close ${baseName(tab.path)}`}
        tip="Close"
        tabIndex={-1}
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => closeEditorTab(tab)}
      />
    </div>
  );
}

interface TabMenuProps extends Pick<TabStripProps, "tabs"> {
  tab: FilePlace;
  /**
   * Taken from tabs by a filter, so equal lengths mean that no file is saved. The menu relies on
   * that.
   */
  dirty: readonly FilePlace[];
  at: Box;
  onClose(): void;
}

function TabMenu({ tab, tabs, dirty, at, onClose }: TabMenuProps) {
  // The place decides what lies to the right: with five tabs and the menu on the second it is 1,
  // and the slice up to 2 keeps the first two.
  const place = tabs.findIndex((other) => isSameFile(other, tab));
  const entry = (label: string, run: () => void) => (
    <MenuItem
      label={label}
      onClick={() => {
        // The menu goes first, as the action may remove the very tab for which it was opened.
        onClose();
        run();
      }}
    />
  );
  // An entry appears only where it would close something. Apart from Close, each one names the
  // files to keep: with three open and one unsaved, Close Saved keeps that one, and an empty list
  // closes all.
  return (
    <Popup
      anchor={at}
      placement={{ gap: 0 }}
      onClose={onClose}
      role="menu"
      aria-label={`Tab ${baseName(tab.path)}`}
    >
      {entry("Close", () => closeEditorTab(tab))}
      {tabs.length > 1 && entry("Close Others", () => keepOnlyEditorTabs([tab]))}
      {place < tabs.length - 1 &&
        entry("Close to the Right", () => keepOnlyEditorTabs(tabs.slice(0, place + 1)))}
      {dirty.length < tabs.length && entry("Close Saved", () => keepOnlyEditorTabs(dirty))}
      {entry("Close All", () => keepOnlyEditorTabs([]))}
    </Popup>
  );
}
