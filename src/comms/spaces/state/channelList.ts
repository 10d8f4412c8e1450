/**
 * The conversations with what is unread in them. The server counts only when the list is loaded: where hundreds of
 * people are told of each message, loading it for every one would keep the server from all else.
 */
import type { State } from "../../../lib/createState.ts";
import { loadChannelList, markChannelRead, type SpacesChannel, type SpacesMessage } from "../client.ts";
import type { SpacesState } from "./spacesState.ts";

/** Whoever reads along says so now and then, not at each message. */
const TELL_EVERY_MS = 3000;

export function createChannelList({ get, set }: State<SpacesState>, me: () => string) {
  let loaded: readonly SpacesChannel[] = [];
  /** Newer than the loaded list. */
  const later = new Map<number, Pick<SpacesMessage, "id" | "channel_id" | "author_user_id" | "deleted">>();
  /** Up to which message each conversation was read since the list was loaded. */
  const read = new Map<string, number>();
  /** An older server doesn't say. */
  let newestListed: number | undefined;
  let latestTurn = 0;

  const show = () => {
    const counts = new Map<string, number>();
    for (const { id, channel_id, author_user_id, deleted } of later.values())
      if (!deleted && author_user_id !== me() && id > (read.get(channel_id) ?? 0))
        counts.set(channel_id, (counts.get(channel_id) ?? 0) + 1);
    set({
      channels: loaded.map((channel) => {
        const more = channel.member ? (counts.get(channel.id) ?? 0) : 0;
        return more ? { ...channel, unread: channel.unread + more } : channel;
      }),
    });
  };

  const reload = async () => {
    const turn = ++latestTurn;
    // The control plane first hears what was read: the list would else count it as unread.
    await tell();
    const { channels, latest_id } = await loadChannelList();
    if (turn !== latestTurn) return;
    loaded = channels;
    newestListed = latest_id;
    for (const id of [...later.keys()]) if (id <= (latest_id ?? Number.POSITIVE_INFINITY)) later.delete(id);
    show();
  };

  const hasUnread = (channelId: string) =>
    get().channels?.some(({ id, unread }) => id === channelId && unread > 0) ?? false;
  const setRead = (channelId: string, lastId: number) => {
    read.set(channelId, Math.max(lastId, read.get(channelId) ?? 0));
    loaded = loaded.map((channel) => (channel.id === channelId ? { ...channel, unread: 0 } : channel));
    show();
  };

  /** Read here, but the server doesn't know yet. */
  const untold = new Map<string, number>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let told = Promise.resolve();
  const tellNow = async () => {
    const read = [...untold];
    untold.clear();
    for (const [channelId, lastId] of read) await markChannelRead(channelId, lastId).catch(() => {});
  };
  const tell = () => {
    told = told.then(tellNow);
    return told;
  };
  const tellSoon = () => {
    if (timer) return;
    void tell();
    timer = setTimeout(
      () => {
        timer = undefined;
        if (untold.size > 0) tellSoon();
      },
      TELL_EVERY_MS * (1 + Math.random()),
    );
  };

  return {
    reload,
    /** Answers false where the list has to be loaded again. */
    count(messages: readonly SpacesMessage[]): boolean {
      const listed = newestListed;
      if (listed === undefined) return false;
      const fresh = messages.filter(({ id }) => id > listed);
      for (const { id, channel_id, author_user_id, deleted } of fresh)
        later.set(id, { id, channel_id, author_user_id, deleted });
      if (fresh.length > 0) show();
      return fresh.every(({ channel_id }) => loaded.some(({ id }) => id === channel_id));
    },
    /** Nobody has to read any more what its writer took back. */
    change(messages: readonly SpacesMessage[]) {
      for (const { id, deleted } of messages) {
        const known = later.get(id);
        if (known) later.set(id, { ...known, deleted });
      }
      show();
    },
    /** Whether this message, which somebody has written, never came here. */
    isMissed: (id: number | null) =>
      id !== null && newestListed !== undefined && id > newestListed && !later.has(id),
    /** Marks the conversation as read up to this message, or to a newer one that is known. */
    markRead(channelId: string, messageId: number) {
      if (!hasUnread(channelId)) return;
      const here = [...later.values()].filter((one) => one.channel_id === channelId).map(({ id }) => id);
      const lastId = Math.max(messageId, newestListed ?? 0, ...here);
      setRead(channelId, lastId);
      untold.set(channelId, lastId);
      tellSoon();
    },
    /** The same person has read in another window. Answers false where the list has to be loaded again. */
    wasRead(channelId: string, lastId: number): boolean {
      if (!hasUnread(channelId)) return true;
      if (newestListed === undefined || lastId < newestListed) return false;
      setRead(channelId, lastId);
      return true;
    },
    close() {
      clearTimeout(timer);
      void tell();
    },
  };
}
