import { useCallback, useEffect, useMemo, useRef, useState, useSyncExternalStore } from "react";
import { IconButton } from "../../../app/controls/Button.tsx";
import { ThreadEntries } from "../../../conversation/thread/ThreadEntries.tsx";
import { useThreadScroll } from "../../../conversation/thread/useThreadScroll.ts";
import type { SpacesMessage } from "../client.ts";
import { getDraft, type OwnMessage, onDraftsChange } from "../state/drafts.ts";
import type { Spaces } from "../state/spaces.ts";
import type { Feed } from "../state/spacesState.ts";
import { LeavingMessages } from "./LeavingMessages.tsx";
import { SpacesMessageRow } from "./SpacesMessageRow.tsx";
import "./messages.css";

interface MessageListProps {
  spaces: Spaces;
  feed: Feed;
  canPin: boolean;
  onOpenThread?(rootId: number): void;
}

interface ShownMessage {
  key: string;
  message: SpacesMessage;
  /** Above the first message of each day. */
  day: string | null;
}

/** Rows above the screen at which the messages before them are fetched. */
const LOAD_AHEAD = 15;

/** Draws what is near the screen only, and keeps its place while messages come in on either end. */
export function MessageList({ spaces, feed, canPin, onOpenThread }: MessageListProps) {
  const items = useMemo(() => withDays(feed.messages), [feed.messages]);
  const { scroller, content, virtualizer, isAtEnd, onScroll, scrollToEnd } = useThreadScroll(
    items,
    estimateHeight,
    "end",
  );
  // While another page covers the list, nothing is drawn, and the user comes near nothing.
  const [firstDrawn] = virtualizer.getVirtualItems();
  useOlderMessages(spaces, feed, firstDrawn !== undefined && firstDrawn.index < LOAD_AHEAD);

  const leaving = useLeaving(feed);
  const lastWritten = leaving.at(-1)?.id;
  // Wherever the user was reading: they have just written this.
  useEffect(() => {
    if (lastWritten) scrollToEnd();
  }, [lastWritten, scrollToEnd]);

  return (
    <div className="spaces-scroll-area">
      <section
        ref={scroller}
        className="spaces-scroll"
        aria-label="Messages"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: scrolled by keyboard
        tabIndex={0}
        onScroll={onScroll}
      >
        <div ref={content} className="spaces-messages">
          {feed.isWhole && items.length === 0 && leaving.length === 0 && (
            <p className="spaces-none">Nothing has been said here yet.</p>
          )}
          <ThreadEntries items={items} virtualizer={virtualizer} className="spaces-row">
            {({ day, message }) => (
              <>
                {day && <p className="spaces-day">{day}</p>}
                <SpacesMessageRow
                  spaces={spaces}
                  message={message}
                  canPin={canPin}
                  onOpenThread={onOpenThread}
                />
              </>
            )}
          </ThreadEntries>
          {leaving.length > 0 && <LeavingMessages messages={leaving} people={spaces.state.get().people} />}
        </div>
      </section>
      {!isAtEnd && (
        <IconButton
          icon="arrow-down"
          label="Newest messages"
          className="spaces-to-end"
          onClick={scrollToEnd}
        />
      )}
    </div>
  );
}

/** An answer can get lost, or come after the message itself. */
function useLeaving({ key, messages }: Feed): readonly OwnMessage[] {
  const leaving = useSyncExternalStore(
    onDraftsChange,
    useCallback(() => getDraft(key).leaving, [key]),
  );
  return leaving?.filter(({ id }) => !messages.some(({ draft_id }) => draft_id === id)) ?? [];
}

function withDays(messages: readonly SpacesMessage[]): ShownMessage[] {
  let previous = "";
  return messages.map((message) => {
    const day = dayOf(message.created_at);
    const isNew = day !== previous;
    previous = day;
    return { key: String(message.id), message, day: isNew ? day : null };
  });
}

const dayFormat = new Intl.DateTimeFormat(undefined, { dateStyle: "full" });
const dayOf = (time: string) => dayFormat.format(new Date(time));

const estimateHeight = ({ message, day }: ShownMessage) =>
  46 + 20 * Math.floor(message.body.length / 90) + (day ? 34 : 0) + (message.reactions.length ? 30 : 0);

/** Fetches a page at a time as the user comes near the first message. */
function useOlderMessages(spaces: Spaces, feed: Feed, isNearStart: boolean): void {
  const [isLoading, setLoading] = useState(false);
  const failedAt = useRef<unknown>(null);
  const isWanted = isNearStart && feed.isLoaded && !feed.isWhole && !isLoading;
  useEffect(() => {
    if (!isWanted || failedAt.current === feed.messages) return;
    setLoading(true);
    spaces
      .loadOlder(feed)
      // Tried again once something has changed.
      .catch(() => {
        failedAt.current = feed.messages;
      })
      .finally(() => setLoading(false));
  }, [isWanted, spaces, feed]);
}
