/** Questions before what can't be taken back. */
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
