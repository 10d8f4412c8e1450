/** A comment on a document, board or flow, as the control plane tells it. */
export interface ItemComment {
  id: string;
  /** Null for the first comment of a thread; replies are one level deep. */
  parent_id: string | null;
  body: string;
  author: string | null;
  /** The passage that it is about; empty for none. */
  quote: string;
  /** The layer or node that it is about. */
  anchor: string | null;
  /** The spot that it is about. */
  x: number | null;
  y: number | null;
  created_at?: string;
  resolved: boolean;
  /** The comment's words are gone; it only holds what others have answered. */
  is_deleted?: boolean;
}
