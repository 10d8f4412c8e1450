/*
 * Opens the messaging state for as long as the page is mounted and arranges the views around it.
 * `SpacesPage` owns the life of the `Spaces` object; `OpenSpaces` subscribes to its store and
 * itself keeps only which pane and which form are open. The sidebar reports choices through
 * callbacks that change these two, while conversations, threads and searches come from the store.
 * An open pane hides the conversation instead of removing it, so drafts and forms are still
 * mounted when the user returns.
 */
import { type ComponentType, useEffect, useRef, useState, useSyncExternalStore } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { SuiteHeader } from "../../app/suite/SuiteHeader.tsx";
import { useArrival } from "../../app/useArrival.ts";
import { usePlace } from "../../app/usePlace.ts";
import { Conversation } from "./conversation/Conversation.tsx";
import { SearchPanel } from "./conversation/SearchPanel.tsx";
import { ThreadPanel } from "./conversation/ThreadPanel.tsx";
import { NewChannelForm } from "./forms/NewChannelForm.tsx";
import { NewMessageForm } from "./forms/NewMessageForm.tsx";
import { spacesPanePlace } from "./places.ts";
import { SpacesSidebar } from "./SpacesSidebar.tsx";
import { putAwayOutcome } from "./state/slackImport.ts";
import { openSpaces, type Spaces } from "./state/spaces.ts";
import "./spacesPage.css";

/** Pages of other modules that are opened from the sidebar; each without properties. */
export interface SpacesPageProps {
  /**
   * One that isn't given gets no entry in the sidebar.
   */
  Drive?: ComponentType;
  Calendar?: ComponentType;
}

/**
 * Title and summary go to the header of the pane as they are.
 */
const PANES = {
  drive: {
    title: "Drive",
    summary:
      "Your files and documents, the workspace's shared folders, and what others have shared with you.",
  },
  calendar: { title: "Calendar", summary: "This week's meetings, with agendas and notes." },
} as const;

/**
 * Follows the keys of `PANES`. A new pane also needs its entry in the sidebar's `PANE_ENTRIES`,
 * which the compiler demands, and a place in the list of ids passed to the sidebar, which it
 * doesn't.
 */
export type PaneId = keyof typeof PANES;
export type FormId = "channel" | "dm";

export function SpacesPage(props: SpacesPageProps) {
  const [spaces, setSpaces] = useState<Spaces | null>(null);
  // Opened in an effect and not while rendering, so each opening has a cleanup that closes that
  // same object. `close` is passed on without its object and therefore must not rely on `this`.
  useEffect(() => {
    const opened = openSpaces();
    setSpaces(opened);
    return opened.close;
  }, []);
  // Nothing is rendered until the effect has run.
  return spaces && <OpenSpaces spaces={spaces} {...props} />;
}

function OpenSpaces({ spaces, Drive, Calendar }: SpacesPageProps & { spaces: Spaces }) {
  // `get` has to return the same object until something changes, or React would render without
  // end.
  const state = useSyncExternalStore(spaces.state.subscribe, spaces.state.get);
  const { channels, conversation, thread, side, error } = state;
  // Null means that the conversation is shown.
  const [pane, setPane] = usePlace(spacesPanePlace);
  const [form, setForm] = useState<FormId | null>(null);
  /** Asked for once more, a form takes the keys again. */
  const [asked, setAsked] = useState(0);
  // Behind a pane the conversation is still mounted but can't be seen, so it must not count as
  // watched.
  useWatched(spaces, pane === null);
  const main = useRef<HTMLElement>(null);
  useArrival(main, pane === null);

  const panes = { drive: Drive, calendar: Calendar };
  const Pane = pane && panes[pane];
  // Undefined while the channels are loading or when the list lacks the open one; conversation and
  // thread then wait for it.
  const channel = channels?.find(({ id }) => id === conversation?.channelId);
  // The pane is put away because forms live in the section that it hides. The people aren't waited
  // for: the form opens with those already in the state, and the rest arrive through it.
  const openForm = (next: FormId) => {
    void spaces.loadPeople();
    setPane(null);
    setForm(next);
    // The count is the key of the form, so asking again mounts a new one with empty fields, even
    // if the same form is already open.
    setAsked(asked + 1);
  };
  return (
    <div className="spaces">
      <SpacesSidebar
        spaces={spaces}
        state={state}
        pane={pane}
        panes={(["drive", "calendar"] as const).filter((id) => panes[id])}
        onOpenPane={(id) => {
          // The form isn't closed here, so a half-filled one is there again after a look at the
          // pane. The thread is, and has to be opened anew.
          setPane(id);
          spaces.closeThread();
          putAwayOutcome();
        }}
        onOpenForm={openForm}
        onOpened={() => {
          // Both would keep the chosen conversation from view: the pane hides it, and a form would
          // stay above it.
          setPane(null);
          setForm(null);
          putAwayOutcome();
        }}
      />
      {pane && Pane && (
        <section className="spaces-pane suite-frame" aria-label={PANES[pane].title}>
          <SuiteHeader {...PANES[pane]} />
          <Pane />
        </section>
      )}
      <section
        ref={main}
        className="spaces-main"
        tabIndex={-1}
        aria-label="Conversation"
        hidden={pane !== null}
      >
        {error && (
          <p className="spaces-error" role="alert">
            {error}
          </p>
        )}
        {form === "channel" && (
          <NewChannelForm key={asked} spaces={spaces} people={state.people} onClose={() => setForm(null)} />
        )}
        {form === "dm" && (
          <NewMessageForm key={asked} spaces={spaces} state={state} onClose={() => setForm(null)} />
        )}
        {channel && conversation && (
          <Conversation
            key={channel.id}
            spaces={spaces}
            state={state}
            channel={channel}
            feed={conversation}
          />
        )}
        {!conversation && !form && (
          <EmptyState icon="message-square" title="Spaces">
            <p>
              Pick a channel or start one. Mention @varo for an answer from your workspace, @&lt;team
              member&gt; to hand them work, or @&lt;person&gt; to notify them.
            </p>
            <p className="spaces-start">
              <Button icon="plus" onClick={() => openForm("channel")}>
                New channel
              </Button>
              <Button onClick={() => openForm("dm")}>Message someone</Button>
            </p>
          </EmptyState>
        )}
      </section>
      {pane === null && channel && thread && (
        <ThreadPanel key={thread.key} spaces={spaces} channel={channel} feed={thread} />
      )}
      {pane === null && side && !thread && <SearchPanel spaces={spaces} panel={side} />}
    </div>
  );
}

/** What arrives counts as read only while somebody can see it. */
function useWatched(spaces: Spaces, isShown: boolean): void {
  // Runs again whenever a pane opens or closes, as the window sends no event for that.
  useEffect(() => {
    const tell = () =>
      spaces.setWatched(isShown && document.visibilityState === "visible" && document.hasFocus());
    // Tells the state at once instead of waiting for the first event.
    tell();
    // Focus and visibility change independently. A window beside another one stays visible when it
    // loses the focus, and then new messages remain unread; switching tabs is what
    // `visibilitychange` reports.
    window.addEventListener("focus", tell);
    window.addEventListener("blur", tell);
    document.addEventListener("visibilitychange", tell);
    // Takes away the very function that was added; a new one of the same content would leave the
    // old listener in place.
    return () => {
      window.removeEventListener("focus", tell);
      window.removeEventListener("blur", tell);
      document.removeEventListener("visibilitychange", tell);
    };
  }, [spaces, isShown]);
}
