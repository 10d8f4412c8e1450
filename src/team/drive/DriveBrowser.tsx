/*
 * Shows the drive as a listing with tabs, trail, upload and sharing, or a single document in its
 * place. Two places, the folder or view and the open document, decide what is drawn; trash, share
 * dialog and progress are state of this component alone. Changes go through the listing query,
 * whose act runs a step and answers whether it succeeded, and the listing is fetched anew where it
 * may have become stale. The file choosers are hidden inputs that the buttons click through refs.
 */
import { type ChangeEvent, type RefObject, useRef, useState } from "react";
import { askText } from "../../app/controls/askText.ts";
import { Button } from "../../app/controls/Button.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { usePlace } from "../../app/usePlace.ts";
import { waitForFileScan } from "../../services/controlPlane/files.ts";
import { createDoc } from "../documents/client.ts";
import { DocEditor } from "../documents/DocEditor.tsx";
import {
  createFolder,
  DRIVE_VIEWS,
  type DriveFile,
  type DriveListing,
  type DriveView,
  hasDriveRole,
  listDrive,
  type ShareTarget,
  uploadDriveFile,
  type Visibility,
} from "./client.ts";
import { DriveTrash } from "./DriveTrash.tsx";
import { DriveUsageText } from "./DriveUsageText.tsx";
import { documentPlace, drivePlace } from "./places.ts";
import { DriveRows } from "./rows/DriveRows.tsx";
import { ShareDialog } from "./ShareDialog.tsx";
import "./driveBrowser.css";

const SCAN_LOOK_MS = 1000;

export function DriveBrowser() {
  const [{ view, folderId }, setPlace] = usePlace(drivePlace);
  const [showsTrash, setShowsTrash] = useState(false);
  // Shared by the listing and the open document, so whoever switches between them has to clear it.
  const [shareTarget, setShareTarget] = useState<ShareTarget | null>(null);
  const [docId, setDocId] = usePlace(documentPlace);
  const [progress, setProgress] = useState<string | null>(null);
  const newFile = useRef<HTMLInputElement>(null);
  const newVersion = useRef<HTMLInputElement>(null);
  // Remembers which file gets the new version while the chooser is open. Nothing drawn depends on
  // it, so a ref is enough.
  const replaced = useRef<DriveFile>(null);
  // Inside a folder the folder alone is the key, at the top the view is. A change of either
  // fetches another listing.
  const listing = useCloudQuery(["drive", folderId ?? view], (signal) => listDrive(view, folderId, signal));

  // A view without a folder leads to the top of that view; a folder without a view stays in the
  // current one. Trash and share dialog are closed, as they would otherwise cover or outlive what
  // was opened.
  const open = (next: { view?: DriveView; folderId?: string | null }) => {
    setPlace({ view: next.view ?? view, folderId: next.folderId ?? null });
    setShowsTrash(false);
    setShareTarget(null);
  };
  // What is created from "shared" or any other view but "workspace" counts as private.
  const visibility: Visibility = view === "workspace" ? "workspace" : "private";

  // Uploads one file, as a new one or as a version of an existing one, and waits for the scan.
  // Answers whether both went well, which uploadAll needs to decide whether to go on.
  const upload = async (file: File, replaces?: DriveFile) => {
    const isDone = await listing.act(async () => {
      setProgress(`Uploading ${file.name}…`);
      const { id } = await uploadDriveFile(file, {
        folderId,
        visibility,
        ...(replaces && { replaces: replaces.id }),
      });
      setProgress("Checking the file…");
      const { status } = await waitForFileScan(id, { intervalMs: SCAN_LOOK_MS });
      // Thrown inside act, so a file that fails the scan is treated like a failed upload.
      if (status !== "clean") throw new Error(`${file.name} didn't pass the malware scan.`);
    });
    // Cleared after a failure too, because the upload button stays disabled as long as there is a
    // progress text.
    setProgress(null);
    // The failure may have come after the file had arrived, for instance in the scan, so the
    // listing can be out of date.
    if (!isDone) await listing.reload();
    return isDone;
  };
  /** The first that fails says why; the others would hide it. */
  const uploadAll = async (files: readonly File[]) => {
    // One after the other, since they share one progress text. If the second of three fails, the
    // first stays uploaded and the third isn't tried.
    for (const file of files) if (!(await upload(file))) return;
  };
  const addFolder = () =>
    askText("Folder name", "", {
      of: `new folder in ${folderId ?? visibility}`,
      // An empty name creates nothing.
      send: async (name) => name && (await createFolder(name, folderId, visibility).then(listing.reload)),
    });
  // The new document is opened at once: its id becomes the place, and the editor takes over from
  // the listing.
  const addDoc = () =>
    listing.act(async () => setDocId((await createDoc("Untitled", { folderId, visibility })).id));

  // This return has to stay below all hooks, since React needs the same ones in each drawing,
  // whether a document is open or not.
  if (docId)
    return (
      <div className="drive needs-room">
        {shareTarget && <ShareDialog target={shareTarget} onClose={() => setShareTarget(null)} />}
        <DocEditor
          key={docId}
          id={docId}
          onShare={() => setShareTarget({ docId })}
          onClose={() => {
            setDocId(null);
            // The dialog would otherwise show up again above the listing, still for the document
            // just closed.
            setShareTarget(null);
            void listing.reload();
          }}
        />
      </div>
    );
  return (
    <div className="drive">
      <nav className="drive-nav suite-tabs" aria-label="Drive">
        {DRIVE_VIEWS.map(([id, label]) => (
          <button
            key={id}
            type="button"
            aria-pressed={id === view && !folderId && !showsTrash}
            onClick={() => {
              open({ view: id });
              // Choosing the view that is already open leaves the query's key as it was, so
              // nothing would be fetched without this. The values compared are those from before
              // the click.
              if (id === view && !folderId) void listing.reload();
            }}
          >
            {label}
          </button>
        ))}
        <button type="button" aria-pressed={showsTrash} onClick={() => setShowsTrash(!showsTrash)}>
          <Icon name="trash" size={13} />
          Trash
        </button>
        <DriveUsageText listing={listing.data} />
        {!showsTrash && mayCreate(view, folderId, listing.data) && (
          <span className="drive-new">
            <Button icon="plus" onClick={() => void addDoc()}>
              Doc
            </Button>
            <Button icon="plus" onClick={() => void addFolder()}>
              Folder
            </Button>
            <Button icon="arrow-up" disabled={progress !== null} onClick={() => newFile.current?.click()}>
              Upload
            </Button>
          </span>
        )}
      </nav>
      <FileChooser input={newFile} isForSeveral onChoose={(files) => void uploadAll(files)} />
      <FileChooser
        input={newVersion}
        onChoose={([file]) => void (file && upload(file, replaced.current ?? undefined))}
      />
      {showsTrash ? (
        <DriveTrash onChanged={() => void listing.reload()} />
      ) : (
        <>
          <Trail view={view} path={listing.data?.path ?? []} onOpen={(id) => open({ folderId: id })} />
          <SuiteError text={listing.error} />
          {progress && (
            <p className="drive-hint" role="status">
              {progress}
            </p>
          )}
          {shareTarget && <ShareDialog target={shareTarget} onClose={() => setShareTarget(null)} />}
          {listing.data && (
            <DriveRows
              key={folderId ?? view}
              listing={listing.data}
              emptyText={
                view === "shared" && !folderId
                  ? "Nothing has been shared with you yet."
                  : "No files here yet."
              }
              act={listing.act}
              onOpenFolder={(id) => open({ folderId: id })}
              onOpenDoc={setDocId}
              onShare={setShareTarget}
              onNewVersion={(file) => {
                // Has to be set before the chooser opens: its choice arrives later and reads the
                // file from here.
                replaced.current = file;
                newVersion.current?.click();
              }}
            />
          )}
        </>
      )}
    </div>
  );
}

