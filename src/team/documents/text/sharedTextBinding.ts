/** Keeps an editor and a shared text the same, keystroke by keystroke. */
import { Annotation, type ChangeSpec, type Extension, type Text, type Transaction } from "@codemirror/state";
import { type EditorView, ViewPlugin, type ViewUpdate } from "@codemirror/view";
import type * as Y from "yjs";
import { LOCAL } from "../sync/docSync.ts";
import { isInCharacter } from "./textDiff.ts";

/** Marks what comes from the shared text and needn't go back. */
const fromSharedText = Annotation.define<true>();

/**
 * Both directions run through here: the editor's transactions are written by update, and changes
 * of the shared text reach the editor through onChange. Each direction has its own guard against
 * an echo, isWriting for the first and the annotation for the second.
 */
export const bindSharedText = (text: Y.Text, undo: Y.UndoManager): Extension =>
  ViewPlugin.define((view) => {
    // Observers run as the transaction ends, while the editor is still in its update. Showing the
    // change then would insert it twice, and CodeMirror refuses a dispatch during an update.
    let isWriting = false;
    const onChange = (event: Y.YTextEvent, { origin }: Y.Transaction) => {
      if (!isWriting) show(view, event.delta, origin === undo);
    };
    text.observe(onChange);
    return {
      update({ transactions }: ViewUpdate) {
        const written = transactions.filter((one) => one.docChanged && !one.annotation(fromSharedText));
        if (written.length === 0) return;
        isWriting = true;
        // One transaction for everything written in this update, under the origin that the undo
        // manager tracks.
        text.doc?.transact(() => {
          for (const transaction of written) write(text, transaction);
        }, LOCAL);
        isWriting = false;
      },
      destroy: () => text.unobserve(onChange),
    };
  });

function write(text: Y.Text, { changes, startState }: Transaction): void {
  // The editor gives places in the text before the change, but the shared text already has the
  // earlier changes. After "ab" at 0 became "x", shift is -1, and a change at 5 is made at 4.
  let shift = 0;
  changes.iterChanges((fromA, toA, _fromB, _toB, inserted) => {
    const { from, to, insert } = wholeCharacters(startState.doc, fromA, toA, inserted.toString());
    if (to > from) text.delete(from + shift, to - from);
    if (insert) text.insert(from + shift, insert);
    shift += insert.length - (to - from);
  });
}

/** One emoji typed over another changes only its second half; alone, that would be a broken character for others. */
export function wholeCharacters(doc: Text, from: number, to: number, insert: string) {
  // The two units around each border tell whether it cuts a character in half.
  const before = doc.sliceString(from - 1, from + 1);
  const after = doc.sliceString(to - 1, to + 1);
  const [cutsFirst, cutsLast] = [from > 0 && isInCharacter(before, 1), to > 0 && isInCharacter(after, 1)];
  return {
    from: cutsFirst ? from - 1 : from,
    to: cutsLast ? to + 1 : to,
    insert: (cutsFirst ? before.charAt(0) : "") + insert + (cutsLast ? after.charAt(1) : ""),
  };
}

type Delta = Y.YTextEvent["delta"];

function show(view: EditorView, delta: Delta, isUndo: boolean): void {
  const changes: ChangeSpec[] = [];
  // "at" counts in the old text, as the editor expects for changes, while "end" counts in the new
  // one, as it expects for the selection. Retain 3 and insert "ab" give a change at 3 and an end
  // of 5.
  let at = 0;
  let end = 0;
  let shift = 0;
  for (const { retain = 0, delete: removed = 0, insert } of delta) {
    const inserted = typeof insert === "string" ? insert : "";
    if (removed || inserted) {
      changes.push({ from: at, to: at + removed, insert: inserted });
      shift += inserted.length - removed;
      end = at + removed + shift;
    }
    at += retain + removed;
  }
  view.dispatch({
    changes,
    annotations: fromSharedText.of(true),
    ...(isUndo && { selection: { anchor: end }, scrollIntoView: true }),
  });
}
