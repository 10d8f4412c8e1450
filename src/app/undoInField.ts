/**
 * The browser has one history for all fields of a page, and takes back the last step wherever that was: in a field that the user
 * has left, or behind a dialog. "Undo" is meant for the field that has the focus, or for nothing.
 */
export function undoInField(): void {
  document.addEventListener("beforeinput", (event) => {
    if (event.inputType.startsWith("history") && event.target !== document.activeElement)
      event.preventDefault();
  });
}

/**
 * React also writes each letter into the text that a text area began with. The browser takes that for somebody else's change,
 * with which a run of typing ends, so that Undo would take back one letter at a time.
 */
export function undoRunsOfTyping(): void {
  const { prototype } = HTMLTextAreaElement;
  const original = Object.getOwnPropertyDescriptor(prototype, "defaultValue");
  Object.defineProperty(prototype, "defaultValue", {
    ...original,
    set(this: HTMLTextAreaElement, text: string) {
      if (this.value !== text) original?.set?.call(this, text);
    },
  });
}
