/**
 * The browser has one history for all fields of a page, and takes back the last step wherever that was: in a field that the user
 * has left, or behind a dialog. He means the field that he is in, or nothing.
 */
export function undoInField(): void {
  document.addEventListener("beforeinput", (event) => {
    if (event.inputType.startsWith("history") && event.target !== document.activeElement)
      event.preventDefault();
  });
}
