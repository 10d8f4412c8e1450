/** The tray of Linux desktops: an icon and a menu that the desktop's panel reads over D-Bus. */
import path from "node:path";
import type { DefinedInterface, MessageBus } from "dbus-native";
import { type ApplicationMenu, createApplicationMenu, type MenuAction } from "../applicationMenu.ts";
import type { DrawnMenuItem } from "../drawn/protocol.ts";
import type { Tray } from "../types.ts";
import { findBus, loadDbus, onSignal } from "./sessionBus.ts";

/**
 * Registration sends only the bus name, so the panel has to find the item at this customary path.
 */
const ITEM_PATH = "/StatusNotifierItem";
const MENU_PATH = "/MenuBar";
const WATCHER = "org.kde.StatusNotifierWatcher";

export interface StatusItemOptions {
  /**
   * A file path, split for the panel: /icons/tray.png becomes the theme path /icons and the icon
   * name tray.
   */
  icon: string;
  /**
   * Also serves as the title and, in lower case, as the id.
   */
  tooltip: string;
  run(action: MenuAction): void;
}

type Properties = Record<string, unknown>;
/**
 * The wire form of (ia{sv}av). D-Bus signatures can't refer to themselves, so each child travels
 * as a variant that carries its own signature.
 */
type Layout = [id: number, properties: Properties, children: [signature: string, value: Layout][]];

/**
 * A checked radio item "a_b" gives the label "a__b", enabled, toggle-type "radio" and toggle-state
 * 1. Separators carry nothing but their type.
 */
function propertiesOf(item: DrawnMenuItem): Properties {
  if (item.kind === "separator") return { type: "separator" };
  return {
    // An underscore would mark the letter after it as a key.
    label: item.label.replaceAll("_", "__"),
    enabled: item.enabled,
    ...(item.kind === "radio" ? { "toggle-type": "radio", "toggle-state": item.checked ? 1 : 0 } : {}),
    ...(item.kind === "submenu" ? { "children-display": "submenu" } : {}),
  };
}
const layoutOf = (item: DrawnMenuItem): Layout => [
  item.id,
  propertiesOf(item),
  item.items.map((child) => ["(ia{sv}av)", layoutOf(child)]),
];

/**
 * The interface is defined once, and its handlers read the variable menu at each call. So set can
 * swap the content without exporting anything again.
 */
function createMenu(run: (action: MenuAction) => void) {
  let menu: ApplicationMenu = createApplicationMenu([], run);
  // Goes out with each layout and each change signal, so a panel can tell whether what it drew is
  // still current.
  let revision = 1;
  // Depth first, with each item before its children: A holding B, then C, gives A, B, C.
  const all = (items: DrawnMenuItem[]): DrawnMenuItem[] =>
    items.flatMap((item) => [item, ...all(item.items)]);
  // Built anew for each request, so it holds the items of the current menu. Id 0 is the root in
  // the dbusmenu protocol.
  const root = (): DrawnMenuItem => ({
    id: 0,
    kind: "submenu",
    label: "",
    accelerator: "",
    enabled: true,
    checked: false,
    items: menu.items,
  });
  const find = (id: number) => all([root()]).find((item) => item.id === id);
  // Panels also report hovering, opening and closing; only clicks count.
  const happen = (id: number, event: string) => {
    if (event === "clicked") menu.choose(id);
  };

  const dbusMenu = loadDbus().defineInterface({
    name: "com.canonical.dbusmenu",
    properties: {
      Version: { type: "u", access: "read", value: 3 },
      Status: { type: "s", access: "read", value: "normal" },
      TextDirection: { type: "s", access: "read", value: "ltr" },
    },
    methods: {
      GetLayout: {
        in: { parent: "i", depth: "i", names: "as" },
        out: { revision: "u", layout: "(ia{sv}av)" },
        // Depth and names are ignored: the whole subtree goes out with all its properties. An id
        // that the current menu doesn't have gets the root.
        handler: ({ parent }: { parent: number }) => ({ revision, layout: layoutOf(find(parent) ?? root()) }),
      },
      GetGroupProperties: {
        in: { ids: "ai", names: "as" },
        out: { properties: "a(ia{sv})" },
        // No ids means every item. Ids that the menu doesn't have are left out of the answer.
        handler: ({ ids }: { ids: number[] }) =>
          all([root()])
            .filter(({ id }) => ids.length === 0 || ids.includes(id))
            .map((item) => [item.id, propertiesOf(item)]),
      },
      Event: {
        in: { id: "i", event: "s", data: "v", time: "u" },
        handler: ({ id, event }: { id: number; event: string }) => happen(id, event),
      },
      EventGroup: {
        in: { events: "a(isvu)" },
        out: { unknown: "ai" },
        handler: ({ events }: { events: [number, string][] }) => {
          for (const [id, event] of events) happen(id, event);
          return [];
        },
      },
      AboutToShow: { in: { id: "i" }, out: { changed: "b" }, handler: () => false },
    },
    signals: { LayoutUpdated: { args: { revision: "u", parent: "i" } } },
  });
  return {
    interface: dbusMenu,
    // The menu changes before the signal goes out, so a panel that asks at once gets the new
    // items. Parent 0 says that the whole tree changed; the first call raises the revision from 1
    // to 2.
    set(next: ApplicationMenu) {
      menu = next;
      revision += 1;
      dbusMenu.emit.LayoutUpdated?.(revision, 0);
    },
  };
}

