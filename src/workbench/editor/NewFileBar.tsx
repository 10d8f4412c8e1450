/*
 * Asks for a path and creates the file there, below the given root, if there is none yet. Enter
 * starts it and Escape closes the bar.
 */
import { type KeyboardEvent, useState } from "react";
import { Icon } from "../../app/icons/Icon.tsx";
import { showError } from "../../app/notices/notices.ts";
import { readFileIfExists, writeFile } from "../../services/orchestrator/index.ts";

interface NewFileBarProps {
  root: string;
  onCreated(path: string): void;
  onClose(): void;
}

export function NewFileBar({ root, onCreated, onClose }: NewFileBarProps) {
  const [text, setText] = useState("");
  const create = async () => {
    // Leading slashes go, so the path counts from the root: “ /src/a.ts” becomes “src/a.ts”.
    // Blanks or slashes alone leave nothing, and the bar just stays open.
    const path = text.trim().replace(/^\/+/, "");
    if (!path) return;
    try {
      // One that is there already is opened as it is.
      if ((await readFileIfExists(path, root)) === null) await writeFile(path, "", root);
      // Reached only when reading and writing went well. After a failure the bar stays, with the
      // typed path still in it.
      onCreated(path);
      onClose();
    } catch (error) {
      showError(error);
    }
  };
  const onKey = (event: KeyboardEvent) => {
    if (event.key === "Enter") void create();
    else if (event.key === "Escape") onClose();
  };
  return (
    <div className="dfe-new">
      <Icon name="files" size={14} />
      <input
        // biome-ignore lint/a11y/noAutofocus: the bar opens to be typed in
        autoFocus
        aria-label="Path of the new file"
        placeholder="path/to/new-file.ts  (Enter to create, Esc to cancel)"
        value={text}
        spellCheck={false}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={onKey}
      />
    </div>
  );
}
