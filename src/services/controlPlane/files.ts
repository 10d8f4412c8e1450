/**
 * Files in the cloud: registered, posted to the storage address that the registration hands out, completed,
 * and used once the malware scan has passed them.
 */
import type { PreviewSize } from "../../lib/filePreviews.ts";
import { wait } from "../../lib/wait.ts";
import { controlPlaneToken } from "../account.ts";
import { CloudError, type CloudRequest, moduleRequest } from "./client.ts";

export interface FileRecord {
  id: string;
  name: string;
  size_bytes: number;
  content_type: string;
  /** The module that owns it: "spaces", "drive", "design". */
  module: string;
  visibility: "private" | "workspace";
  /** Only a "clean" file may be used; any word but "pending" and "scanning" ends the scan. */
  status: string;
}

/** Answer to a registration. */
export interface UploadTicket {
  file: Pick<FileRecord, "id">;
  /** The fields are sent in their order, the file last. */
  upload: { url: string; fields: Record<string, string> };
}

export interface UploadOptions {
  module: string;
  /** Default: the file's own name. */
  name?: string;
  visibility?: FileRecord["visibility"];
}

const request = moduleRequest("", { unknown: (status) => `request failed (${status})` });

export async function filesApiRequest<T = void>(path: string, init?: CloudRequest): Promise<T> {
  if (!controlPlaneToken()) throw new Error("Sign in to upload files.");
  return request<T>(path, init);
}

/** What every registration says of a file. */
export const describeFile = (file: File, name = file.name) => ({
  name: name || "file",
  size_bytes: file.size,
  content_type: file.type || "application/octet-stream",
});

/** The stored file, as a rule before its scan has ended. */
export async function uploadFile(file: File, options: UploadOptions): Promise<FileRecord> {
  const { name, module, visibility = "private" } = options;
  const body = { ...describeFile(file, name), module, visibility };
  return uploadToTicket(await filesApiRequest<UploadTicket>("/v1/files", { method: "POST", body }), file);
}

/** Modules that register files themselves also complete them their own way. */
export async function uploadToTicket<T = FileRecord>(
  { file: { id }, upload }: UploadTicket,
  file: File,
  complete: (id: string) => Promise<T> = completeFile,
): Promise<T> {
  const body = new FormData();
  for (const [name, value] of Object.entries(upload.fields)) body.append(name, value);
  body.append("file", file);
  // The address carries its own secret; the account's token is none of the storage's business.
  try {
    const reply = await fetch(upload.url, { method: "POST", body });
    if (!reply.ok) throw new CloudError(`Upload failed (${reply.status}).`, reply.status);
  } catch (error) {
    if (error instanceof CloudError) throw error;
    // The file may have arrived, and only the answer got lost.
    return complete(id).catch(() => {
      throw error;
    });
  }
  return complete(id);
}

const filePath = (id: string) => `/v1/files/${encodeURIComponent(id)}`;

const completeFile = <T>(id: string): Promise<T> =>
  filesApiRequest(`${filePath(id)}/complete`, { method: "POST" });

export const getFileRecord = (id: string): Promise<FileRecord> => filesApiRequest(filePath(id));

/** Serves images, players and the system's browser without a sign-in. */
export const getFileDownloadUrl = async (id: string): Promise<string> =>
  (await filesApiRequest<{ url: string }>(`${filePath(id)}/download`)).url;

/** Where a picture can be loaded no larger than that, from its own download address. */
export function previewUrl(fileUrl: string, size: PreviewSize): string {
  const url = new URL(fileUrl);
  url.searchParams.set("preview", size);
  return url.href;
}

const isBeingScanned = ({ status }: FileRecord) => status === "pending" || status === "scanning";

/** The record when its scan has ended, or as it stands when that takes too long or nobody waits any more. */
export async function waitForFileScan(
  id: string,
  options: { intervalMs?: number; timeoutMs?: number; signal?: AbortSignal } = {},
): Promise<FileRecord> {
  const { intervalMs = 3000, timeoutMs = 600_000, signal } = options;
  const deadline = Date.now() + timeoutMs;
  for (;;) {
    const record = await getFileRecord(id);
    if (!isBeingScanned(record) || Date.now() > deadline || !(await wait(intervalMs, signal))) return record;
  }
}
