export * from "../../lib/drive/records.ts";

import { ACCESS_LEVELS, type Access } from "../../lib/documents/records.ts";
import type {
  DriveFileVersion,
  DriveListing,
  DriveShare,
  DriveUsage,
  DriveView,
  ShareRole,
  TrashedFile,
  Visibility,
} from "../../lib/drive/records.ts";
import { moduleRequest } from "../../services/controlPlane/client.ts";
import {
  describeFile,
  type FileRecord,
  type UploadTicket,
  uploadToTicket,
} from "../../services/controlPlane/files.ts";

/** A file is shared by its `doc_id`. */
export type ShareTarget = { docId: string } | { folderId: string };

/**
 * Compares positions in `ACCESS_LEVELS`, so that list must run from the weakest level to the
 * strongest. A level at index 1 fails where index 2 is required and passes for 1 or 0. A level
 * missing from the list has index -1 and fails against each listed one.
 */
export const hasDriveRole = (level: Access, required: Access): boolean =>
  ACCESS_LEVELS.indexOf(level) >= ACCESS_LEVELS.indexOf(required);

/**
 * The drive calls below share this base path, so their own paths start after "/v1/drive". The
 * fallback sentence carries the status: 500 gives "Drive request failed (500)".
 */
const driveRequest = moduleRequest("/v1/drive", {
  unknown: (status) => `Drive request failed (${status})`,
});
/**
 * Encoding keeps an id within one path segment: "a/b" becomes "a%2Fb" and can't reach another
 * route.
 */
const folderPath = (id: string) => `/folders/${encodeURIComponent(id)}`;
/**
 * `rest` is appended as it is, so callers pass a literal that starts with its own slash, such as
 * "/versions".
 */
const filePath = (id: string, rest = "") => `/files/${encodeURIComponent(id)}${rest}`;
const trashPath = (id: string) => `/trash/${encodeURIComponent(id)}`;

/**
 * A folder takes precedence over the view: with both given, the view is not sent. Null and an
 * empty id both fall back to the view.
 */
export const listDrive = (view: DriveView, folderId: string | null, signal?: AbortSignal) =>
  driveRequest<DriveListing>(folderId ? `?folder_id=${encodeURIComponent(folderId)}` : `?view=${view}`, {
    signal,
  });

export const getDriveUsage = () => driveRequest<DriveUsage>("/usage");

/**
 * A null `parentId` is passed on as a null `parent_id`, for a folder that lies in no other.
 */
export const createFolder = (name: string, parentId: string | null, visibility: Visibility) =>
  driveRequest<unknown>("/folders", { method: "POST", body: { name, parent_id: parentId, visibility } });

/**
 * `read` is the name that the person saw before the change. It goes along with the new one, so the
 * request tells both what is wanted and what it was based on.
 */
export const renameFolder = (id: string, name: string, read?: { name: string }) =>
  driveRequest<unknown>(folderPath(id), { method: "PATCH", body: { name, read } });

export const deleteFolder = (id: string) => driveRequest(folderPath(id), { method: "DELETE" });

interface UploadOptions {
  folderId: string | null;
  visibility: Visibility;
  /** The file that this becomes a new version of; it keeps its name. */
  replaces?: string;
}

/**
 * Works in two steps: a request with the file's description and place gets a ticket, then the
 * content is uploaded to that ticket. If the first request fails, no upload starts.
 */
export async function uploadDriveFile(file: File, options: UploadOptions): Promise<FileRecord> {
  // The name is split off because a new version goes without it, while the rest of the description
  // is sent in both cases.
  const { name, ...content } = describeFile(file);
  const { folderId, visibility, replaces } = options;
  const place = { folder_id: folderId, visibility, replaces: replaces ?? null };
  // With `replaces` set, the first spread is of `undefined` or false and adds no `name` field. For
  // a new file it adds the name, and `replaces` is null.
  const body = { ...(!replaces && { name }), ...content, ...place };
  return uploadToTicket(await driveRequest<UploadTicket>("/files", { method: "POST", body }), file);
}

export const renameDriveFile = (id: string, name: string, read?: { name: string }) =>
  driveRequest<unknown>(filePath(id), { method: "PATCH", body: { name, read } });

/** Puts the file into the trash. */
export const deleteDriveFile = (id: string) => driveRequest(filePath(id), { method: "DELETE" });

/**
 * Answers both the address and its expiry, so a caller can show the end date without working it
 * out from `days`.
 */
export const createDownloadLink = (id: string, days: number) =>
  driveRequest<{ url: string; expires_at: string }>(filePath(id, "/links"), {
    method: "POST",
    body: { days },
  });

export const listFileVersions = async (id: string): Promise<DriveFileVersion[]> =>
  (await driveRequest<{ versions: DriveFileVersion[] }>(filePath(id, "/versions"))).versions;

/**
 * Takes a version's id, not the `doc_id`: versions are addressed under the same "/files" path as
 * files.
 */
export const restoreFileVersion = (versionId: string) =>
  driveRequest<unknown>(filePath(versionId, "/restore"), { method: "POST" });

export const listTrash = async (): Promise<TrashedFile[]> =>
  (await driveRequest<{ files: TrashedFile[] }>("/trash")).files;

/**
 * Uses the id from the trash listing and its own route, apart from the restoring of an old version
 * above.
 */
export const restoreFromTrash = (id: string) =>
  driveRequest<unknown>(`${trashPath(id)}/restore`, { method: "POST" });

export const deleteForever = (id: string) => driveRequest(trashPath(id), { method: "DELETE" });

/**
 * The key that is present tells the two kinds of target apart: `{ docId: "d1" }` becomes `{
 * doc_id: "d1" }`. Listing puts these fields into the query and adding puts them into the body, so
 * both name the target alike.
 */
const targetFields = (target: ShareTarget): Record<string, string> =>
  "docId" in target ? { doc_id: target.docId } : { folder_id: target.folderId };

/**
 * `URLSearchParams` encodes the id, so the fields go in raw; encoding them beforehand would do it
 * twice.
 */
export const listShares = async (target: ShareTarget): Promise<DriveShare[]> =>
  (await driveRequest<{ shares: DriveShare[] }>(`/shares?${new URLSearchParams(targetFields(target))}`))
    .shares;

export const addShare = (target: ShareTarget, email: string, role: ShareRole) =>
  driveRequest<unknown>("/shares", { method: "POST", body: { ...targetFields(target), email, role } });

/**
 * Takes the id of the share itself, so the target isn't needed.
 */
export const removeShare = (id: string) =>
  driveRequest(`/shares/${encodeURIComponent(id)}`, { method: "DELETE" });
