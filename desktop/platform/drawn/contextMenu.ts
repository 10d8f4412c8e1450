/** What a right click offers, in place of the browser's menu. Sent to the browser as text, so each function stands alone. */
import type { FRAME_COMMANDS } from "../../../src/lib/framedPage.ts";
import type { PageKey } from "../chromium/pageScript.ts";
import type { Layer } from "./layer.ts";
import type { ContextCommand, Menus } from "./menus.ts";
import type { ContextEdit, ContextPoint } from "./protocol.ts";

/** null when the page has a menu of its own there. */
export function takeRightClick(event: MouseEvent): ContextPoint | null {
  if (event.defaultPrevented) return null;
  event.preventDefault();
  const path = event.composedPath();
  const [target] = path;
  const hasText = window.getSelection()?.isCollapsed === false;
  const link = path.find((node) => node instanceof HTMLAnchorElement)?.href ?? "";
  const point = { x: event.clientX, y: event.clientY, canEdit: false, hasSelection: hasText, link };
  if (!(target instanceof HTMLElement)) return point;
  const isField = target instanceof HTMLTextAreaElement || target instanceof HTMLInputElement;
  if (!isField) return { ...point, canEdit: target.isContentEditable };
  const isText = !/^(button|checkbox|color|file|image|radio|range|reset|submit)$/.test(target.type);
  const hasSelection =
    isText && (target.selectionStart === null || target.selectionStart !== target.selectionEnd);
  return { ...point, canEdit: isText && !target.readOnly && !target.disabled, hasSelection };
}

export interface ContextMenu {
  show(point: ContextPoint, inFrame: boolean): void;
  /** Whether a command of the frame with the focus took the key. */
  press(key: PageKey): boolean;
}

/** A frame names the commands of whoever shows it in an attribute, and gets the chosen one as an event. */
export function createContextMenu(
  { post }: Layer,
  menus: Menus,
  frameCommands: typeof FRAME_COMMANDS,
): ContextMenu {
  const commandsOf = (frame: Element | null) =>
    (frame?.getAttribute(frameCommands.attribute) ?? "").split(",").filter(Boolean);
  const run = (frame: Element | null, command: string) =>
    void frame?.dispatchEvent(new CustomEvent(frameCommands.event, { detail: command }));
  const copy = (text: string) => {
    const fill = (event: ClipboardEvent) => {
      event.clipboardData?.setData("text/plain", text);
      event.preventDefault();
      event.stopImmediatePropagation();
    };
    window.addEventListener("copy", fill, true);
    document.execCommand("copy");
    window.removeEventListener("copy", fill, true);
  };
  return {
    show({ x, y, canEdit, hasSelection, link }, inFrame) {
      const edit = (label: string, command: ContextEdit): ContextCommand => ({
        label,
        run: () => post({ type: "edit", command, inFrame }),
      });
      const frame = document.elementFromPoint(x, y);
      const site = frame?.getAttribute(frameCommands.site);
      const address = site ? link.replace(new RegExp(frameCommands.framedOrigin), site) : link;
      const ofText = [
        ...(canEdit && hasSelection ? [edit("Cut", "cut")] : []),
        ...(hasSelection ? [edit("Copy", "copy")] : []),
        ...(canEdit ? [edit("Paste", "paste"), edit("Select All", "selectAll")] : []),
        ...(/^https?:/.test(address) ? [{ label: "Copy Link Address", run: () => copy(address) }] : []),
      ];
      const ofFrame = commandsOf(frame).map((label) => ({ label, run: () => run(frame, label) }));
      const commands = [...ofText, ...(ofText.length > 0 && ofFrame.length > 0 ? [null] : []), ...ofFrame];
      if (commands.length > 0) menus.openAt(x, y, commands);
    },
    press({ key, alt }) {
      const frame = document.activeElement;
      const steps: Record<string, string> = { ArrowLeft: "Back", ArrowRight: "Forward" };
      // Who reloads from within a page means that page, not the whole window with all that it holds.
      const command = alt ? steps[key] : /^(r|F5)$/i.test(key) && "Reload";
      if (!command || !commandsOf(frame).includes(command)) return false;
      run(frame, command);
      return true;
    },
  };
}
