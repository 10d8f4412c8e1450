/** Typing asks at nearly every key: the service gets a text whole once, and then only what has changed in it since. */
import type { editor } from "monaco-editor";
import type { SentText, TextChange } from "../../lib/orchestratorApi.ts";

/** With more, the whole text is as quick. */
const MOST_CHANGES = 500;

interface Known {
  base: string;
  changes: TextChange[];
  forget(): void;
}
const known = new WeakMap<editor.ITextModel, Known>();

function follow(model: editor.ITextModel): Known {
  const changes: TextChange[] = [];
  const subscription = model.onDidChangeContent((event) => {
    for (const { rangeOffset, rangeLength, text } of event.changes)
      changes.push([rangeOffset, rangeLength, text]);
    if (event.isEolChange || event.isFlush || changes.length > MOST_CHANGES) forget();
  });
  const forget = () => {
    subscription.dispose();
    known.delete(model);
  };
  const followed = { base: crypto.randomUUID(), changes, forget };
  known.set(model, followed);
  return followed;
}

/** Those that come later go by it, which may take a while to arrive. */
export const wholeText = (model: editor.ITextModel): SentText => ({
  text: model.getValue(),
  ...(!known.has(model) && { base: follow(model).base }),
});

export function sentText(model: editor.ITextModel): SentText {
  const last = known.get(model);
  return last ? { text: "", base: last.base, changes: [...last.changes] } : wholeText(model);
}

/** The service has lost it, or never got it. */
export const forgetSent = (model: editor.ITextModel): void => known.get(model)?.forget();
