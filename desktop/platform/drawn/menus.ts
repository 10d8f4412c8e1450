/**
 * The application menu as a bar at the top of the window, and the menu of a right click. Sent to the browser as text,
 * so it stands alone.
 */
import type { Layer } from "./layer.ts";
import type { DrawnMenuItem } from "./protocol.ts";

/**
 * `run` is called after the menu has closed and the focus has gone back.
 */
export interface ContextCommand {
  label: string;
  run(): void;
}

export interface Menus {
  setBar(items: DrawnMenuItem[]): void;
  /** Beside a point of the window; null stands for a line between groups. */
  openAt(x: number, y: number, commands: (ContextCommand | null)[]): void;
  /**
   * Counts open menus only; a focused bar with nothing dropped down is not open, though `onKey`
   * still takes its keys.
   */
  isOpen(): boolean;
  /** Answers whether the key was the menu's. */
  onKey(event: KeyboardEvent): boolean;
  /**
   * Works only if `onKey` has seen the keys before, because that is where a lone Alt is noticed.
   */
  onKeyUp(event: KeyboardEvent): void;
  close(): void;
}

/**
 * The bar and the right click share one stack of open menus, one remembered focus and one `act`,
 * so opening either kind replaces the other.
 */
export function createMenus({ root, element, post }: Layer): Menus {
  const bar = element("div", { className: "bar", role: "menubar", ariaLabel: "Application menu" });
  /** Open menus from the bar inwards, each with the item that opened it. */
  const open: { opener: HTMLElement; menu: HTMLElement }[] = [];
  // Set by the first `focus` and cleared by `close`; in between it also tells the window's
  // listeners that there is something to close.
  let focusBefore: HTMLElement | null = null;
  /** What a chosen item does, by its id. */
  const chooseInBar = (id: number) => post({ type: "menu", id });
  // `openAt` points this at its own commands and `openBarMenu` sets it back, since ids from the
  // two kinds of menu mean different things.
  let act = chooseInBar;
  // True from pressing Alt by itself until another key, the mouse or the wheel intervenes.
  let altAlone = false;
  // Whoever presses the mouse meanwhile means that.
  for (const event of ["pointerdown", "wheel"])
    document.addEventListener(
      event,
      () => {
        altAlone = false;
      },
      { capture: true, passive: true },
    );

  // A submenu is no descendant of the menu it came from, so the open menus are checked one by one.
  const isActive = () =>
    [bar, ...open.map(({ menu }) => menu)].some((menu) => menu.contains(root.activeElement));
  // The role prefix also matches "menuitemradio" and passes over separators. Disabled items are
  // left out, so the keys skip them.
  const itemsOf = (menu: HTMLElement) =>
    [...menu.querySelectorAll<HTMLElement>(":scope > [role^=menuitem]")].filter(
      (item) => item.getAttribute("aria-disabled") !== "true",
    );

  function focus(item: HTMLElement | undefined) {
    // Assigned just once per visit; later steps between items must not overwrite the element that
    // gets the focus back.
    focusBefore ??= document.activeElement as HTMLElement | null;
    item?.focus({ preventScroll: true });
  }
  // Keeps the first `depth` menus: 0 closes all of them, 1 leaves the outermost.
  function closeTo(depth: number) {
    for (const { opener, menu } of open.splice(depth)) {
      opener.setAttribute("aria-expanded", "false");
      menu.remove();
    }
  }
  function close() {
    closeTo(0);
    (root.activeElement as HTMLElement | null)?.blur();
    focusBefore?.focus({ preventScroll: true });
    focusBefore = null;
  }

  function choose(item: DrawnMenuItem) {
    // The page has its focus back before the shell acts, so that "Copy" finds the selection.
    close();
    act(item.id);
  }

  // `depth` is where a submenu of this item would open, one more than the depth of the menu
  // holding it. Thus `closeTo(depth)` on hovering a plain item closes deeper menus but not its
  // own.
  function createItem(item: DrawnMenuItem, depth: number): HTMLElement {
    if (item.kind === "separator") return element("div", { className: "separator", role: "separator" });
    const isSubmenu = item.kind === "submenu";
    const created = element(
      "div",
      {
        className: "item",
        role: item.kind === "radio" ? "menuitemradio" : "menuitem",
        tabIndex: -1,
        ariaDisabled: String(!item.enabled),
        ...(item.kind === "radio" ? { ariaChecked: String(item.checked) } : {}),
        ...(isSubmenu ? { ariaHasPopup: "menu", ariaExpanded: "false" } : {}),
      },
      element("span", { className: "mark", ariaHidden: "true" }, item.checked ? "●" : ""),
      element("span", { className: "label" }, item.label),
      element("span", { className: "keys", ariaHidden: "true" }, isSubmenu ? "›" : item.accelerator),
    );
    const press = () => (isSubmenu ? openMenu(created, item.items, depth) : choose(item));
    created.addEventListener("pointerenter", () => {
      if (!item.enabled) return;
      focus(created);
      if (isSubmenu) openMenu(created, item.items, depth);
      else closeTo(depth);
    });
    created.addEventListener("click", () => {
      if (item.enabled) press();
    });
    return created;
  }

  // Returns the existing menu if this opener's is already open, so hovering and then clicking
  // doesn't build it twice. Otherwise whatever is open at this depth or deeper goes first.
  function openMenu(opener: HTMLElement, items: DrawnMenuItem[], depth: number): HTMLElement {
    const already = open[depth];
    if (already?.opener === opener) return already.menu;
    closeTo(depth);
    const menu = element("div", { className: "menu", role: "menu", ariaLabel: opener.textContent ?? "" });
    menu.append(...items.map((item) => createItem(item, depth + 1)));
    // Beside an open dialog nothing can be pressed.
    (root.querySelector("dialog[open]") ?? root).append(menu);
    const from = opener.getBoundingClientRect();
    // Measured after the menu was appended, because an element outside the document has no size.
    const size = menu.getBoundingClientRect();
    const left = depth === 0 ? from.left : from.right - 4;
    const top = depth === 0 ? from.bottom : from.top - 5;
    // Shifts the menu back into the window: 800 wide, a menu of 200 and a wish for 700 give
    // min(700, 596) = 596. A menu wider than the window starts at 0.
    menu.style.left = `${Math.max(0, Math.min(left, innerWidth - size.width - 4))}px`;
    menu.style.top = `${Math.max(0, Math.min(top, innerHeight - size.height - 4))}px`;
    opener.setAttribute("aria-expanded", "true");
    open.push({ opener, menu });
    return menu;
  }

  // Wraps at both ends: of 5 items, 4 goes on to (4 + 1 + 5) % 5 = 0, and 0 goes back to 4.
  // Without a focused item it starts at the first or the last, depending on the direction.
  function step(items: HTMLElement[], by: number) {
    const index = items.indexOf(root.activeElement as HTMLElement);
    const next = index < 0 ? (by > 0 ? 0 : items.length - 1) : (index + by + items.length) % items.length;
    focus(items[next]);
  }
  function stepBar(by: number) {
    const titles = itemsOf(bar);
    // The menu of a right click hangs on no title, so the arrows do not lead from it into the bar.
    if (open[0] && !titles.includes(open[0].opener)) return;
    const at = titles.indexOf((open[0]?.opener ?? root.activeElement) as HTMLElement);
    const next = titles[(at + by + titles.length) % titles.length];
    const wasOpen = open.length > 0;
    focus(next);
    if (wasOpen) {
      // The title's click handler opens its menu, which takes the place of the one at depth 0. If
      // none was open, just the focus moves.
      next?.click();
      const menu = open[0]?.menu;
      if (menu) focus(itemsOf(menu)[0]);
    }
  }

  // Leaves the innermost menu for the item that opened it; from the outermost, everything closes
  // and the page has its focus back.
  function stepOut() {
    const opener = open.at(-1)?.opener;
    if (!opener || open.length === 1) return close();
    closeTo(open.length - 1);
    opener.focus();
  }
  /** Presses the focused item and goes into the menu that it opens. */
  function enter() {
    // Kept before the click, since choosing a plain item closes the menus and moves the focus. No
    // menu has that item as its opener then, and nothing more happens.
    const active = root.activeElement as HTMLElement;
    active.click();
    const opened = open.findLast(({ opener }) => opener === active)?.menu;
    if (opened) focus(itemsOf(opened)[0]);
  }
  function findByLetter(items: HTMLElement[], letter: string) {
    // With the second of four items focused the order is 2, 3, 0, 1, so repeating a letter walks
    // through its matches. Without a focused item the index is 0 and the search starts at the top.
    const after = items.indexOf(root.activeElement as HTMLElement) + 1;
    const label = (item: HTMLElement) => item.querySelector(".label")?.textContent?.toLowerCase() ?? "";
    const found = [...items.slice(after), ...items.slice(0, after)].find((item) =>
      label(item).startsWith(letter.toLowerCase()),
    );
    if (found) focus(found);
  }

  function onMenuKey(key: string) {
    // Undefined while the focus is on a title of the bar; up and down then open that title's menu
    // instead of stepping.
    const menu = open.findLast(({ menu }) => menu.contains(root.activeElement))?.menu;
    const items = menu ? itemsOf(menu) : [];
    const opensMore = root.activeElement?.getAttribute("aria-haspopup") === "menu";
    const actions: Record<string, () => void> = {
      Escape: stepOut,
      Tab: close,
      F10: close,
      Enter: enter,
      " ": enter,
      ArrowDown: menu ? () => step(items, 1) : enter,
      ArrowUp: menu ? () => step(items, -1) : enter,
      ArrowRight: menu && opensMore ? enter : () => stepBar(1),
      ArrowLeft: open.length > 1 ? stepOut : () => stepBar(-1),
      Home: () => focus(items[0]),
      End: () => focus(items.at(-1)),
    };
    const action = actions[key];
    if (action) action();
    else if (key.length === 1) findByLetter(items, key);
  }

  function openBarMenu(title: HTMLElement, items: DrawnMenuItem[]) {
    act = chooseInBar;
    openMenu(title, items, 0);
  }

  window.addEventListener(
    "pointerdown",
    (event) => {
      // Seen from the document, a press inside the shadow tree still has its host in the path.
      // Capturing lets this run before handlers further down can stop the event.
      if (focusBefore && !event.composedPath().includes(root.host)) close();
    },
    true,
  );
  // Also fires when the focus moves into an iframe, whose presses don't reach this window.
  window.addEventListener("blur", () => {
    if (focusBefore) close();
  });

  return {
    setBar(items) {
      if (!bar.isConnected) root.append(bar);
      // The titles are about to be replaced, and an open menu would be left with an opener that is
      // gone.
      closeTo(0);
      bar.replaceChildren(
        ...items.map((item) => {
          const title = element(
            "div",
            {
              className: "title",
              role: "menuitem",
              tabIndex: -1,
              ariaHasPopup: "menu",
              ariaExpanded: "false",
            },
            item.label,
          );
          title.addEventListener("pointerdown", (event) => {
            event.preventDefault();
            // A second press on the same title closes its menu.
            if (open[0]?.opener === title) return close();
            openBarMenu(title, item.items);
            focus(title);
          });
          title.addEventListener("pointerenter", () => {
            // Hovering switches between menus once one is open, but doesn't open the first.
            if (open.length === 0 || open[0]?.opener === title) return;
            openBarMenu(title, item.items);
            focus(title);
          });
          // Only keys come as a click without a pointer press before it.
          title.addEventListener("click", (event) => {
            if (event.detail === 0) openBarMenu(title, item.items);
          });
          return title;
        }),
      );
    },
    openAt(x, y, commands) {
      // Comes first so that the focus returns to the page and is remembered anew, and so that the
      // old stack is gone before `act` changes.
      close();
      const item = (command: ContextCommand | null, id: number): DrawnMenuItem => ({
        id,
        kind: command ? "item" : "separator",
        label: command?.label ?? "",
        accelerator: "",
        enabled: command !== null,
        checked: false,
        items: [],
      });
      // The ids are positions in `commands`. A null becomes a disabled separator, which cannot be
      // chosen.
      act = (id) => commands[id]?.run();
      // Stands in as the opener, because `openMenu` takes its position from one. It is needed only
      // for measuring and leaves the document right after.
      const place = element("div", { className: "place", ariaHidden: "true" });
      place.style.left = `${x}px`;
      place.style.top = `${y}px`;
      root.append(place);
      const menu = openMenu(place, commands.map(item), 0);
      place.remove();
      focus(itemsOf(menu)[0]);
    },
    isOpen: () => open.length > 0,
    onKey(event) {
      const { key, ctrlKey, metaKey, shiftKey, altKey } = event;
      // Worked out anew for every key: in Alt+F the F clears it, and so does the repetition of a
      // held Alt, so releasing Alt then does nothing.
      altAlone = key === "Alt" && !ctrlKey && !metaKey && !shiftKey && !event.repeat;
      if (isActive()) {
        if (key === "Alt") return true;
        // Commands are for the application, whatever is open.
        if (ctrlKey || metaKey || altKey) {
          // The page gets its focus back first, and false lets the key go on to whoever handles
          // it.
          close();
          return false;
        }
        onMenuKey(key);
        event.preventDefault();
        return true;
      }
      if (key !== "F10" || ctrlKey || metaKey || shiftKey || altKey) return false;
      focus(itemsOf(bar)[0]);
      event.preventDefault();
      return true;
    },
    onKeyUp(event) {
      if (event.key !== "Alt" || !altAlone) return;
      altAlone = false;
      event.preventDefault();
      // Alt pressed and released alone toggles: it leaves the menus if they have the focus and
      // otherwise goes to the first title.
      if (isActive()) close();
      else focus(itemsOf(bar)[0]);
    },
    close,
  };
}
