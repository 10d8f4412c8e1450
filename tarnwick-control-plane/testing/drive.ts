/*
 * Puts content into the control plane the way a client does. For a file, `uploadToDrive` announces
 * size and type, and passes the ticket it gets to `sendFile`, which posts the bytes, reports them
 * complete and polls until the check is over. Only then is the drive listed to find the finished
 * file. `updateWith` stands apart and needs no server.
 */
import * as Y from "yjs";
import type { UploadTicket } from "../files/fileStore.ts";
import type { TestAccount } from "./testControlPlane.ts";

/** What an editor sends when somebody writes the text into a new document. */
export function updateWith(text: string): string {
  const doc = new Y.Doc();
  doc.getText("body").insert(0, text);
  // Holds the whole state of the fresh document, so it can be applied without any earlier update.
  return Buffer.from(Y.encodeStateAsUpdate(doc)).toString("base64");
}

export interface DriveFile {
  id: string;
  doc_id: string;
  name: string;
  version_no: number;
  status: string;
}

/** Sends what was announced, and waits for the end of the check. */
export async function sendFile(
  who: Pick<TestAccount, "json">,
  { file, upload }: UploadTicket,
  content: string,
): Promise<void> {
  const form = new FormData();
  for (const [name, value] of Object.entries(upload.fields)) form.append(name, value);
  form.append("file", new File([content], "a"));
  await fetch(upload.url, { method: "POST", body: form });
  await who.json(`/v1/files/${file.id}/complete`, undefined, "POST");
  for (;;) {
    const { status } = await who.json<{ status: string }>(`/v1/files/${file.id}`);
    // Any other status ends the wait, a refusal included, so returning doesn't mean that the file
    // was accepted.
    if (status !== "scanning") return;
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
}

/** By the way that the application takes. */
export async function uploadToDrive(
  who: Pick<TestAccount, "json">,
  options: { name?: string; folder_id?: string; visibility?: string; replaces?: string },
  content: string,
): Promise<DriveFile> {
  const ticket = await who.json<UploadTicket>("/v1/drive/files", {
    size_bytes: Buffer.byteLength(content),
    content_type: "text/plain",
    ...options,
  });
  await sendFile(who, ticket, content);
  const { file } = ticket;
  const place = options.folder_id
    ? `folder_id=${options.folder_id}`
    : `view=${options.visibility === "workspace" ? "workspace" : "mine"}`;
  const { files } = await who.json<{ files: DriveFile[] }>(`/v1/drive?${place}`);
  // A file that the listing lacks is answered as it was announced, with an empty `doc_id` and
  // version 0.
  return files.find(({ id }) => id === file.id) ?? { ...file, doc_id: "", version_no: 0 };
}
