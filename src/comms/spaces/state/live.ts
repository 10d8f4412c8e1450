import { openLiveChannel } from "../../../services/controlPlane/liveChannel.ts";
import { requestLiveTicket, type SpacesMessage } from "../client.ts";

interface NewMessage {
  message: SpacesMessage;
  /** The one before it in the same conversation. */
  previous_id: number | null;
}

export type SpacesLiveEvent =
  /** With its message, when one is new. With the channel alone, something in it is another one. Else: whatever is new. */
  | ({ type: "changed"; channel_id?: string; readers?: number } & Partial<NewMessage>)
  /** The list of conversations is another one. */
  | { type: "member"; readers?: number }
  /** The user has read up to this message, perhaps in another window. */
  | { type: "read"; channel_id: string; last_id: number }
  | { type: "typing"; channel_id: string; user_id: string; name: string }
  | { type: "hello"; online: string[] }
  | { type: "presence"; user_id: string; online: boolean };

const TYPING_PAUSE_MS = 2500;

export interface SpacesLive {
  /** Tells the others in the conversation, not more often than needed. */
  typing(channelId: string): void;
  close(): void;
}

export function connectSpacesLive(
  onEvent: (event: SpacesLiveEvent) => void,
  onOpenChange: (isOpen: boolean) => void,
): SpacesLive {
  const channel = openLiveChannel({
    requestTicket: requestLiveTicket,
    onMessage: (message) => onEvent(message as SpacesLiveEvent),
    onOpenChange,
    retry: { jitter: 0.3, stopOnRefusedTicket: true },
  });
  let lastTyping = Number.NEGATIVE_INFINITY;
  return {
    typing(channel_id) {
      const now = performance.now();
      if (now - lastTyping >= TYPING_PAUSE_MS && channel.send({ type: "typing", channel_id }))
        lastTyping = now;
    },
    close: channel.close,
  };
}
