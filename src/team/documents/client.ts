export * from "../../lib/documents/records.ts";

import type { ItemComment } from "../../lib/comments.ts";
import type { DocRecord, DocVersion } from "../../lib/documents/records.ts";
import { moduleRequest } from "../../services/controlPlane/client.ts";

export interface DocThread {
  comments: ItemComment[];
  /**
   * Comes with the comments from the service. DocComments offers replying and resolving only when
   * it is true.
   */
  can_comment: boolean;
}

/**
 * Each pair holds the word sent to the service and the label the user sees. `as const` keeps the
 * words literal; without it DocAssistAction would be just `string`.
 */
export const DOC_ASSIST_ACTIONS = [
  ["improve", "Improve writing"],
  ["fix", "Fix spelling & grammar"],
  ["shorten", "Make shorter"],
  ["summarize", "Summarize"],
  ["continue", "Continue writing"],
] as const;
export type DocAssistAction = (typeof DOC_ASSIST_ACTIONS)[number][0];

/**
 * The paths given to it are relative to /v1/docs, so creating a document uses an empty path.
 */
export const docsRequest = moduleRequest("/v1/docs", {
  always: { 401: "Sign in again to open your documents." },
  // A status of 500 reads "Document request failed (500)".
  unknown: (status) => `Document request failed (${status})`,
});

/**
 * Encodes the id only: "a/b" with "/versions" gives "/a%2Fb/versions". Whatever goes into `rest`
 * has to be encoded by the caller, as commentPath does.
 */
export const docPath = (id: string, rest = "") => `/${encodeURIComponent(id)}${rest}`;

interface NewDocOptions {
  folderId?: string | null;
  visibility?: "private" | "workspace";
}

/**
 * Without options the document is private and belongs to no folder, which is sent as an explicit
 * null.
 */
export const createDoc = (title: string, { folderId = null, visibility = "private" }: NewDocOptions = {}) =>
  docsRequest<DocRecord>("", { method: "POST", body: { title, folder_id: folderId, visibility } });

export const deleteDoc = (id: string) => docsRequest(docPath(id), { method: "DELETE" });

/**
 * `read` is the title the change started from. The editor passes it on; a caller with nothing to
 * compare may leave it out.
 */
export const renameDoc = (id: string, title: string, read?: { title: string }) =>
  docsRequest<DocRecord>(docPath(id), { method: "PATCH", body: { title, read } });

export const listDocVersions = async (id: string): Promise<DocVersion[]> =>
  (await docsRequest<{ versions: DocVersion[] }>(docPath(id, "/versions"))).versions;

/** Undefined when nothing has changed since the last version. */
export const saveDocVersion = async (id: string, note = ""): Promise<number | undefined> =>
  (await docsRequest<{ version?: number }>(docPath(id, "/versions"), { method: "POST", body: { note } }))
    .version;

export const getDocVersion = (id: string, version: number) =>
  docsRequest<DocVersion & { text: string }>(docPath(id, `/versions/${version}`));

export const listDocComments = (id: string) => docsRequest<DocThread>(docPath(id, "/comments"));

/**
 * A comment on a passage gives a quote and no parent; a reply gives the parent's id and no quote.
 * With neither it is about the whole document.
 */
export const addDocComment = (
  id: string,
  body: string,
  { quote = "", parentId = null }: { quote?: string; parentId?: string | null } = {},
) =>
  docsRequest<unknown>(docPath(id, "/comments"), {
    method: "POST",
    body: { body, quote, parent_id: parentId },
  });

const commentPath = (id: string, commentId: string) =>
  docPath(id, `/comments/${encodeURIComponent(commentId)}`);

export const resolveDocComment = (id: string, commentId: string, resolved: boolean) =>
  docsRequest<unknown>(`${commentPath(id, commentId)}/resolve`, { method: "POST", body: { resolved } });

/**
 * `withAnswers` travels in the query, as "?answers=true" or "?answers=false".
 */
export const deleteDocComment = (id: string, commentId: string, withAnswers: boolean) =>
  docsRequest(`${commentPath(id, commentId)}?answers=${withAnswers}`, { method: "DELETE" });

export const exportDoc = (id: string, format: "md") =>
  docsRequest<string>(docPath(id, `/export?format=${format}`), { answersText: true });

/**
 * Answers the proposed text and leaves the document alone; putting it in is up to the caller.
 */
export const assistDoc = async (id: string, action: DocAssistAction, text: string, instruction = "") =>
  (
    await docsRequest<{ text: string }>(docPath(id, "/assist"), {
      method: "POST",
      body: { action, text, instruction },
    })
  ).text;
