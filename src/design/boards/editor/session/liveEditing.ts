import { createState } from "../../../../lib/createState.ts";
import { createLiveDocument } from "../../../../lib/liveDocument.ts";
import { createPointerSharing, type LivePeers, NO_PEERS, updatePeers } from "../../../../lib/livePeers.ts";
import {
  type LiveChannel,
  type LiveMessage,
  openLiveChannel,
} from "../../../../services/cloud/liveChannel.ts";
import { type BoardContent, boardFormat } from "./boardFormat.ts";

export interface LiveEditingOptions {
  requestTicket(): Promise<{ url: string }>;
  start: BoardContent;
  /** Reads the stored board. */
  load(): Promise<BoardContent>;
  onChange(content: BoardContent, change: object): void;
  /** All that doesn't concern the board's content or who is there. */
  onMessage(message: LiveMessage): void;
}

/** Others see a drag as a flow of changes, without one message for each frame. */
const BATCH_MS = 40;

/**
 * Joins the edits of all who have the board open. While the board is private there is no channel, but the same
 * rules keep what the user does while the cloud replaces the board.
 */
export function createLiveEditing({ requestTicket, start, load, onChange, onMessage }: LiveEditingOptions) {
  const state = createState<{ isOpen: boolean; peers: LivePeers }>({ isOpen: false, peers: NO_PEERS });
  let channel: LiveChannel | null = null;
  const send = (message: LiveMessage) => channel?.send(message) ?? false;
  const live = createLiveDocument({
    format: boardFormat,
    start,
    load,
    send: (message) => send({ ...message }),
    onChange,
    batchMs: BATCH_MS,
  });

  const disconnect = () => {
    live.disconnect();
    state.set({ isOpen: false, peers: NO_PEERS });
  };
  const receive = (message: LiveMessage) => {
    live.receive(message);
    state.set(({ peers }) => ({ peers: updatePeers(peers, message) }));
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
    connection(): "none" | "joining" | "current" {
      if (!state.get().isOpen) return "none";
      return live.isCurrent() ? "current" : "joining";
    },
    share() {
      channel ??= openLiveChannel({
        requestTicket,
        onMessage: receive,
        onOpenChange: (isOpen) => (isOpen ? state.set({ isOpen }) : disconnect()),
        retry: { jitter: 0.3 },
      });
    },
    unshare,
    point: createPointerSharing((message) => send({ ...message })),
    close() {
      live.close();
      unshare();
    },
  };
}

export type LiveEditing = ReturnType<typeof createLiveEditing>;
