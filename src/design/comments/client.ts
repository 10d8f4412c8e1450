/*
 * Reads and changes the comments of a board or flow through `designRequest`, with one path builder
 * behind all four calls.
 */
import type { ItemComment } from "../../lib/comments.ts";
import { designRequest } from "../client.ts";

/** What can be commented on. */
export type CommentedKind = "boards" | "flows";

/** Where the next comment will stand. */
export interface CommentPin {
  /**
   * Tells the user what the pin is on; `NewComment` leaves it out.
   */
  label: string;
  /** Id of a layer or node. */
  anchor?: string;
  x?: number;
  y?: number;
}

/**
 * The id is encoded so that it stays one path segment: "a/b" becomes "a%2Fb".
 */
const pathOf = (kind: CommentedKind, id: string) => `/${kind}/${encodeURIComponent(id)}/comments`;

export const listComments = async (kind: CommentedKind, id: string) =>
  (await designRequest<{ comments: ItemComment[] }>(pathOf(kind, id))).comments;

/**
 * A new thread carries its place, if it has one; an answer carries the id of the thread's first
 * comment instead.
 */
type NewComment = { body: string } & (Omit<CommentPin, "label"> | { parent_id: string });

export const postComment = (kind: CommentedKind, id: string, body: NewComment) =>
  designRequest(pathOf(kind, id), { method: "POST", body });

export const resolveComment = (kind: CommentedKind, id: string, comment: string, resolved: boolean) =>
  designRequest(`${pathOf(kind, id)}/${comment}/resolve`, { method: "POST", body: { resolved } });

export const deleteComment = (kind: CommentedKind, id: string, comment: string, withAnswers: boolean) =>
  designRequest(`${pathOf(kind, id)}/${comment}?answers=${withAnswers}`, { method: "DELETE" });
