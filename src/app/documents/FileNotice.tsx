/*
 * Shows one alert above all else that keeps a document from being saved, with a button for each
 * way out. The state of the document picks the message, and the buttons call back into the
 * document, whose next state replaces or removes the notice.
 */
import { Button } from "../controls/Button.tsx";
import { leaveFocus } from "../lostFocus.ts";
import { showError } from "../notices/notices.ts";
import type { DocumentState, TextDocument } from "./textDocument.ts";
import "./fileNotice.css";

/** What keeps a file from being saved, and the ways out of it. */
export function FileNotice({ document, state }: { document: TextDocument; state: DocumentState }) {
  // Failures of `reload` and `join` are shown as errors of their own; that of a save comes back
  // through `state.error`.
  const overwrite = () => void document.save({ overwrite: true });
  const reload = () => void document.reload().catch(showError);
  const join = () => void document.join().catch(showError);
  const save = () => void document.save();
  // The order is the priority: a change on disk hides an error. Without `canJoin` the spread adds
  // nothing, and two buttons remain.
  if (state.onDisk === "changed")
    return notice("Somebody else has changed this file. Yours isn’t saved.", {
      ...(state.canJoin && { "Keep Both": join }),
      "Keep Mine": overwrite,
      "Take Theirs": reload,
    });
  if (state.onDisk === "deleted")
    return notice("This file was deleted or moved.", { "Save It Again": overwrite });
  if (state.isTooLarge && !state.error)
    return notice("This text is too large to be kept for you. Save it before you close the window.", {
      Save: save,
    });
  return state.error ? notice(`Not saved: ${state.error}`, { "Try Again": save }) : null;
}

/**
 * The keys of `choices` are the button labels, drawn in the order in which they were written.
 */
const notice = (text: string, choices: Record<string, () => void>) => (
  <div className="file-notice" role="alert">
    <span>{text}</span>
    {Object.entries(choices).map(([name, choose]) => (
      <Button key={name} onPointerDown={leaveFocus} onClick={choose}>
        {name}
      </Button>
    ))}
  </div>
);
