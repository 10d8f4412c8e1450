/** Questions before what can't be taken back. */
import { confirmAction } from "../../app/notices/notices.ts";
import {
  forgetMoment,
  type LostFiles,
  listWrittenSince,
  noteMoment,
} from "../../services/git/writtenSince.ts";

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

const MAX_NAMED = 10;

/** Before files are thrown away. An agent may write into them while the user reads the question. */
export async function askBeforeLoss(
  question: string,
  confirmLabel: string,
  root: string,
  lost: LostFiles,
  files: readonly string[] = ["."],
): Promise<boolean> {
  const named = new Set<string>();
  for (let next = question; ; ) {
    const noting = noteMoment(root).catch(() => null);
    const isAgreed = await ask(next, confirmLabel);
    const moment = await noting;
    if (!isAgreed) {
      if (moment) await forgetMoment(moment, root).catch(() => {});
      return false;
    }
    const written = moment ? await listWrittenSince(moment, lost, files, root).catch(() => []) : [];
    const news = written.filter((file) => !named.has(file));
    if (news.length === 0) return true;
    for (const file of news) named.add(file);
    const more = news.length > MAX_NAMED ? ` and ${news.length - MAX_NAMED} more` : "";
    next = `Also what was written just now? Changed since you were asked: ${news.slice(0, MAX_NAMED).join(", ")}${more}.`;
  }
}
