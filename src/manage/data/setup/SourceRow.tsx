/*
 * One source in the list, with its state and the buttons to fill or delete it. Upload and sync go
 * through work, which keeps the row busy and hands the job to change; the text that the job ends
 * with becomes the notice of the view. Deleting uses change directly and, once done, offers an
 * undo that restores the source by the same path.
 */
import { type ChangeEvent, useRef } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { showUndo } from "../../../app/notices/notices.ts";
import { useMark } from "../../../app/suite/useMark.ts";
import { useAction } from "../../../app/useAction.ts";
import type { DataSource, ObjectType } from "../../../lib/manage/data.ts";
import { deleteDataSource, restoreDataSource, syncDataSource } from "../client.ts";
import type { Change } from "./SetupForm.tsx";
import { describeUpload, uploadSourceFile } from "./uploadSourceFile.ts";

interface SourceRowProps {
  source: DataSource;
  /**
   * Undefined when the source's type isn't among the known ones.
   */
  type: ObjectType | undefined;
  change: Change;
}

export function SourceRow({ source, type, change }: SourceRowProps) {
  const { id, name, kind, schedule, last_status, last_error } = source;
  // The file input is hidden, and the visible button opens its dialog through this ref.
  const input = useRef<HTMLInputElement>(null);
  const { busy, run } = useAction();
  /** Large files take some seconds. */
  const work = (job: () => Promise<unknown>) => run(() => change(job));
  const upload = ({ target }: ChangeEvent<HTMLInputElement>) => {
    // Taken before the reset below, because clearing the value also empties the input's list of
    // files.
    const file = target.files?.[0];
    // The same file may be chosen again.
    target.value = "";
    // Without a file there is nothing to do. The summary from describeUpload is returned so that
    // change can show it.
    if (file) void work(async () => describeUpload(await uploadSourceFile(source, type, file)));
  };
  // The returned text is the notice, for example "3 created, 5 updated".
  const sync = async () => {
    const { created, updated } = await syncDataSource(id);
    return `${created} created, ${updated} updated`;
  };
  const remove = async () => {
    // The undo is offered only if the deletion worked. Restoring goes through change as well, so
    // its errors and the refresh are handled alike.
    if (await change(() => deleteDataSource(id)))
      showUndo(`“${name}” deleted`, () => void change(() => restoreDataSource(id)));
  };
  const hasFailed = last_status === "failed";
  // Only an endpoint has its schedule shown; filter drops the false or empty part. One that has
  // never run reads "never synced · daily", an upload just "never synced".
  const status = [last_status ?? "never synced", kind === "http" && schedule].filter(Boolean).join(" · ");
  return (
    <li {...useMark(id)} className="suite-row">
      <span>
        {name} <small>→ {type?.name}</small>
      </span>
      <small className={hasFailed ? "data-failed" : ""} data-tip={(hasFailed && last_error) || undefined}>
        {status}
      </small>
      <span>
        {kind === "upload" ? (
          <>
            <Button busy={busy} onClick={() => input.current?.click()}>
              Upload CSV/JSON
            </Button>
            <input ref={input} type="file" accept=".csv,.tsv,.txt,.json" hidden onChange={upload} />
          </>
        ) : (
          <Button icon="refresh" busy={busy} onClick={() => void work(sync)}>
            Sync now
          </Button>
        )}
        <Button variant="quiet" disabled={busy} onClick={() => void remove()}>
          Delete
        </Button>
      </span>
    </li>
  );
}
