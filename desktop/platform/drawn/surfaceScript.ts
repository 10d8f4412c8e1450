/**
 * The shell's own layer in a window: menu bar and dialogs, where the system offers none.
 *
 * It runs beside the page's scripts in a world of its own and draws into a closed shadow tree, so the page
 * can neither read nor press anything in it.
 */
import { ASKING_FRAME, FRAME_COMMANDS } from "../../../src/lib/framedPage.ts";
import { isBrowserCommand, isHiddenCommand, meantKey } from "../chromium/browserKeys.ts";
import type { PageKey } from "../chromium/pageScript.ts";
import { createContextMenu, takeRightClick } from "./contextMenu.ts";
import { createFilesDialog, createMessageDialog, type FilesDialog } from "./dialogs.ts";
import { type CreateElement, element, type Layer, type Post } from "./layer.ts";
import { createMenus } from "./menus.ts";
import type { DialogSpec, ToSurface } from "./protocol.ts";
import { SURFACE_STYLE } from "./surfaceStyle.ts";

interface Parts {
  element: typeof element;
  createMenus: typeof createMenus;
  createContextMenu: typeof createContextMenu;
  takeRightClick: typeof takeRightClick;
  createMessageDialog: typeof createMessageDialog;
  createFilesDialog: typeof createFilesDialog;
  meantKey: typeof meantKey;
  isBrowserCommand: typeof isBrowserCommand;
  isHiddenCommand: typeof isHiddenCommand;
}

interface SurfaceConfig {
  binding: string;
  receiver: string;
  style: string;
  frameCommands: typeof FRAME_COMMANDS;
  askingFrame: string;
}

