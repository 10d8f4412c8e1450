/** Conversations as the control plane sends them. */

export interface SpacesChannel {
  id: string;
  /** Of a direct message: the names of the others. */
  name: string;
  kind: "public" | "private" | "dm";
  topic: string;
  /** The user has joined. */
  member: boolean;
  unread: number;
  /** The others in a direct message. */
  people: string[];
}

export interface SpacesChannelList {
  channels: SpacesChannel[];
  /** The newest message that the numbers of unread ones know of. */
  latest_id?: number;
}

export interface SpacesSearch {
  /** The newest first. */
  messages: SpacesMessage[];
  /** There are older ones. An older server doesn't say. */
  more?: boolean;
}

export interface SpacesFile {
  id: string;
  name: string;
  size_bytes: number;
  /** Only a "clean" one can be opened. */
  status: string;
}

export interface SpacesMessage {
  /** Rises with time. */
  id: number;
  channel_id: string;
  /** The first message of the thread that it belongs to; null for one of the conversation itself. */
  thread_root_id: number | null;
  author: string;
  author_user_id: string;
  author_kind: "user" | "agent" | "varo" | "system";
  body: string;
  created_at: string;
  edited: boolean;
  deleted: boolean;
  pinned: boolean;
  reply_count: number;
  reactions: { emoji: string; count: number; mine: boolean }[];
  files: SpacesFile[];
  /** "" for a direct message. */
  channel_name: string;
  /** Under which its writer's window sent it. An older server doesn't say. */
  draft_id?: string | null;
}

/** Up to where everything has been fetched. */
export interface SpacesUpdatesCursor {
  latest_id: number;
  changes_latest: number;
}

export interface SpacesUpdates extends SpacesUpdatesCursor {
  messages: SpacesMessage[];
  changed: SpacesMessage[];
  /** There was too much for one answer. */
  more: boolean;
}

export interface NewChannel {
  name: string;
  private: boolean;
  topic?: string;
  member_ids?: string[];
}

export interface SlackImportJob {
  id: string;
  /** "done" and "failed" end it. */
  status: string;
  stats: {
    messages: number;
    channels: number;
    matched_people: number;
    /** Members with an address of the export of which nobody has said that it's theirs. Known at the end. */
    unconfirmed_people?: number;
  };
  error: string | null;
}
