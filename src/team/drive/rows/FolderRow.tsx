/*
 * Draws a folder's row and connects its actions to the parent's handlers. Renaming goes through
 * the text dialog, deleting through a confirmation, and sharing hands the folder's id up. These
 * three are for the owner; opening the folder is there for everybody who sees the row.
 */
import { changeFields } from "../../../app/changeFields.ts";
import { askText } from "../../../app/controls/askText.ts";
import { confirmAction } from "../../../app/notices/notices.ts";
import { type DriveFolder, deleteFolder, renameFolder } from "../client.ts";
import { Action, Row, type RowActions } from "./Row.tsx";

export function FolderRow({ folder, act, onOpenFolder, onShare }: RowActions & { folder: DriveFolder }) {
  const { id, name, access, visibility } = folder;
  const rename = () =>
    askText("Rename folder", name, {
      of: `name of ${id}`,
      // An empty name ends here without a request. Otherwise the old name travels with the new one
      // by way of `changeFields`, which supplies `read` to `renameFolder`.
      send: async (next) => {
        if (!next) return;
        await changeFields(id, { name: next }, { name }, (read) => renameFolder(id, next, read));
        // The folder is already renamed at this point, hence the empty action for `act`.
        await act(async () => {});
      },
    });
  const remove = async () => {
    const title = `Delete the folder ${name}?`;
    // Nothing is sent unless the person confirms.
    if (await confirmAction({ title, confirmLabel: "Delete", danger: true }))
      await act(() => deleteFolder(id));
  };
  return (
    <Row
      id={id}
      icon="folder"
      name={name}
      hint={visibility === "workspace" ? "Everyone" : "Private"}
      onOpen={() => onOpenFolder(id)}
    >
      {access === "owner" && (
        <>
          <Action name="Rename" onClick={rename} />
          <Action name="Share" onClick={() => onShare({ folderId: id })} />
          <Action name="Delete" onClick={remove} />
        </>
      )}
    </Row>
  );
}