function installSurface(config: SurfaceConfig, parts: Parts): void {
  const globals = globalThis as unknown as Record<string, unknown>;
  const send = globals[config.binding] as ((message: string) => void) | undefined;
  if (window !== window.top || !send) return;

  const host = document.createElement("tarnwick-shell");
  const root = host.attachShadow({ mode: "closed", delegatesFocus: false });
  const post: Post = (message) => send(JSON.stringify(message));
  const layer: Layer = { root, element: parts.element as CreateElement, post };
  const menus = parts.createMenus(layer);
  const contextMenu = parts.createContextMenu(layer, menus, config.frameCommands);
  let hasBar = false;
  let isReady = false;
  const shown = new Map<number, HTMLDialogElement>();
  const dialogs = new Map<number, FilesDialog>();

  const attach = () => {
    // A window that a page has opened keeps this script when its first page takes the place of the empty document.
    if ((host.isConnected && host.ownerDocument === document) || !document.documentElement) return;
    document.documentElement.append(host);
    // A style belongs to one document.
    const style = new CSSStyleSheet();
    style.replaceSync(config.style);
    root.adoptedStyleSheets = [style];
    if (isReady) return;
    // No dialog could be shown before.
    isReady = true;
    post({ type: "ready" });
  };

  /** The bar takes its room from the page: the body fills what is left below it. */
  const reserveRoom = () => {
    const room = new CSSStyleSheet();
    room.replaceSync(
      ":root { --menu-bar-height: 30px; height: 100%; box-sizing: border-box; padding-top: var(--menu-bar-height); } body { height: 100%; }",
    );
    document.adoptedStyleSheets = [...document.adoptedStyleSheets, room];
  };
  const showDialog = (id: number, spec: DialogSpec) => {
    let dialog: HTMLDialogElement;
    if (spec.kind === "message") dialog = parts.createMessageDialog(layer, id, spec);
    else {
      const files = parts.createFilesDialog(layer, id, spec);
      dialogs.set(id, files);
      dialog = files.dialog;
    }
    menus.close();
    const typing = document.activeElement as HTMLElement | null;
    shown.set(id, dialog);
    dialog.addEventListener("close", () => {
      shown.delete(id);
      dialogs.delete(id);
      dialog.remove();
      // The browser gives the focus to what had it before, which may be a page that waits for an answer.
      const below = [...root.querySelectorAll<HTMLElement>("dialog:modal")].at(-1);
      if (below && !below.contains(root.activeElement))
        below.querySelector<HTMLElement>("[autofocus], .list")?.focus();
      // To a frame it gives none.
      if (!below && document.activeElement === document.body) typing?.focus();
    });
    root.append(dialog);
    const asking =
      spec.kind === "message" && spec.ofPage
        ? document.querySelector<HTMLElement>(`[${config.askingFrame}="${spec.ofPage}"]`)
        : null;
    if (asking && typing !== document.body && typing !== asking) showAside(dialog, asking);
    else dialog.showModal();
  };

  /** Until its user turns to the question, or to the page that waits for the answer. */
  const showAside = (dialog: HTMLDialogElement, asking: HTMLElement) => {
    dialog.open = true;
    dialog.addEventListener("mousedown", (event) => {
      if (!(event.target instanceof HTMLInputElement)) event.preventDefault();
    });
    // A page that waits takes no press.
    asking.style.pointerEvents = "none";
    const turn = ({ clientX: x, clientY: y }: MouseEvent) => {
      const { left, right, top, bottom } = asking.getBoundingClientRect();
      const isMeant = x > left && x < right && y > top && y < bottom;
      if (!isMeant || !dialog.open || dialog.matches(":hover, :modal")) return;
      dialog.open = false;
      // It gets the keys back after the answer, and for whatever it asks next.
      asking.focus();
      dialog.showModal();
    };
    window.addEventListener("click", turn, true);
    // Whoever answers has turned to the page: its next question takes the keys.
    let isAnswered = false;
    for (const way of ["click", "keydown"])
      dialog.addEventListener(way, () => {
        isAnswered = true;
      });
    dialog.addEventListener("close", () => {
      window.removeEventListener("click", turn, true);
      asking.style.pointerEvents = "";
      if (isAnswered && asking.checkVisibility()) asking.focus();
    });
  };

  /** Presses the key as if the frame's place in the page had the focus. Answers whether the page took it. */
  const pressInPage = ({ key, code, control, meta, alt, shift }: PageKey) => {
    const held = { ctrlKey: control, metaKey: meta, altKey: alt, shiftKey: shift };
    const pressed = new KeyboardEvent("keydown", { key, code, ...held, bubbles: true, cancelable: true });
    return !(document.activeElement ?? document.body).dispatchEvent(pressed);
  };

  globals[config.receiver] = (text: string) => {
    const message = JSON.parse(text) as ToSurface;
    attach();
    if (message.type === "menu") {
      if (!hasBar) reserveRoom();
      hasBar = true;
      menus.setBar(message.items);
    } else if (message.type === "context") contextMenu.show(message.point, true);
    else if (message.type === "frameKey") {
      if (!contextMenu.press(message.key) && !pressInPage(message.key))
        post({ type: "key", key: message.key });
    } else if (message.type === "dialog") showDialog(message.id, message.spec);
    else if (message.type === "folder") dialogs.get(message.id)?.show(message.listing);
    else if (message.type === "exists") dialogs.get(message.id)?.exists(message.name);
    else shown.get(message.id)?.close();
  };

  // Keys for this layer are not the page's, not even on their way down to it.
  const onKey = (event: KeyboardEvent) => {
    if (!event.isTrusted) return;
    Object.defineProperty(event, "key", { value: parts.meantKey(event) });
    const inDialog = !menus.isOpen() && root.querySelector("dialog:modal") !== null;
    if (inDialog) for (const dialog of dialogs.values()) dialog.onKey(event);
    // The page keeps the browser from acting on the keys that reach it.
    if (inDialog && (parts.isBrowserCommand(event) || parts.isHiddenCommand(event))) event.preventDefault();
    if (inDialog || menus.onKey(event)) event.stopImmediatePropagation();
  };
  window.addEventListener("keydown", onKey, true);
  window.addEventListener("keyup", (event) => menus.onKeyUp(event), true);
  const onRightClick = (event: MouseEvent) => {
    const point = parts.takeRightClick(event);
    if (!point) return;
    attach();
    contextMenu.show(point, false);
  };
  root.addEventListener("contextmenu", onRightClick as EventListener);
  window.addEventListener("contextmenu", onRightClick);
  new MutationObserver(attach).observe(document, { childList: true });
  attach();

  let focused = false;
  const reportFocus = () => {
    if (document.hasFocus() === focused) return;
    focused = !focused;
    post({ type: "focus", focused });
  };
  window.addEventListener("focus", reportFocus);
  window.addEventListener("blur", () => setTimeout(reportFocus));
  // A frame with the focus keeps it to itself when the window loses it.
  setInterval(reportFocus, 500);
}

export function surfaceScript(config: { binding: string; receiver: string }): string {
  const parts = `{ element: ${element}, createMenus: ${createMenus}, createContextMenu: ${createContextMenu}, takeRightClick: ${takeRightClick}, createMessageDialog: ${createMessageDialog}, createFilesDialog: ${createFilesDialog}, meantKey: ${meantKey}, isBrowserCommand: ${isBrowserCommand}, isHiddenCommand: ${isHiddenCommand} }`;
  return `(${installSurface})(${JSON.stringify({ ...config, style: SURFACE_STYLE, frameCommands: FRAME_COMMANDS, askingFrame: ASKING_FRAME })}, ${parts});`;
}
