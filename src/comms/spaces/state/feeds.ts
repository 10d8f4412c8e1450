/** The messages of what is open: fetched page by page, and changed with what others do. */
import type { State } from "../../../lib/createState.ts";
import { listChannelMessages } from "../client.ts";
import { applyMessageChanges, mergeMessagesById, withNewestPage } from "./messageLists.ts";
import type { Feed, Messages, SpacesState } from "./spacesState.ts";

/**
 * loadFeed and loadOlder get a feed as it was when they were called, but write through changeFeed,
 * which hands them the current one. Messages that arrive during a request are therefore kept.
 */
export function createFeeds({ set }: State<SpacesState>) {
  /** Changes a feed wherever it is open now; whatever arrives for another one is dropped. */
  const changeFeed = (key: string, change: (feed: Feed) => Partial<Feed>) =>
    set(({ conversation, thread }) => ({
      conversation: conversation?.key === key ? { ...conversation, ...change(conversation) } : conversation,
      thread: thread?.key === key ? { ...thread, ...change(thread) } : thread,
    }));
  const addMessages = (key: string, added: Messages) =>
    changeFeed(key, ({ messages }) => ({ messages: mergeMessagesById(messages, added) }));

  const loadFeed = async ({ key, channelId, rootId }: Feed) => {
    const page = await listChannelMessages(channelId, { thread_id: rootId ?? undefined });
    // If the list ends at message 40 and the page begins at 50, the page replaces it, as the gap
    // could not be seen later. If the list ends at 55, both are merged and the list's own copies
    // win. Only an empty page proves the feed whole here; after a short one, loadOlder finds out.
    changeFeed(key, ({ messages }) => ({
      messages: withNewestPage(messages, page),
      isLoaded: true,
      isWhole: page.length === 0,
    }));
  };

  const applyChanges = (changed: Messages) =>
    set(({ conversation, thread, side }) => {
      // Hands back the very same object when no message in it changed, or when its messages are
      // still null, so that open lists aren't drawn again for nothing.
      const update = <T extends { messages: Messages | null }>(list: T | null): T | null => {
        const messages = list?.messages && applyMessageChanges(list.messages, changed);
        return messages && messages !== list.messages ? { ...list, messages } : list;
      };
      const changedSide = update(side);
      // A changed list of pins drops what is no longer pinned, while search results keep their
      // messages. A newly pinned message isn't added, because changes only replace messages
      // already listed.
      const isPins = changedSide?.kind === "pins" && changedSide !== side;
      return {
        conversation: update(conversation),
        thread: update(thread),
        side: isPins
          ? { ...changedSide, messages: changedSide.messages?.filter(({ pinned }) => pinned) ?? null }
          : changedSide,
      };
    });

  return {
    addMessages,
    loadFeed,
    applyChanges,
    async loadOlder({ key, channelId, rootId, messages }: Feed) {
      // A thread begins with what it replies to, however many replies lie between.
      const [first] = rootId === null ? messages : messages.slice(1);
      // In a thread holding messages 5, 90 and 91, where 5 is the root, this asks for what lies
      // before 90; asking before 5 would miss the replies between. With nothing to count back
      // from, no request is made and the empty page marks the feed as whole.
      const page = first
        ? await listChannelMessages(channelId, { thread_id: rootId ?? undefined, before_id: first.id })
        : [];
      addMessages(key, page);
      if (page.length === 0) changeFeed(key, () => ({ isWhole: true }));
    },
  };
}
