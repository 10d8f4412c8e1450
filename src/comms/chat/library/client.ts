/** The cloud's library of personas, prompts and knowledge stacks. */
export * from "../../../lib/chatLibrary/records.ts";

import type {
  AddedDocument,
  LibraryItem,
  LibraryItemFields,
  LibraryKind,
  StackDocument,
} from "../../../lib/chatLibrary/records.ts";
import { controlPlaneToken } from "../../../services/account.ts";
import { type CloudRequest, cloudRequest } from "../../../services/controlPlane/client.ts";
import type { KnowledgeHit } from "../records/chatRecord.ts";

const PATH = "/v1/chat-library";
const MAX_QUERY = 2000;
const MAX_HITS = 6;

/**
 * Every call to the library passes through here, so the sign-in check stands in one place. Without
 * a token the promise rejects before anything is sent. `errorText` comes after the spread of
 * `request`, so a caller's own one would be replaced and refusals read alike throughout.
 */
export async function chatLibraryRequest<T = void>(path: string, request: CloudRequest = {}): Promise<T> {
  if (!controlPlaneToken()) throw new Error("Sign in to use your library.");
  return cloudRequest<T>(PATH + path, { ...request, errorText: refusalText });
}

/**
 * A list as `detail` becomes one general sentence, since it holds no single text to show. A
 * non-empty string is shown with its first letter raised. Anything else falls back to the status:
 * 500 without a detail gives "Request failed (500)."
 */
function refusalText(status: number, _body: string, detail: unknown): string {
  if (Array.isArray(detail)) return "Check the fields and try again.";
  const text = typeof detail === "string" && detail ? detail : `request failed (${status}).`;
  return text.charAt(0).toUpperCase() + text.slice(1);
}

export const listLibraryItems = async (): Promise<LibraryItem[]> =>
  (await chatLibraryRequest<{ items: LibraryItem[] }>("")).items;
export const createLibraryItem = (kind: LibraryKind, fields: LibraryItemFields): Promise<void> =>
  chatLibraryRequest("", { method: "POST", body: { kind, ...fields } });
/**
 * `read` travels under its own key in the body, so its values don't mix with the new ones spread
 * beside it.
 */
export const updateLibraryItem = (
  id: string,
  fields: LibraryItemFields,
  read: LibraryItemFields,
): Promise<void> => chatLibraryRequest(`/${id}`, { method: "PATCH", body: { ...fields, read } });
export const deleteLibraryItem = (id: string): Promise<void> =>
  chatLibraryRequest(`/${id}`, { method: "DELETE" });

export const listStackDocuments = async (stack: string): Promise<StackDocument[]> =>
  (await chatLibraryRequest<{ documents: StackDocument[] }>(`/${stack}/docs`)).documents;
export const addStackDocument = (
  stack: string,
  document: { title: string; text: string; url?: string },
): Promise<AddedDocument> => chatLibraryRequest(`/${stack}/docs`, { method: "POST", body: document });
/**
 * The key is encoded because a slash or question mark in it would otherwise change the path.
 */
export const removeStackDocument = (stack: string, key: string): Promise<void> =>
  chatLibraryRequest(`/${stack}/docs/${encodeURIComponent(key)}`, { method: "DELETE" });

export function uploadStackFile(stack: string, file: File, key?: string): Promise<AddedDocument> {
  const body = new FormData();
  body.append("file", file);
  // Left out when there is no key: FormData would turn undefined into the text "undefined".
  if (key) body.append("key", key);
  return chatLibraryRequest(`/${stack}/files`, { method: "POST", body });
}

export async function queryKnowledge(stacks: string[], query: string): Promise<KnowledgeHit[]> {
  // A prompt of 5000 characters is searched by its first 2000.
  const body = { stacks, query: query.slice(0, MAX_QUERY), limit: MAX_HITS };
  const { hits } = await chatLibraryRequest<{ hits: KnowledgeHit[] }>("/query", { method: "POST", body });
  // Copies just the fields of a KnowledgeHit, so that whatever else the reply carries doesn't end
  // up in the records that keep these hits.
  return hits.map(({ n, title, stack, url, text }) => ({ n, title, stack, url, text }));
}
