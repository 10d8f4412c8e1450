/*
 * Lists deleted files with their size and remaining days, and lets a person restore one or delete
 * it permanently. Both buttons end in `change`, which hands the request to the query's `act` and
 * tells the parent when that gives a truthy result. Permanent deletion first passes through the
 * confirmation in `remove`; restoring runs at once.
 */
import { Button } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { confirmAction } from "../../app/notices/notices.ts";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { formatFileSize } from "../../lib/format/size.ts";
import { deleteForever, listTrash, restoreFromTrash, type TrashedFile } from "./client.ts";

export function DriveTrash({ onChanged }: { onChanged(): void }) {
  const trash = useCloudQuery(["drive-trash"], listTrash);
  const change = async (action: () => Promise<unknown>) => {
    // A falsy result from `act` leaves `onChanged` uncalled, so the parent doesn't react to a
    // change that didn't go through.
    if (await trash.act(action)) onChanged();
  };
  const remove = async ({ id, name }: TrashedFile) => {
    // The question carries the file's name, so that a click on the wrong row shows before anything
    // is sent.
    const title = `Delete ${name} for good? This can't be undone.`;
    if (await confirmAction({ title, confirmLabel: "Delete forever", danger: true })) {
      // The request sits inside an arrow function, so nothing is sent until `act` calls it.
      await change(() => deleteForever(id));
    }
  };
  return (
    <section aria-label="Trash">
      <p className="drive-hint">Deleted files stay here for 30 days, then they are gone for good.</p>
      <SuiteError text={trash.error} />
      {trash.data?.length === 0 && <EmptyState icon="trash" title="The trash is empty." />}
      <ul className="drive-rows">
        {trash.data?.map((file) => (
          <li key={file.id} className="drive-row">
            <span className="drive-name">{file.name}</span>
            <small>
              {formatFileSize(file.size_bytes)} · {file.days_left} {file.days_left === 1 ? "day" : "days"}{" "}
              left
            </small>
            <span className="drive-actions">
              <Button variant="quiet" onClick={() => void change(() => restoreFromTrash(file.id))}>
                Restore
              </Button>
              <Button variant="quiet" onClick={() => void remove(file)}>
                Delete forever
              </Button>
            </span>
          </li>
        ))}
      </ul>
    </section>
  );
}
