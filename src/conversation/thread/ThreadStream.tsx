/*
 * Draws a thread model as one scrolling list and floats the find bars, the pinned prompt and the
 * button to the end over it. Data goes one way: the model becomes flat items, the items feed the
 * scrolling, and revealing, searching and the pinned prompt build on both, so the hooks have to
 * run in that order. A search starts from the keyboard or from a text published for the session,
 * and both end in the same find object. What a user does to a turn goes back out through the
 * callbacks in the props, wrapped once and handed to each entry.
 */
import {
  type ReactNode,
  type RefObject,
  useCallback,
  useEffect,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
} from "react";
import { Icon } from "../../app/icons/Icon.tsx";
import { confirmAction } from "../../app/notices/notices.ts";
import { onCommandKey, useLatest } from "../../app/popup/dismiss.ts";
import { searchesIn } from "../../services/buses.ts";
import { getSelectedModelId } from "../../services/models/index.ts";
import { CloudArtifacts } from "../cloudRun/CloudArtifacts.tsx";
import { attachAgain } from "../composer/prepareMessage.ts";
import { ConversationFindBar } from "../find/ConversationFindBar.tsx";
import { HighlightFindBar } from "../find/HighlightFindBar.tsx";
import { useConversationFind } from "../find/useConversationFind.ts";
import { estimateItemHeight, holdsRow, threadItems } from "../state/threadItems.ts";
import type { AgentThreadProps } from "../state/types.ts";
import { turnDurationText } from "./durations.ts";
import { LiveStatus } from "./LiveStatus.tsx";
import { StickyPrompt } from "./StickyPrompt.tsx";
import { ThreadEntries } from "./ThreadEntries.tsx";
import { ThreadItemView } from "./ThreadItemView.tsx";
import type { ThreadModel, ThreadTurn } from "./threadModel.ts";
import { useReveal } from "./useReveal.ts";
import { useStickyPrompt } from "./useStickyPrompt.ts";
import { useThreadScroll } from "./useThreadScroll.ts";
import { isKeyFor } from "./windowKeys.ts";

const RESTORE_QUESTION = {
  title: "Restore to this checkpoint?",
  message:
    "What the agent and its commands changed in files since this request is undone, and this request and everything after it is removed from the conversation. What you and others changed stays, except what programs outside Tarnwick wrote while its commands ran: nobody can tell that apart.",
  confirmLabel: "Restore",
  danger: true,
};

/**
 * Shift makes the key arrive as "F", hence the lower case. Both Ctrl+F and Ctrl+Shift+F match
 * here; useFindKeys tells them apart.
 */
const isFindKey = (event: { key: string; metaKey: boolean; ctrlKey: boolean }) =>
  (event.metaKey || event.ctrlKey) && event.key.toLowerCase() === "f";

interface Props extends AgentThreadProps {
  /**
   * Has to be a new object whenever its content changes: the items are made again by identity, so
   * a change in place would not show.
   */
  model: ThreadModel;
  /** Gets the function that goes to the newest message and stays there. */
  showEnd: RefObject<(() => void) | null>;
  /** Scrolls with the conversation, below it. */
  tail: ReactNode;
}

