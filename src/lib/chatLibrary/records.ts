export const LIBRARY_KINDS = ["persona", "prompt", "stack"] as const;
export type LibraryKind = (typeof LIBRARY_KINDS)[number];

export interface LibraryItem {
  id: string;
  kind: LibraryKind;
  name: string;
  /** A persona's instructions, a prompt with its {{fields}}, or what a stack is about. */
  body: string;
  data: {
    /** Personas: the model that answers for them; empty means the chat's. */
    model?: string;
    /** Personas: knowledge that they always search. */
    stacks?: string[];
    /** Stacks: personal details are removed before a document is stored. */
    pii_scrub?: boolean;
  };
  shared: boolean;
  mine: boolean;
  can_edit: boolean;
  documents?: number;
  variables?: string[];
}
export type LibraryItemFields = Pick<LibraryItem, "name" | "body" | "data" | "shared">;

export interface StackDocument {
  key: string;
  title: string;
  url?: string;
  chunks: number;
}

export interface AddedDocument {
  /** Personal details that were removed first. */
  redacted: number;
}
