/*
 * Lists channels, direct messages and panes below a field for searching messages, and turns each
 * choice into calls. What is listed comes from the state the page passes in; only the typed search
 * and the unfolded channel list are kept here. Opening a conversation or searching takes two
 * steps: `onOpened` lets the page put away its pane and form, then `spaces` is asked for the
 * content, which comes back through the state.
 */
import { useState } from "react";
import { TextField } from "../../app/controls/TextField.tsx";
import { Icon, type IconName } from "../../app/icons/Icon.tsx";
import { SideEntry, SideFold, SideHead } from "../../app/suite/SideList.tsx";
import type { SpacesChannel } from "./client.ts";
import { SlackImport } from "./forms/SlackImport.tsx";
import type { FormId, PaneId } from "./SpacesPage.tsx";
import type { Spaces } from "./state/spaces.ts";
import type { SpacesState } from "./state/spacesState.ts";

/**
 * Has an entry for every possible pane; which of them appear is decided by the `panes` property.
 */
const PANE_ENTRIES: Record<PaneId, { label: string; icon: IconName }> = {
  drive: { label: "Drive", icon: "folder" },
  calendar: { label: "Calendar", icon: "calendar" },
};

/** A small team sees all its channels. */
const MOST_SHOWN = 20;

interface SpacesSidebarProps {
  spaces: Spaces;
  state: SpacesState;
  /**
   * Only those the page has a component for, in the order they are shown.
   */
  panes: readonly PaneId[];
  /** The open one, in place of a conversation. */
  pane: PaneId | null;
  onOpenPane(pane: PaneId): void;
  onOpenForm(form: FormId): void;
  /** A conversation or search results come into view. */
  onOpened(): void;
}

export function SpacesSidebar({ spaces, state, panes, pane, ...actions }: SpacesSidebarProps) {
  const { channels, conversation, online } = state;
  const [search, setSearch] = useState("");
  const [isBrowsing, setBrowsing] = useState(false);
  // Used for channels, browsed channels and direct messages alike. While a pane is open no
  // conversation is marked, even though one may still be loaded behind it.
  const entry = (channel: SpacesChannel) => (
    <ChannelEntry
      key={channel.id}
      channel={channel}
      isOnline={channel.people.some((id) => online.has(id))}
      isOpen={!pane && conversation?.channelId === channel.id}
      onOpen={() => {
        // Comes first, so the view is clear before the conversation arrives. The loading isn't
        // waited for.
        actions.onOpened();
        void spaces.openConversation(channel.id);
      }}
    />
  );
  const rooms = channels?.filter(({ kind }) => kind !== "dm") ?? [];
  // The open channel counts as well, even if the user hasn't joined it. Otherwise its entry would
  // vanish into the fold while it is being read.
  const own = rooms.filter(({ id, member }) => member || id === conversation?.channelId);
  // With 25 channels, 8 of them joined, the 8 are listed and the fold counts 17. With all 25
  // joined there is nothing to fold away, so all are shown, as they are with 20 or fewer.
  const isLong = rooms.length > MOST_SHOWN && own.length < rooms.length;
  // Empty while the channels are loading, too, which is why the note about no conversations also
  // checks `channels`.
  const dms = channels?.filter(({ kind }) => kind === "dm") ?? [];
  return (
    <nav className="side-list" aria-label="Conversations">
      <form
        onSubmit={(event) => {
          // Keeps the browser from sending the form, which would load the page anew.
          event.preventDefault();
          actions.onOpened();
          // The text goes on as typed, neither trimmed nor checked for being empty.
          spaces.search(search);
        }}
      >
        <TextField
          icon="search"
          type="search"
          aria-label="Search messages"
          placeholder="Search messages"
          maxLength={200}
          value={search}
          onChange={({ target }) => setSearch(target.value)}
        />
      </form>
      <div className="side-entries">
        <SideHead title="Channels" action="New channel" onAction={() => actions.onOpenForm("channel")} />
        {isLong ? own.map(entry) : rooms.map(entry)}
        {isLong && (
          <SideFold
            label="Browse channels"
            count={rooms.length - own.length}
            isOpen={isBrowsing}
            onToggle={() => setBrowsing(!isBrowsing)}
          />
        )}
        {isLong && isBrowsing && rooms.filter((channel) => !own.includes(channel)).map(entry)}
        <SideHead
          title="Direct messages"
          action="New direct message"
          onAction={() => actions.onOpenForm("dm")}
        />
        {dms.map(entry)}
        {channels && dms.length === 0 && <p className="spaces-none">No conversations yet</p>}
        {panes.length > 0 && <SideHead title="Workspace" />}
        {panes.map((id) => (
          <SideEntry key={id} isOpen={id === pane} onClick={() => actions.onOpenPane(id)}>
            <Icon name={PANE_ENTRIES[id].icon} size={14} />
            <span>{PANE_ENTRIES[id].label}</span>
          </SideEntry>
        ))}
      </div>
      <SlackImport />
    </nav>
  );
}

interface ChannelEntryProps {
  channel: SpacesChannel;
  /**
   * Matters only for direct messages; other channels show a lock or "#" instead of the dot.
   */
  isOnline: boolean;
  isOpen: boolean;
  onOpen(): void;
}

function ChannelEntry({ channel, isOnline, isOpen, onOpen }: ChannelEntryProps) {
  // `unread` drives both the emphasis and the badge, and at 0 neither appears. With 120 the badge
  // reads "99+", while its label still gives the exact number to a screen reader.
  const { kind, name, unread } = channel;
  return (
    <SideEntry className={unread > 0 ? "spaces-unread" : ""} isOpen={isOpen} onClick={onOpen}>
      {kind === "dm" ? (
        <PresenceDot isOnline={isOnline} />
      ) : (
        <span>{kind === "private" ? <Icon name="lock" size={12} /> : "#"}</span>
      )}
      <span className="side-name">{name}</span>
      {unread > 0 && (
        <small role="img" aria-label={`${unread} unread`}>
          {unread > 99 ? "99+" : unread}
        </small>
      )}
    </SideEntry>
  );
}

/**
 * The label says what the dot otherwise shows only by its look, so a screen reader can tell the
 * two states apart.
 */
export const PresenceDot = ({ isOnline }: { isOnline: boolean }) => (
  <span
    className={`spaces-dot ${isOnline ? "is-online" : ""}`}
    role="img"
    aria-label={isOnline ? "Online" : "Offline"}
  />
);