/** The conversation itself, with what floats over it. */
export function ThreadStream(props: Props) {
  const { session, model, onCancel } = props;
  const items = useMemo(() => threadItems(model), [model]);
  const scroll = useThreadScroll(items, estimateItemHeight);
  const { scroller, content, virtualizer, isAtEnd, stopFollowing } = scroll;
  // The parent's ref holds the function while this component is mounted and null otherwise, so
  // callers have to check it before the call.
  useImperativeHandle(props.showEnd, () => scroll.scrollToEnd, [scroll.scrollToEnd]);
  const reveal = useReveal(items, scroll);
  const find = useConversationFind(model.turns, reveal);
  const latestFind = useLatest(find);
  // Subscribes once per session and reaches the current find through the ref. Depending on find
  // itself would subscribe again whenever that object changes.
  useEffect(
    () => searchesIn(session.id).subscribe((text) => latestFind.current.show(text)),
    [session.id, latestFind],
  );
  const sticky = useStickyPrompt(items, scroll);
  const [isHighlighting, setHighlighting] = useState(false);
  const frame = useRef<HTMLDivElement>(null);
  useFindKeys(frame, () => setHighlighting(true), find.open);
  const turnActions = useTurnActions(props);
  // With no turns this is -1, which stands for no turn at all.
  const newest = model.turns.length - 1;

  return (
    <div ref={frame} className="thread-frame">
      {isHighlighting && (
        <HighlightFindBar
          scroller={scroller}
          items={items}
          showEntry={(index) => virtualizer.scrollToIndex(index, { align: "center" })}
          onScrolled={stopFollowing}
          covered={find.isOpen}
          onClose={() => setHighlighting(false)}
        />
      )}
      {find.isOpen && (
        <ConversationFindBar
          find={find}
          onEscape={() => {
            find.close();
            // It lies below, where one Escape more would be needed for what one key has opened.
            setHighlighting(false);
          }}
        />
      )}
      {sticky.index >= 0 && (
        <StickyPrompt
          prompts={model.turns.map(({ prompt }) => prompt)}
          index={sticky.index}
          onGoTo={sticky.goTo}
        />
      )}
      <section
        ref={scroller}
        className="thread-stream"
        aria-label="Conversation"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: scrolled by keyboard
        tabIndex={0}
        onScroll={() => {
          scroll.onScroll();
          sticky.update();
        }}
      >
        <div ref={content} className="thread-content">
          <ThreadEntries items={items} virtualizer={virtualizer} className="thread-entry">
            {(item) => {
              // Usage goes to the entries of the newest turn alone, so a new figure leaves that
              // prop of the older ones unchanged. In the same way the found row goes only to an
              // item that holds it.
              const isNewest = item.turnIndex === newest;
              return (
                <ThreadItemView
                  item={item}
                  forceOpen={find.openGroups.has(item.key)}
                  foundRow={holdsRow(item, find.currentRow) ? find.currentRow : undefined}
                  isNewest={isNewest}
                  usage={isNewest ? session.usage : undefined}
                  {...turnActions}
                />
              );
            }}
          </ThreadEntries>
          <div className="thread-end">
            {session.status === "completed" && (
              <p className={`thread-ended ${model.completed ? "is-completed" : ""}`}>
                <Icon name={model.completed ? "check" : "square"} size={14} />
                {model.completed ? "Completed" : "Stopped"} <span>· {turnDurationText(session)}</span>
              </p>
            )}
            {props.cloud && <CloudArtifacts cloud={props.cloud} />}
            {props.tail}
            {model.running && <LiveStatus session={session} model={model} onCancel={onCancel} />}
          </div>
        </div>
      </section>
      {!isAtEnd && (
        <button
          type="button"
          className="to-end"
          aria-label="Scroll to bottom"
          data-tip="Scroll to the latest message"
          onClick={scroll.scrollToEnd}
        >
          {/* The card itself is out of sight, and the agent stands still until somebody finds it. */}
          {model.request && <span>{model.liveLabel}</span>}
          <Icon name="arrow-down" size={16} />
        </button>
      )}
    </div>
  );
}

/**
 * An action is undefined when its callback is missing from the props, so an entry can tell what is
 * possible. The memo keeps the functions the same until one of the three callbacks changes.
 */
function useTurnActions({ onRestore, onForkAt, onFollowUpWhenFree }: AgentThreadProps) {
  // A ref and not state: it has to hold at once, before a second click in the same render, and
  // nothing is drawn from it. All turns share it, so retrying one also holds back another.
  const isRetrying = useRef(false);
  return useMemo(
    () => ({
      onRestore:
        onRestore &&
        ((turn: number, eventCount: number) =>
          void confirmAction(RESTORE_QUESTION).then((isSure) => {
            // Turn and event count are those of the click, even if the thread has grown while the
            // question was open.
            if (isSure) onRestore(turn, eventCount);
          })),
      onForkAt,
      onRetry:
        onFollowUpWhenFree &&
        (async ({ retryPrompt, retryImages }: ThreadTurn) => {
          if (isRetrying.current) return;
          isRetrying.current = true;
          try {
            // The images are prepared for the model that is selected now, which may differ from
            // the one that answered the failed turn.
            const { text, images, previews } = await attachAgain(
              retryPrompt,
              retryImages,
              getSelectedModelId(),
            );
            await onFollowUpWhenFree(text, images, previews);
          } finally {
            // Also reached when attaching or sending fails; otherwise no turn could be retried
            // until the thread is mounted anew. The error itself still goes on to the caller.
            isRetrying.current = false;
          }
        }),
    }),
    [onRestore, onForkAt, onFollowUpWhenFree],
  );
}

/** Everywhere in the window the keys open the search; inside the thread they also open the highlighting. */
function useFindKeys(
  frame: React.RefObject<HTMLElement | null>,
  openHighlights: () => void,
  openFind: () => void,
): void {
  // The component passes a new arrow function with each render. Reading it through the ref keeps
  // onKey the same, so the listener isn't taken off and put back each time.
  const latest = useLatest({ openHighlights, openFind });
  const onKey = useCallback(
    (event: KeyboardEvent) => {
      // A code editor has taken the keys for its own search.
      if (!isFindKey(event) || event.defaultPrevented || !isKeyFor(frame.current, event)) return;
      // Keeps the browser's own search closed. It comes after the checks, so that keys meant for
      // something else keep their effect.
      event.preventDefault();
      const thread = frame.current?.closest(".thread");
      // The enclosing thread is wider than the frame and takes in the composer. Ctrl+F pressed
      // there opens both bars, while Ctrl+Shift+F, or Ctrl+F with the focus elsewhere, opens just
      // the conversation search.
      if (!event.shiftKey && event.target instanceof Node && thread?.contains(event.target))
        latest.current.openHighlights();
      latest.current.openFind();
    },
    [frame, latest],
  );
  useEffect(() => onCommandKey(onKey), [onKey]);
}
