/*
 * Lists a file's versions, each with a hint and the actions that its state allows. The list comes
 * from a query kept per file, and downloads and restores both run through that query's `act`, so
 * their errors have the same place above the list. A successful restore also calls `onChange`,
 * since the file's row outside is then out of date.
 */
import { Button } from "../../app/controls/Button.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { formatDateTime } from "../../lib/format/time.ts";
import {
  type DriveFile,
  type DriveFileVersion,
  hasDriveRole,
  listFileVersions,
  restoreFileVersion,
} from "./client.ts";
import { openDriveFile } from "./openDriveFile.ts";

interface FileVersionsProps {
  file: DriveFile;
  onChange(): void;
}

/**
 * Download needs the status "clean". Restore needs that too, plus the state "old" and at least the
 * editor role on the file.
 */
export function FileVersions({ file, onChange }: FileVersionsProps) {
  // The file's id is part of the key, so the versions of two files don't share one entry.
  const versions = useCloudQuery(["drive-versions", file.id], () => listFileVersions(file.id));
  const restore = async ({ id }: DriveFileVersion) => {
    if (await versions.act(() => restoreFileVersion(id))) onChange();
  };
  return (
    <section className="drive-box" aria-label={`Versions of ${file.name}`}>
      <SuiteError text={versions.error} />
      <ul>
        {versions.data?.map((version) => (
          <li key={version.id}>
            <span>Version {version.version_no}</span>
            <small>{hintOf(version)}</small>
            {version.status === "clean" && (
              <Button variant="quiet" onClick={() => void versions.act(() => openDriveFile(version.id))}>
                Download
              </Button>
            )}
            {version.state === "old" && version.status === "clean" && hasDriveRole(file.access, "editor") && (
              <Button variant="quiet" onClick={() => void restore(version)}>
                Restore
              </Button>
            )}
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * "current" wins over the status and the time. A pending version shows its status, as in
 * "Uploading (clean)"; the others show when they were uploaded.
 */
function hintOf({ state, status, uploaded_at }: DriveFileVersion): string {
  if (state === "current") return "Current";
  return state === "pending" ? `Uploading (${status})` : formatDateTime(uploaded_at);
}
