/** Replaces a field's text as typing does: Undo brings it back. Answers whether the field took it. */
export function typeOver(field: HTMLTextAreaElement | null, text: string): boolean {
  field?.focus();
  field?.select();
  return document.execCommand?.("insertText", false, text) ?? false;
}
