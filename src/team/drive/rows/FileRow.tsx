/*
 * Draws a file's row, its actions and, when open, its versions below. Who may do what follows from
 * `access`: editors can add a version, rename and copy a link, and sharing and deleting are left
 * to the owner. Requests run through the parent's `act`, except the rename, which the text dialog
 * sends itself. Whether the versions are open is the parent's state, changed through `onToggle`.
 */
import { changeFields } from "../../../app/changeFields.ts";
import { askText } from "../../../app/controls/askText.ts";
import { Button } from "../../../app/controls/Button.tsx";
import { confirmAction } from "../../../app/notices/notices.ts";
import { formatFileSize } from "../../../lib/format/size.ts";
import { formatDate } from "../../../lib/format/time.ts";
import { copyToClipboard } from "../../../services/clipboard.ts";
import {
  createDownloadLink,
  type DriveFile,
  deleteDriveFile,
  hasDriveRole,
  renameDriveFile,
} from "../client.ts";
import { FileVersions } from "../FileVersions.tsx";
import { openDriveFile } from "../openDriveFile.ts";
import { Action, Row, type RowActions } from "./Row.tsx";

interface FileRowProps extends RowActions {
  file: DriveFile;
  /** Whether the file's versions are shown. */
  isOpen: boolean;
  onToggle(): void;
}

export function FileRow({ file, isOpen, onToggle, act, onShare, onNewVersion }: FileRowProps) {
  // `id` addresses the file in requests, while sharing goes by `doc_id`; the two can't be swapped.
  const { id, doc_id, name, access, status } = file;
  // Guards both opening and link copying. With another status the row gets no `onOpen`, which
  // disables its name button.
  const isClean = status === "clean";
  const rename = () =>
    askText("Rename file", name, {
      of: `name of ${id}`,
      // An empty name ends here without a request. Otherwise `changeFields` gets the new and the
      // old name and calls `renameDriveFile` with the `read` value that it supplies.
      send: async (next) => {
        if (!next) return;
        await changeFields(id, { name: next }, { name }, (read) => renameDriveFile(id, next, read));
        // The rename has already been sent, so `act` gets an action that does nothing. It comes
        // after the awaited change, so a rename that throws doesn't get this far.
        await act(async () => {});
      },
    });
  const remove = async () => {
    const title = `Move ${name} to the trash? You can restore it for 30 days.`;
    if (await confirmAction({ title, confirmLabel: "Move to trash", danger: true }))
      await act(() => deleteDriveFile(id));
  };
  return (
    <>
      <Row
        id={id}
        icon="files"
        name={name}
        hint={hintOf(file)}
        onOpen={isClean ? () => void act(() => openDriveFile(id)) : undefined}
      >
        <Button variant="quiet" aria-expanded={isOpen} onClick={onToggle}>
          Versions
        </Button>
        {hasDriveRole(access, "editor") && (
          <>
            <Action name="New version" onClick={() => onNewVersion(file)} />
            <Action name="Rename" onClick={rename} />
            {isClean && (
              <Action
                name="Copy link"
                tip="Anyone with the link can download it for 7 days"
                onClick={() => act(() => copyLink(file))}
              />
            )}
          </>
        )}
        {access === "owner" && (
          <>
            <Action name="Share" onClick={() => onShare({ docId: doc_id })} />
            <Action name="Delete" onClick={remove} />
          </>
        )}
      </Row>
      {isOpen && (
        <FileVersions
          file={file}
          onChange={() => {
            // The versions are shown just while `isOpen` is true, so this toggle closes them. The
            // list's `act` then runs with an empty action, since `FileVersions` has already sent
            // the restore through its own query.
            onToggle();
            void act(async () => {});
          }}
        />
      )}
    </>
  );
}

/**
 * Parts that don't apply are false and get filtered out, so no stray separators remain. Version 1
 * with status "clean" shows the size alone; version 3 adds "v3", and a status other than "clean"
 * comes last.
 */
const hintOf = ({ size_bytes, version_no, status }: DriveFile) =>
  [formatFileSize(size_bytes), version_no > 1 && `v${version_no}`, status !== "clean" && status]
    .filter(Boolean)
    .join(" · ");

/** Shown as well, so that it can be copied by hand. */
async function copyLink({ id, name }: DriveFile): Promise<void> {
  // The 7 days are also written in the tip of "Copy link", so both must change together. The date
  // shown comes from the answer and not from this number.
  const { url, expires_at } = await createDownloadLink(id, 7);
  await copyToClipboard(url);
  const until = formatDate(expires_at);
  await askText(`Link copied. Anyone with it can download ${name} until ${until}.`, url);
}
