/** What keys mean to the browser. Sent to it as text, so each function stands alone. */

/**
 * The same on every keyboard: with Control or Command, a key without a Latin letter has the one by which the browser's own
 * shortcuts know it. An input method's keys are called alike on all systems, so that its Enter ends no field.
 */
export function meantKey(event: KeyboardEvent): string {
  const { key, code, keyCode, ctrlKey, metaKey, shiftKey, isComposing } = event;
  if (isComposing) return "Process";
  if ((!ctrlKey && !metaKey) || /^[a-z]$/i.test(key)) return key;
  if (keyCode >= 65 && keyCode <= 90) {
    const letter = String.fromCharCode(keyCode);
    return shiftKey ? letter : letter.toLowerCase();
  }
  if (keyCode === 188 && /\p{L}/u.test(key)) return ",";
  // Left of the 1, where few keyboards have the sign itself. Those that are left out have a use of their own.
  return code === "Backquote" && /^(Dead|[^-+=\\_0-9])$/.test(key) ? "`" : key;
}

/** Whether the browser itself acts on the key: it reloads the page, opens a window, prints, searches and the like. */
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
