/** The open page's conversations: what it shows, what the user does, and what arrives from others meanwhile. */
import { showError, showUndo } from "../../../app/notices/notices.ts";
import { createState } from "../../../lib/createState.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import { SERVER_AWAY } from "../../../lib/serverAway.ts";
import { listPeople } from "../../../services/controlPlane/people.ts";
import {
  createChannel,
  deleteSpacesMessage,
  joinChannel,
  type NewChannel,
  openDirectMessage,
  postChannelMessage,
  restoreSpacesMessage,
  type SpacesMessage,
  type SpacesUpdates,
  setMessagePinned,
  toggleReaction,
} from "../client.ts";
import { channelPlace } from "../places.ts";
import { createChannelList } from "./channelList.ts";
import { createFeeds } from "./feeds.ts";
import { connectSpacesLive, type SpacesLiveEvent } from "./live.ts";
import { createSidePanel } from "./sidePanel.ts";
import { type Feed, newFeed, type SpacesState } from "./spacesState.ts";
import { createTypingTracker } from "./typing.ts";
import { createUpdatesPoller, spreadMs } from "./updates.ts";

export type Spaces = ReturnType<typeof openSpaces>;

/**
 * The tracker drops a name after 6000 ms, but only when asked, so a name can stay on the screen
 * for up to about 7500 ms after the last sign of typing.
 */
const TYPING_CHECK_MS = 1500;
/** The list of conversations, in answers of the usual size. */
const LIST_COST = 5;

