/*
 * Shows one thread beside the conversation, built from the same list and composer but with the
 * thread's own feed.
 */
import { IconButton } from "../../../app/controls/Button.tsx";
import type { SpacesChannel } from "../client.ts";
import type { Spaces } from "../state/spaces.ts";
import type { Feed } from "../state/spacesState.ts";
import { MessageList } from "./MessageList.tsx";
import { SpacesComposer } from "./SpacesComposer.tsx";

interface ThreadPanelProps {
  spaces: Spaces;
  channel: SpacesChannel;
  feed: Feed;
}

/**
 * onOpenThread is left out on purpose: without it the rows offer no reply tool and no reply count,
 * so threads don't nest.
 */
export const ThreadPanel = ({ spaces, channel, feed }: ThreadPanelProps) => (
  <aside className="spaces-panel" aria-label="Thread">
    <header className="spaces-head">
      <h2>Thread</h2>
      <IconButton icon="x" label="Close thread" onClick={spaces.closeThread} />
    </header>
    <MessageList spaces={spaces} feed={feed} canPin={channel.member} />
    <SpacesComposer spaces={spaces} feed={feed} placeholder="Reply…" />
  </aside>
);
