/** What the open page knows of the conversations. */
import type { WorkspacePerson } from "../../../services/controlPlane/people.ts";
import type { SpacesChannel, SpacesMessage } from "../client.ts";

export type Messages = readonly SpacesMessage[];

/** A conversation or a thread, from its end back to where the user has scrolled. */
export interface Feed {
  /** The channel, with "/" and the root for a thread. Also names what the user is writing there. */
  key: string;
  channelId: string;
  rootId: number | null;
  messages: Messages;
  isLoaded: boolean;
  /** There is nothing before the first message. */
  isWhole: boolean;
}

export interface SidePanel {
  title: string;
  kind: "pins" | "search";
  /** Null until they are there. */
  messages: Messages | null;
  /** The search has found older ones as well. */
  more?: boolean;
}

export interface SpacesState {
  /** Null until they are there. */
  channels: readonly SpacesChannel[] | null;
  people: readonly WorkspacePerson[];
  online: ReadonlySet<string>;
  conversation: Feed | null;
  thread: Feed | null;
  side: SidePanel | null;
  /** Who is writing in the open conversation. */
  typing: readonly string[];
  error: string;
}

export const newFeed = (channelId: string, rootId: number | null = null): Feed => ({
  key: rootId === null ? channelId : `${channelId}/${rootId}`,
  channelId,
  rootId,
  messages: [],
  isLoaded: false,
  isWhole: false,
});
