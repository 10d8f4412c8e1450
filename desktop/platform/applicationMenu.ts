/** The application menu as it is drawn, and what its items and keys do. */
import { type Accelerator, acceleratorLabel, matchesAccelerator, parseAccelerator } from "./accelerator.ts";
import type { PageKey } from "./chromium/pageScript.ts";
import type { DrawnMenuItem } from "./drawn/protocol.ts";
import type { MenuItem, MenuRole } from "./types.ts";

export type EditCommand = "undo" | "redo" | "cut" | "copy" | "paste" | "delete" | "selectAll";
/** Roles that belong to the system's own menu bar are left out. */
type SystemRole = "services" | "hide" | "hideOthers" | "showAll";
export type MenuAction = Exclude<MenuRole, SystemRole | "editMenu" | "windowMenu"> | EditCommand | "minimize";

export interface ApplicationMenu {
  items: DrawnMenuItem[];
  choose(id: number): void;
  /** Answers whether an item took the key. */
  press(key: PageKey): boolean;
}

interface StandardItem {
  label: string;
  accelerator?: string;
  /** The menu only names the key: the page itself does the same when it is pressed. */
  shownOnly?: boolean;
}

const isMac = process.platform === "darwin";

/**
 * Defaults by action; `build` lets an item's own label, accelerator and click take precedence over
 * them.
 */
const STANDARD: Record<MenuAction, StandardItem> = {
  about: { label: "About Tarnwick" },
  quit: { label: "Quit", accelerator: "CmdOrCtrl+Q" },
  close: { label: "Close Window", accelerator: "CmdOrCtrl+Shift+W" },
  // On other systems Ctrl+M lets Tab leave the code editor.
  minimize: { label: "Minimize", ...(isMac && { accelerator: "Command+M" }) },
  reload: { label: "Reload", accelerator: "CmdOrCtrl+R" },
  forceReload: { label: "Force Reload", accelerator: "CmdOrCtrl+Shift+R" },
  toggleDevTools: {
    label: "Toggle Developer Tools",
    accelerator: isMac ? "Alt+Command+I" : "Ctrl+Shift+I",
  },
  toggleFullscreen: { label: "Toggle Full Screen", accelerator: isMac ? "Control+Command+F" : "F11" },
  undo: { label: "Undo", accelerator: "CmdOrCtrl+Z", shownOnly: true },
  redo: { label: "Redo", accelerator: isMac ? "Shift+Command+Z" : "Ctrl+Y", shownOnly: true },
  cut: { label: "Cut", accelerator: "CmdOrCtrl+X", shownOnly: true },
  copy: { label: "Copy", accelerator: "CmdOrCtrl+C", shownOnly: true },
  paste: { label: "Paste", accelerator: "CmdOrCtrl+V", shownOnly: true },
  delete: { label: "Delete" },
  selectAll: { label: "Select All", accelerator: "CmdOrCtrl+A", shownOnly: true },
};

/**
 * A null stands for a separator.
 */
const MENUS = {
  editMenu: {
    label: "Edit",
    items: ["undo", "redo", null, "cut", "copy", "paste", "delete", null, "selectAll"],
  },
  windowMenu: { label: "Window", items: ["minimize", "close"] },
} as const satisfies Record<string, { label: string; items: readonly (MenuAction | null)[] }>;

/** No separators at the ends or in a row, which are left over where the host lacks an item. */
function tidySeparators(items: DrawnMenuItem[]): DrawnMenuItem[] {
  const isSeparator = (item: DrawnMenuItem | undefined) => item?.kind === "separator";
  // The first item is compared with itself, so a leading separator goes, and of several in a row
  // only the first stays. Separator, A, separator, separator, B, separator becomes A, separator, B
  // once the next line has cut the end.
  const kept = items.filter((item, index) => !isSeparator(item) || !isSeparator(items[index - 1] ?? item));
  return isSeparator(kept.at(-1)) ? kept.slice(0, -1) : kept;
}

/**
 * Builds the drawn items once and fills `clicks` and `keys` on the way; `choose` and `press` only
 * look things up there. A changed menu therefore needs a new call, which numbers its items from 1
 * again.
 */
export function createApplicationMenu(menu: MenuItem[], run: (action: MenuAction) => void): ApplicationMenu {
  const clicks = new Map<number, () => void>();
  const keys: { accelerator: Accelerator; click: () => void }[] = [];
  let lastId = 0;

  function build(item: MenuItem & { action?: MenuAction }): DrawnMenuItem[] {
    const { role, type } = item;
    // Replaces the role by an ordinary submenu whose entries carry an `action`, and builds that
    // instead; a label on the item itself is not used here.
    if (role === "editMenu" || role === "windowMenu") {
      const { label, items } = MENUS[role];
      const submenu = items.map(
        (action): MenuItem => (action ? ({ action } as MenuItem) : { type: "separator" }),
      );
      return build({ label, submenu });
    }
    // An empty list makes `flatMap` drop the item, which can leave separators side by side for
    // `tidySeparators` to remove.
    if (role && !(role in STANDARD)) return [];
    const action = item.action ?? (role as MenuAction | undefined);
    const standard = action && STANDARD[action];

    const id = ++lastId;
    const enabled = item.enabled ?? true;
    // The item's own handler wins over the standard action. An item with neither, such as the head
    // of a submenu, gets no entry in `clicks` or `keys`.
    const click = item.click ?? (action && (() => run(action)));
    const shortcut = item.accelerator ?? standard?.accelerator;
    const accelerator = shortcut ? parseAccelerator(shortcut) : null;
    // An explicit choice of the item wins. Otherwise Copy, being `shownOnly`, shows its key but
    // isn't registered, so `press` answers false for it and the page can handle the key.
    const isRegistered = item.registerAccelerator ?? !standard?.shownOnly;
    // Disabled items are still drawn with an id, but choosing them does nothing, and their keys
    // aren't taken either.
    if (click && enabled) clicks.set(id, click);
    if (click && enabled && accelerator && isRegistered) keys.push({ accelerator, click });
    return [
      {
        id,
        kind: item.submenu ? "submenu" : (type ?? "item"),
        label: item.label ?? standard?.label ?? "",
        accelerator: accelerator ? acceleratorLabel(accelerator) : "",
        enabled,
        checked: item.checked ?? false,
        items: tidySeparators((item.submenu ?? []).flatMap(build)),
      },
    ];
  }

  const items = menu.flatMap(build);
  return {
    items,
    choose: (id) => clicks.get(id)?.(),
    // When two items share a combination, the one built first gets it, which follows the order of
    // the menu. The handler has been called by the time this answers true.
    press(key) {
      const found = keys.find(({ accelerator }) => matchesAccelerator(accelerator, key));
      found?.click();
      return found !== undefined;
    },
  };
}
