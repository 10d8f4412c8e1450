/** What a person may do with a document, file or folder, from the least to the most. */
export const ACCESS_LEVELS = ["viewer", "editor", "owner"] as const;
export type Access = (typeof ACCESS_LEVELS)[number];

export interface DocUpdate {
  /** Rises with each update of the document. */
  seq: number;
  /** Binary, as Base64. */
  update: string;
}

export interface DocRecord {
  id: string;
  title: string;
  access: Access;
  /** All updates up to `state_seq` in one. */
  state?: string | null;
  state_seq?: number;
  updates?: DocUpdate[];
}

export interface DocNews {
  updates: DocUpdate[];
  title?: string;
  access?: Access;
  /** The updates in between are gone: `state` holds them. */
  reset?: true;
  state?: string | null;
  state_seq?: number;
}

export interface DocVersion {
  version: number;
  note: string;
  author?: string | null;
  created_at?: string | null;
}