/** Lives as long as the page; `close` ends the connection and all timers. */
export function openSpaces() {
  const state = createState<SpacesState>({
    channels: null,
    people: [],
    online: new Set(),
    conversation: null,
    thread: null,
    side: null,
    typing: [],
    error: "",
  });
  const { get, set } = state;
  const { addMessages, loadFeed, applyChanges, loadOlder } = createFeeds(state);
  const tracker = createTypingTracker();
  /** The conversation is on the screen, and the user is there. */
  let isWatched = false;

  // Read by `send` alone, which outlives the page when an answer is slow.
  let isClosed = false;
  /** Answers whether it worked; a failure is shown. */
  const attempt = async (action: () => Promise<unknown>): Promise<boolean> => {
    try {
      await action();
      return true;
    } catch (error) {
      set({ error: messageOf(error) });
      return false;
    }
  };

  const side = createSidePanel(state, attempt);

  // Empty until the people are loaded.
  const me = () => get().people.find(({ you }) => you)?.id ?? "";
  const channelOf = (id: string) => get().channels?.find((channel) => channel.id === id);

  const list = createChannelList(state, me);

  // Marks nothing before the feed is loaded, as its last message isn't known until then, nor in a
  // channel the user hasn't joined. An empty conversation is marked up to 0.
  const markSeen = () => {
    const { conversation } = get();
    const channel = conversation && channelOf(conversation.channelId);
    if (!isWatched || !conversation?.isLoaded || !channel?.member) return;
    list.markRead(channel.id, conversation.messages.at(-1)?.id ?? 0);
  };
  /** Comes after something that has worked: a badge that stays is no failure to show. */
  const refreshChannels = () =>
    list
      .reload()
      .then(markSeen)
      .catch(() => {});

  let refreshTimer: ReturnType<typeof setTimeout> | undefined;
  /** An import tells everybody of hundreds of conversations, one after the other. */
  const refreshSoon = (readers?: number) => {
    // While a timer is pending, further notices change nothing. The wait is random: with 200
    // readers up to 200 × 5 ms × 5 = 5 seconds, so that they don't all load the list at once;
    // without a number at most 25 ms.
    refreshTimer ??= setTimeout(() => {
      // Cleared before the loading starts, so that a notice during it plans another one.
      refreshTimer = undefined;
      void refreshChannels();
    }, spreadMs(readers) * LIST_COST);
  };

  const showTyping = () => {
    const { conversation, typing } = get();
    const names = conversation ? tracker.names(conversation.channelId) : [];
    // Most ticks change nothing, and setting an equal list would still hand the state a new array.
    if (names.join("\n") !== typing.join("\n")) set({ typing: names });
  };
  // Names run out without any event, so somebody has to look.
  const typingTimer = setInterval(showTyping, TYPING_CHECK_MS);

  const receive = async (messages: readonly SpacesMessage[]) => {
    if (messages.length === 0) return;
    for (const { channel_id, author_user_id } of messages) tracker.stop(channel_id, author_user_id);
    showTyping();
    const { conversation, thread } = get();
    // The conversation has null as its root and takes only messages outside threads; a thread
    // takes only its own replies.
    const ofRoot = (feed: Feed) =>
      messages.filter((m) => m.channel_id === feed.channelId && m.thread_root_id === feed.rootId);
    for (const feed of [conversation, thread]) if (feed) addMessages(feed.key, ofRoot(feed));
    // Comes after the feeds have been filled, because markSeen reads their last message. When the
    // list can't count these messages by itself, it is loaded anew.
    if (list.count(messages)) markSeen();
    else await refreshChannels();
  };
  /** The server answers: what couldn't be loaded while it was away comes now. At the start, all that is open. */
  const catchUp = async (isStart = false) => {
    const { conversation, thread, channels, error } = get();
    // Only this error is settled by an answer from the server; any other stays for the user to
    // read.
    if (error === SERVER_AWAY) set({ error: "" });
    for (const feed of [conversation, thread])
      if (feed && (isStart || !feed.isLoaded)) await attempt(() => loadFeed(feed));
    if (isStart || !channels) await refreshChannels();
    else markSeen();
  };
  const poller = createUpdatesPoller({
    async apply({ messages, changed }: SpacesUpdates) {
      // Feeds that were never loaded are filled first, so that the changes and new messages below
      // meet a complete list.
      await catchUp();
      if (changed.length > 0) {
        applyChanges(changed);
        list.change(changed);
      }
      await receive(messages);
    },
    onStart: () => catchUp(true),
  });

  const onEvent = (event: SpacesLiveEvent) => {
    switch (event.type) {
      case "changed": {
        const { channel_id, message, previous_id = null, readers } = event;
        const { conversation, side } = get();
        // An open side panel counts as shown whatever the channel.
        const isShown = channel_id === conversation?.channelId || side !== null;
        if (!message) {
          // What isn't on the screen comes with the next round.
          if (!channel_id || isShown) poller.pollSoon(readers);
          return;
        }
        // Has to be asked before `receive`, which runs as far as list.count without a pause;
        // afterwards the list would already have dealt with this message.
        const isGap = list.isMissed(previous_id);
        void receive([message]);
        // A reply changes what stands at its thread's beginning.
        if (isGap || (isShown && message.thread_root_id !== null)) poller.pollSoon(readers);
        return;
      }
      case "member":
        // Membership changes go through the shared timer, since they may come by the hundred.
        return refreshSoon(event.readers);
      case "read":
        if (!list.wasRead(event.channel_id, event.last_id)) void refreshChannels();
        return;
      case "typing":
        tracker.saw(event.channel_id, event.user_id, event.name);
        return showTyping();
      case "hello":
        return set({ online: new Set(event.online) });
      case "presence": {
        const online = new Set(get().online);
        // Works on a copy: the set in the state is read-only, and others may still hold it.
        online[event.online ? "add" : "delete"](event.user_id);
        return set({ online });
      }
    }
  };
  /** People come and go while the page lives. */
  const loadPeople = async () => {
    const people = await listPeople().catch(() => null);
    if (!people) return;
    const online = people.filter((person) => person.online).map(({ id }) => id);
    // Joined with those online at this moment, not when the request began, so that whoever was
    // announced meanwhile isn't lost.
    set((now) => ({ people, online: new Set([...now.online, ...online]) }));
  };
  const live = connectSpacesLive(onEvent, (isOpen) => {
    // With the live channel open the poller asks every 20 seconds, and without it every 3.
    poller.setLive(isOpen);
    // Whatever was announced while nobody listened.
    if (!isOpen) return;
    poller.pollSoon();
    void loadPeople();
  });

  void attempt(list.reload);
  void loadPeople();

  const openConversation = (channelId: string) => {
    const feed = newFeed(channelId);
    // The new feed is shown empty at once and loaded afterwards. The open thread and side panel
    // go, since they belong to what was there before.
    set({ conversation: feed, thread: null, side: null, error: "" });
    showTyping();
    // Only a failure of loadFeed makes this false; refreshChannels swallows its own.
    return attempt(async () => {
      await loadFeed(feed);
      await refreshChannels();
    });
  };
  const openThread = (rootId: number) => {
    const { conversation } = get();
    if (!conversation) return;
    const thread = newFeed(conversation.channelId, rootId);
    set({ thread });
    void attempt(() => loadFeed(thread));
  };
  /** A link has led elsewhere, or the page comes back to where the user was. */
  const followPlace = async () => {
    const place = channelPlace.get();
    if (!place) return;
    // Waits, because openConversation clears the thread: one opened earlier would be gone again.
    // If the conversation can't be loaded, its thread isn't tried.
    if (place.id !== get().conversation?.channelId && !(await openConversation(place.id))) return;
    if (place.thread !== undefined && place.thread !== get().thread?.rootId) openThread(place.thread);
  };
  const stopFollowing = channelPlace.subscribe(() => void followPlace());
  void followPlace();
  const stopKeeping = state.subscribe(() => {
    const { conversation, thread } = get();
    const place = channelPlace.get();
    // State and place follow each other, and this comparison ends the circle. Without an open
    // thread both sides are undefined, so a plain conversation counts as equal too.
    if (!conversation || (place?.id === conversation.channelId && place.thread === thread?.rootId)) return;
    channelPlace.set({ id: conversation.channelId, ...(thread?.rootId && { thread: thread.rootId }) });
  });

  return {
    state,
    me,
    close() {
      isClosed = true;
      stopFollowing();
      stopKeeping();
      live.close();
      list.close();
      poller.stop();
      clearInterval(typingTimer);
      clearTimeout(refreshTimer);
    },
    setWatched(watched: boolean) {
      isWatched = watched;
      // What came while nobody looked becomes read now, without waiting for another message.
      markSeen();
    },
    loadPeople,
    showError: (error: string) => set({ error }),
    typing: (channelId: string) => live.typing(channelId),

    openConversation,
    openThread,
    closeThread: () => set({ thread: null }),
    loadOlder,
    /** Fails when the message wasn't sent, after showing why. */
    async send({ key, channelId, rootId }: Feed, body: string, fileIds: string[], draftId: string) {
      set({ error: "" });
      try {
        // The answer is added at once, without waiting for the next round of updates.
        addMessages(key, [await postChannelMessage(channelId, body, rootId, fileIds, draftId)]);
      } catch (error) {
        set({ error: messageOf(error) });
        // Whoever has left the page takes the message for sent.
        if (isClosed)
          showError(`Your message wasn't sent, and stands in its field again. ${messageOf(error)}`);
        // Passed on so that the caller can keep the text as a draft.
        throw error;
      }
      if (!channelOf(channelId)?.member) void refreshChannels();
    },
    react: (id: number, emoji: string, on: boolean) =>
      attempt(async () => applyChanges([await toggleReaction(id, emoji, on)])),
    pin: ({ id, pinned }: SpacesMessage) =>
      attempt(async () => applyChanges([await setMessagePinned(id, !pinned)])),
    remove: (id: number) =>
      attempt(async () => {
        await deleteSpacesMessage(id);
        // Offered only after the deletion has worked. The undo runs outside `attempt`, so its
        // failure goes to a notice.
        showUndo(
          "Message deleted",
          () => void restoreSpacesMessage(id).then((message) => applyChanges([message]), showError),
        );
        // Fetches the change so that the message empties on the screen. The poller catches its own
        // errors, so a failed round isn't shown as a failed deletion.
        await poller.pollNow();
      }),
    join: (id: string) =>
      attempt(async () => {
        await joinChannel(id);
        await refreshChannels();
      }),
    async create(channel: NewChannel) {
      set({ error: "" });
      return attempt(async () => {
        const { id } = await createChannel(channel);
        // Uses list.reload and not refreshChannels, so that a failure is shown and the
        // conversation is in the list before it opens.
        await list.reload();
        void openConversation(id);
      });
    },
    writeTo: (userId: string) =>
      attempt(async () => {
        const { id } = await openDirectMessage([userId]);
        await list.reload();
        void openConversation(id);
      }),

    ...side,
    async openMessage({ channel_id, thread_root_id, id }: SpacesMessage) {
      // A reply with id 12 under root 7 opens thread 7; message 7 itself has no root and opens its
      // own. A channel that isn't in the list opens nothing.
      if (channelOf(channel_id) && (await openConversation(channel_id))) openThread(thread_root_id ?? id);
    },
  };
}
