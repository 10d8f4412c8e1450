/*
 * Shows the diff of the file held in the changedFile state, and nothing while that file is null.
 * Closing sets the state back to null, which unmounts the dialog.
 */
import { lazy, Suspense } from "react";
import { useStored } from "../app/useStored.ts";
import { changedPath } from "../services/git/paths.ts";
import { openEditorTab } from "../workbench/index.ts";
import { showMainView } from "./mainView.ts";
import { type ChangedFile, changedFile } from "./openFromAgents.ts";

/**
 * The wrapper adds what lazy needs, a default export, and turns the stored root into its
 * repository.
 */
const FileDiffDialog = lazy(async () => {
  const [{ FileDiffDialog: Dialog }, { getRepository }] = await Promise.all([
    import("../scm/fileDiff/FileDiffDialog.tsx"),
    import("../scm/repository/repository.ts"),
  ]);
  return {
    default: ({ path, root, base }: ChangedFile) => (
      <Dialog
        repository={getRepository(root)}
        path={path}
        staged={false}
        base={base}
        onOpenFile={() => {
          // The dialog goes first, then the tab opens under the same root, and last the editor
          // view comes forward to show it.
          close();
          openEditorTab(changedPath(path), root);
          showMainView("editor");
        }}
        onClose={close}
      />
    ),
  };
});

const close = () => changedFile.set({ file: null });

/** What has changed in the file that the user has asked for in a conversation. */
export function ChangedFileDialog() {
  const { file } = useStored(changedFile.subscribe, changedFile.get);
  return (
    file && (
      <Suspense>
        <FileDiffDialog {...file} />
      </Suspense>
    )
  );
}