function createItem({ icon, tooltip }: StatusItemOptions, clicked: () => void): DefinedInterface {
  // Without "as const" the access would widen to string.
  const fixed = (type: string, value: unknown) => ({ type, access: "read" as const, value });
  return loadDbus().defineInterface({
    name: "org.kde.StatusNotifierItem",
    properties: {
      Category: fixed("s", "ApplicationStatus"),
      Id: fixed("s", tooltip.toLowerCase()),
      Title: fixed("s", tooltip),
      Status: fixed("s", "Active"),
      IconThemePath: fixed("s", path.dirname(icon)),
      IconName: fixed("s", path.basename(icon, path.extname(icon))),
      ToolTip: fixed("(sa(iiay)ss)", ["", [], tooltip, ""]),
      ItemIsMenu: fixed("b", false),
      Menu: fixed("o", MENU_PATH),
    },
    methods: {
      Activate: { in: { x: "i", y: "i" }, handler: clicked },
      SecondaryActivate: { in: { x: "i", y: "i" }, handler: clicked },
      ContextMenu: { in: { x: "i", y: "i" }, handler: () => {} },
      Scroll: { in: { delta: "i", orientation: "s" }, handler: () => {} },
    },
  });
}

/** null without a session bus. A desktop whose panel shows no such icons leaves it unseen. */
export function createStatusItem(options: StatusItemOptions): Tray | null {
  const bus = findBus();
  if (!bus) return null;
  // A set, so a listener added twice is called once for a click.
  const listeners = new Set<() => void>();
  const menu = createMenu(options.run);
  const item = createItem(options, () => {
    for (const listener of listeners) listener();
  });
  // The order matters: both interfaces are exported before the name is taken, and the name is
  // taken before the watcher hears of it, because a panel may read the item right away.
  async function appear(bus: MessageBus): Promise<void> {
    const name = `org.kde.StatusNotifierItem-${process.pid}-1`;
    bus.exportInterface(item.impl, ITEM_PATH, item.descriptor);
    bus.exportInterface(menu.interface.impl, MENU_PATH, menu.interface.descriptor);
    await bus.requestName(name, 0);
    const register = () =>
      bus
        .invoke({
          destination: WATCHER,
          path: "/StatusNotifierWatcher",
          interface: WATCHER,
          member: "RegisterStatusNotifierItem",
          signature: "s",
          body: [name],
        })
        .catch(() => {
          // No panel takes icons.
        });
    // A panel that starts later, or again, knows of no items.
    const ownerChanged = {
      path: "/org/freedesktop/DBus",
      name: "org.freedesktop.DBus",
      member: "NameOwnerChanged",
      rule: `,arg0='${WATCHER}'`,
    };
    // The arguments are name, old owner and new owner. The new owner is empty when a panel leaves,
    // and then there is nobody to register with.
    await onSignal(bus, ownerChanged, ([changed, , owner]) => {
      if (changed === WATCHER && owner) void register();
    });
    // For a panel that was there already, which causes no change of owner. It comes after the
    // subscription, so a panel that starts in between isn't missed.
    await register();
  }
  // Not awaited: the caller gets the tray at once and may set the menu before a panel sees it. If
  // this fails the icon just stays unseen.
  appear(bus).catch(() => {});
  return {
    setMenu: (items) => menu.set(createApplicationMenu(items, options.run)),
    onClick(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    // The bus takes back the names of a closed connection, so the item goes with it.
    destroy: () => bus.connection.end(),
  };
}
