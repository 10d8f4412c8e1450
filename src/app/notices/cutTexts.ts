import { showError } from "./notices.ts";

const count = (characters: number) =>
  `${characters.toLocaleString("en-US")} character${characters === 1 ? "" : "s"}`;

function onInput(event: InputEvent): void {
  const field = event.target;
  const isField = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
  // Whoever types at the end sees that nothing comes.
  if (!isField || field.maxLength < 0 || event.inputType === "insertText") return;
  const { value, selectionStart, selectionEnd, maxLength } = field;
  const replaced = (selectionEnd ?? 0) - (selectionStart ?? 0);
  const added = event.data?.replaceAll("\r\n", "\n").length ?? 0;
  const left = value.length - replaced + added - maxLength;
  if (added > 0 && left > 0)
    showError(
      `This field takes ${count(maxLength)}: the last ${count(left)} of what you added were left out.`,
    );
}

/** What is pasted or dropped and doesn't fit, the browser cuts off without a word. Answers the function that ends it. */
export function tellOfCutTexts(): () => void {
  document.addEventListener("beforeinput", onInput);
  return () => document.removeEventListener("beforeinput", onInput);
}
