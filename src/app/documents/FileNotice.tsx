import { Button } from "../controls/Button.tsx";
import { showError } from "../notices/notices.ts";
import type { DocumentState, TextDocument } from "./textDocument.ts";
import "./fileNotice.css";

/** What keeps a file from being saved, and the ways out of it. */
export function FileNotice({ document, state }: { document: TextDocument; state: DocumentState }) {
  const overwrite = () => void document.save({ overwrite: true });
  const reload = () => void document.reload().catch(showError);
  const join = () => void document.join().catch(showError);
  if (state.onDisk === "changed")
    return (
      <div className="file-notice" role="alert">
        <span>Somebody else has changed this file. Yours isn’t saved.</span>
        <Button onClick={join}>Keep Both</Button>
        <Button onClick={overwrite}>Keep Mine</Button>
        <Button onClick={reload}>Take Theirs</Button>
      </div>
    );
  if (state.onDisk === "deleted")
    return (
      <div className="file-notice" role="alert">
        <span>This file was deleted or moved.</span>
        <Button onClick={overwrite}>Save It Again</Button>
      </div>
    );
  if (state.isTooLarge && !state.error)
    return (
      <div className="file-notice" role="alert">
        <span>This text is too large to be kept for you. Save it before you close the window.</span>
        <Button onClick={() => void document.save()}>Save</Button>
      </div>
    );
  if (!state.error) return null;
  return (
    <div className="file-notice" role="alert">
      <span>Not saved: {state.error}</span>
      <Button onClick={() => void document.save()}>Try Again</Button>
    </div>
  );
}
