/** Questions before what can't be taken back, and for names. */
import { confirmAction } from "../../app/notices/notices.ts";

/** The question may go on with sentences that explain it. */
export function ask(question: string, confirmLabel: string, danger = true): Promise<boolean> {
  const end = question.indexOf("? ") + 1 || question.length;
  return confirmAction({
    title: question.slice(0, end),
    message: question.slice(end).trim(),
    confirmLabel,
    danger,
  });
}

/** Null when the user cancels. The menu that leads here closes first: the prompt holds everything still. */
export async function askText(question: string, present = ""): Promise<string | null> {
  await new Promise(requestAnimationFrame);
  await new Promise((resolve) => setTimeout(resolve));
  return window.prompt(question, present);
}
