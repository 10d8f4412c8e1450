import { useState } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { Icon, type IconName } from "../../app/icons/Icon.tsx";
import type { SpacesChannel } from "./client.ts";
import { SlackImport } from "./forms/SlackImport.tsx";
import type { FormId, PaneId } from "./SpacesPage.tsx";
import type { Spaces, SpacesState } from "./state/spaces.ts";

const PANE_ENTRIES: Record<PaneId, { label: string; icon: IconName }> = {
  drive: { label: "Drive", icon: "folder" },
  calendar: { label: "Calendar", icon: "calendar" },
};

interface SpacesSidebarProps {
  spaces: Spaces;
  state: SpacesState;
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
  const entry = (channel: SpacesChannel) => (
    <ChannelEntry
      key={channel.id}
      channel={channel}
      isOnline={channel.people.some((id) => online.has(id))}
      isOpen={!pane && conversation?.channelId === channel.id}
      onOpen={() => {
        actions.onOpened();
        void spaces.openConversation(channel.id);
      }}
    />
  );
  const dms = channels?.filter(({ kind }) => kind === "dm") ?? [];
  return (
    <nav className="spaces-side" aria-label="Conversations">
      <form
        onSubmit={(event) => {
          event.preventDefault();
          actions.onOpened();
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
      <div className="spaces-lists">
        <SectionHead title="Channels" action="New channel" onAction={() => actions.onOpenForm("channel")} />
        {channels?.filter(({ kind }) => kind !== "dm").map(entry)}
        <SectionHead
          title="Direct messages"
          action="New direct message"
          onAction={() => actions.onOpenForm("dm")}
        />
        {dms.map(entry)}
        {channels && dms.length === 0 && <p className="spaces-none">No conversations yet</p>}
        {panes.length > 0 && <SectionHead title="Workspace" />}
        {panes.map((id) => (
          <button
            key={id}
            type="button"
            className="spaces-entry"
            aria-current={id === pane ? "page" : undefined}
            onClick={() => actions.onOpenPane(id)}
          >
            <Icon name={PANE_ENTRIES[id].icon} size={14} />
            <span>{PANE_ENTRIES[id].label}</span>
          </button>
        ))}
      </div>
      <SlackImport />
    </nav>
  );
}

interface SectionHeadProps {
  title: string;
  action?: string;
  onAction?(): void;
}

const SectionHead = ({ title, action, onAction }: SectionHeadProps) => (
  <div className="spaces-section">
    <h3>{title}</h3>
    {action && <IconButton icon="plus" size={13} label={action} onClick={onAction} />}
  </div>
);

interface ChannelEntryProps {
  channel: SpacesChannel;
  isOnline: boolean;
  isOpen: boolean;
  onOpen(): void;
}

function ChannelEntry({ channel, isOnline, isOpen, onOpen }: ChannelEntryProps) {
  const { kind, name, unread } = channel;
  return (
    <button
      type="button"
      className={`spaces-entry ${unread > 0 ? "is-unread" : ""}`}
      aria-current={isOpen ? "page" : undefined}
      onClick={onOpen}
    >
      {kind === "dm" ? <PresenceDot isOnline={isOnline} /> : <span>{kind === "private" ? "🔒" : "#"}</span>}
      <span className="spaces-name">{name}</span>
      {unread > 0 && (
        <small role="img" aria-label={`${unread} unread`}>
          {unread > 99 ? "99+" : unread}
        </small>
      )}
    </button>
  );
}

export const PresenceDot = ({ isOnline }: { isOnline: boolean }) => (
  <span
    className={`spaces-dot ${isOnline ? "is-online" : ""}`}
    role="img"
    aria-label={isOnline ? "Online" : "Offline"}
  />
);
