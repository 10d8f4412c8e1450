/*
 * Describes what the file area lists, counts and shares, as plain data beside one table of views.
 * A listing holds folders, documents and files in lists of their own, and each entry carries its
 * own `access`, on the scale that documents use.
 */
import type { Access } from "../documents/records.ts";

export const DRIVE_VIEWS = [
  ["mine", "My files"],
  ["workspace", "Workspace"],
  ["shared", "Shared with me"],
] as const;
/**
 * The first of each pair, so a new row above widens this type as well: now "mine", "workspace" or
 * "shared".
 */
export type DriveView = (typeof DRIVE_VIEWS)[number][0];

export type Visibility = "private" | "workspace";

export interface DriveFolder {
  id: string;
  name: string;
  access: Access;
  visibility: Visibility;
}

export interface DriveDoc {
  id: string;
  title: string;
  access: Access;
  updated_at?: string | null;
}

export interface DriveFile {
  /** Of the current version. */
  id: string;
  /** Of the file itself, the same for all versions: what shares name. */
  doc_id: string;
  name: string;
  size_bytes: number;
  version_no: number;
  status: string;
  access: Access;
}

export interface DriveListing {
  /** Absent at the top of a view. */
  folder?: { access: Access };
  path: { id: string; name: string }[];
  folders: DriveFolder[];
  docs: DriveDoc[];
  files: DriveFile[];
}

export interface DriveUsage {
  /** With the trash. */
  used_bytes: number;
  quota_bytes: number;
  trash_bytes?: number;
}

export interface TrashedFile {
  id: string;
  name: string;
  size_bytes: number;
  days_left: number;
}

export interface DriveFileVersion {
  id: string;
  version_no: number;
  state: "current" | "pending" | "old";
  status: string;
  uploaded_at?: string | null;
}

/**
 * Leaves "viewer" and "editor". A level added to `ACCESS_LEVELS` becomes a role here by itself.
 */
export type ShareRole = Exclude<Access, "owner">;
export interface DriveShare {
  id: string;
  email: string;
  name?: string | null;
  role: ShareRole;
}
