/** What was typed counts when its field is left, but a field that goes away with its page isn't told so. */
export function leaveField(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}
