/** The browser's own shortcuts. Sent to the browser as text, so each function stands alone. */

/** These load the page anew, open windows, print, search and the like. */
export function isBrowserCommand({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  // Editing keys are not among them, which on macOS are spread over Control and Option.
  const isMac = navigator.platform.startsWith("Mac");
  const commands = isMac
    ? /^([dfgjlnopqrstuw0-9+=_-]|tab)$/i
    : /^([dfghjlnopqrstuw0-9+=_-]|tab|pageup|pagedown)$/i;
  return (
    /^F\d+$/.test(key) ||
    ((isMac ? metaKey : ctrlKey) && commands.test(key)) ||
    (!isMac && altKey && /^(arrowleft|arrowright|home)$/i.test(key))
  );
}

/** Near to keys of editing, but they open the browser's tools, its tasks, or its page for deleting all data. */
export const isHiddenCommand = ({ key, ctrlKey, metaKey, shiftKey }: KeyboardEvent): boolean =>
  shiftKey && (key === "Escape" || ((ctrlKey || metaKey) && /^(c|delete|backspace)$/i.test(key)));
