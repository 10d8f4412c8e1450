import { createState } from "../lib/createState.ts";
import { createLiveDocument, type LiveDocumentOptions } from "../lib/liveDocument.ts";
import { createPointerSharing, type LivePeers, NO_PEERS, updatePeers } from "../lib/livePeers.ts";
import { type LiveChannel, type LiveMessage, openLiveChannel } from "../services/controlPlane/liveChannel.ts";

export interface LiveEditingOptions<Doc, Change extends object>
  extends Pick<
    LiveDocumentOptions<Doc, Change>,
    "format" | "start" | "load" | "onChange" | "onUnsaved" | "batchMs" | "patienceMs"
  > {
  requestTicket(): Promise<{ url: string }>;
  /** All that doesn't concern the content or who is there. */
  onMessage(message: LiveMessage): void;
}

/**
 * Joins the edits of all who have the same board or flow open. While it is private there is no channel, but the
 * same rules keep what the user does while the cloud replaces it.
 */
export function createLiveEditing<Doc, Change extends object>({
  requestTicket,
  onMessage,
  ...document
}: LiveEditingOptions<Doc, Change>) {
  const state = createState<{ isOpen: boolean; canEdit: boolean; peers: LivePeers }>({
    isOpen: false,
    canEdit: true,
    peers: NO_PEERS,
  });
  let channel: LiveChannel | null = null;
  const send = (message: { type: string }) => channel?.send({ ...message }) ?? false;
  const live = createLiveDocument({ ...document, send });

  const share = createPointerSharing(send);
  let selected: string | null = null;
  const point: typeof share = (pointer) => {
    selected = pointer.selected;
    share(pointer);
  };

  const disconnect = () => {
    live.disconnect();
    state.set({ isOpen: false, peers: NO_PEERS });
  };
  const receive = (message: LiveMessage) => {
    if (message.type === "hello") state.set({ canEdit: message.can_edit !== false });
    live.receive(message);
    state.set(({ peers }) => ({ peers: updatePeers(peers, message) }));
    // Whoever asks has just come, and doesn't know yet who is here.
    if (message.type === "sync") point({ selected });
    onMessage(message);
  };
  const unshare = () => {
    channel?.close();
    channel = null;
    disconnect();
  };

  return {
    subscribe: state.subscribe,
    get: state.get,
    edit: live.edit,
    startReplacing: live.startReplacing,
    startSaving: live.startSaving,
    contained: live.contained,
    catchUp: live.catchUp,
    /** "joining": others edit too, and their changes aren't all here yet. */
    connection(): "none" | "joining" | "current" {
      if (!state.get().isOpen) return "none";
      return live.isCurrent() ? "current" : "joining";
    },
    share() {
      channel ??= openLiveChannel({
        requestTicket,
        onMessage: receive,
        onOpenChange: (isOpen) => (isOpen ? state.set({ isOpen }) : disconnect()),
        retry: { jitter: 0.3, afterLostAccess: true },
      });
    },
    unshare,
    point,
    close() {
      live.close();
      unshare();
    },
  };
}

export type LiveEditing<Doc> = ReturnType<typeof createLiveEditing<Doc, object>>;
