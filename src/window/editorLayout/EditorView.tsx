/*
 * Mounts the editor layout and lays the file and command palettes over it, as `dialog` says. The
 * dialog state belongs to the parent: keys, the command bus and the layout ask for a dialog
 * through setDialog, and each one closes under its own name. The palettes do not depend on
 * `shown`, so they can also open over another main view.
 */
import { lazy, Suspense, useEffect, useState } from "react";
import { CommandPalette } from "../../app/palette/CommandPalette.tsx";
import { useLatest } from "../../app/popup/dismiss.ts";
import { useWasShown } from "../../app/useWasShown.ts";
import { subscribeCommands } from "../../services/buses.ts";
import { getWorkspaceFolders } from "../../services/workspace/index.ts";
import { openEditorTab, QuickOpen } from "../../workbench/index.ts";
import { useSignOut } from "../AccountMenu.tsx";
import { showMainView } from "../mainView.ts";
import { type EditorCommandTargets, editorCommands } from "./editorCommands.ts";
import { useEditorKeys } from "./useEditorKeys.ts";

/**
 * React's lazy needs a module with a default export, so the named export is wrapped in one.
 */
const EditorLayout = lazy(async () => ({ default: (await import("./EditorLayout.tsx")).EditorLayout }));

type Dialog = "files" | "commands" | "checkpoints";

interface EditorViewProps {
  shown: boolean;
  /** What lies over the window. */
  dialog: string | undefined;
  setDialog(dialog: Dialog): void;
  /** Leaves another one open that has come meanwhile. */
  closeDialog(dialog: Dialog): void;
  onLanguageModels(): void;
}

/** The editor layout with its palettes. It is loaded when it is shown for the first time, and stays. */
export function EditorView(props: EditorViewProps) {
  const { shown, dialog, setDialog, closeDialog, onLanguageModels } = props;
  const wasShown = useWasShown(shown);
  const signOut = useSignOut();
  useEditorKeys(shown, {
    openFiles: () => setDialog("files"),
    openCommands: () => setDialog("commands"),
  });
  // The subscription below calls setDialog through this holder, so a parent that passes a new
  // function on each render does not cause a new subscription.
  const latest = useLatest(setDialog);
  // What subscribeCommands returns becomes the effect's cleanup. While the editor is hidden
  // nothing is subscribed, and a request on the bus does not open this palette.
  useEffect(() => (shown ? subscribeCommands(() => latest.current("commands")) : undefined), [shown, latest]);
  return (
    <>
      {wasShown && (
        <Suspense>
          <EditorLayout
            shown={shown}
            checkpointsOpen={dialog === "checkpoints"}
            setCheckpointsOpen={(open) => (open ? setDialog("checkpoints") : closeDialog("checkpoints"))}
            onLanguageModels={onLanguageModels}
          />
        </Suspense>
      )}
      {dialog === "files" && (
        <Files
          onOpen={(path, root) => {
            // The palette may lie over the agents view, so after opening the tab the editor has to
            // be brought to the front too.
            openEditorTab(path, root);
            showMainView("editor");
          }}
          onClose={() => closeDialog("files")}
        />
      )}
      {dialog === "commands" && (
        <Commands
          showCheckpoints={() => setDialog("checkpoints")}
          showLanguageModels={onLanguageModels}
          signOut={signOut}
          onClose={() => closeDialog("commands")}
        />
      )}
    </>
  );
}

interface FilesProps {
  onOpen(path: string, root: string): void;
  onClose(): void;
}

function Files(props: FilesProps) {
  // React calls the function once, on mounting. The folders stay fixed while the palette is open,
  // and the next opening mounts it anew and reads them again.
  const [folders] = useState(getWorkspaceFolders);
  return <QuickOpen {...props} folders={folders} />;
}

/** The list is made when the palette opens. */
function Commands({ onClose, ...targets }: EditorCommandTargets & { onClose(): void }) {
  // Later renders keep this list, along with the callbacks from the first render, so it is not
  // rebuilt while the user types.
  const [commands] = useState(() => editorCommands(targets));
  return (
    <CommandPalette
      title="Commands"
      placeholder="Type a command (e.g. toggle terminal)"
      emptyText="No matches"
      commands={commands}
      onClose={onClose}
    />
  );
}