/**
 * Decides whether the buttons for new things are shown. In a folder the role there counts, and
 * until the listing has told it, the person is taken for a viewer. At the top, everything but
 * "shared" allows it.
 */
function mayCreate(view: DriveView, folderId: string | null, listing: DriveListing | undefined): boolean {
  return folderId ? hasDriveRole(listing?.folder?.access ?? "viewer", "editor") : view !== "shared";
}

interface TrailProps {
  view: DriveView;
  path: DriveListing["path"];
  /**
   * Null leads back to the top of the view.
   */
  onOpen(folderId: string | null): void;
}

/**
 * The way from the view down to the open folder, each step a button. At the top the path is empty
 * and nothing is drawn.
 */
function Trail({ view, path, onOpen }: TrailProps) {
  if (path.length === 0) return null;
  const [, viewName] = DRIVE_VIEWS.find(([id]) => id === view) ?? [];
  return (
    <p className="drive-trail">
      <button type="button" onClick={() => onOpen(null)}>
        {viewName}
      </button>
      {path.map(({ id, name }) => (
        <span key={id}>
          {" / "}
          <button type="button" onClick={() => onOpen(id)}>
            {name}
          </button>
        </span>
      ))}
    </p>
  );
}

interface FileChooserProps {
  /**
   * The input is hidden, so the parent opens the chooser by clicking it through this ref.
   */
  input: RefObject<HTMLInputElement | null>;
  isForSeveral?: boolean;
  onChoose(files: readonly File[]): void;
}

function FileChooser({ input, isForSeveral, onChoose }: FileChooserProps) {
  const choose = ({ target }: ChangeEvent<HTMLInputElement>) => {
    // Copied into an array first, because clearing the input below also empties its list of files.
    const files = [...(target.files ?? [])];
    // The same file can be chosen again.
    target.value = "";
    onChoose(files);
  };
  return <input ref={input} type="file" hidden multiple={isForSeveral} onChange={choose} />;
}
