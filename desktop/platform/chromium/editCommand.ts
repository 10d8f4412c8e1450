/** The items of the Edit menu, which act on what has the focus in the page. */
import type { EditCommand } from "../applicationMenu.ts";
import type { CDPSession } from "./browser.ts";

const INPUT_TYPES: Partial<Record<EditCommand, string>> = { undo: "historyUndo", redo: "historyRedo" };

/** Runs in the page. Answers whether an editor there took it. */
const offer = (inputType: string): boolean =>
  document.activeElement?.dispatchEvent(
    new InputEvent("beforeinput", { inputType, bubbles: true, cancelable: true, composed: true }),
  ) === false;

export async function runEditCommand(session: CDPSession, command: EditCommand): Promise<void> {
  const inputType = INPUT_TYPES[command];
  if (inputType) {
    // The browser itself asks the page only when it has a step of its own, which editors with a history don't leave it.
    const expression = `(${offer})(${JSON.stringify(inputType)})`;
    const { result } = await session.send("Runtime.evaluate", { expression });
    if (result.value === true) return;
  }
  await session.send("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [command] });
}
