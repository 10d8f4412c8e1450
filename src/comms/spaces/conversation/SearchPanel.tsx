/*
 * Shows a list of messages beside the conversation, with a title and contents that come ready in
 * the panel state. Choosing an entry hands the whole message to spaces.openMessage, and closing
 * goes through spaces.closeSide, so nothing is fetched or kept here.
 */
import { IconButton } from "../../../app/controls/Button.tsx";
import { formatDateTime } from "../../../lib/format/time.ts";
import type { SpacesMessage } from "../client.ts";
import type { Spaces } from "../state/spaces.ts";
import type { SidePanel } from "../state/spacesState.ts";

/** Pinned messages, or what a search has found. */
export function SearchPanel({ spaces, panel }: { spaces: Spaces; panel: SidePanel }) {
  // Missing messages and an empty list differ: without a list the body stays blank, and only a
  // list of length 0 says "Nothing here yet."
  const { title, messages, more } = panel;
  return (
    <aside className="spaces-panel" aria-label={title}>
      <header className="spaces-head">
        <h2>{title}</h2>
        <IconButton icon="x" label="Close" onClick={spaces.closeSide} />
      </header>
      <div className="spaces-found">
        {messages?.length === 0 && <p className="spaces-none">Nothing here yet.</p>}
        {messages?.map((message) => (
          <button key={message.id} type="button" onClick={() => void spaces.openMessage(message)}>
            <small>
              {placeOf(message)} · <time>{formatDateTime(message.created_at)}</time>
            </small>
            <strong>{message.author}</strong>
            <span>{message.body}</span>
          </button>
        ))}
        {more && <p className="spaces-none">These are the newest. Add a word to find older ones.</p>}
      </div>
    </aside>
  );
}

/**
 * A message without a channel name is labelled as a direct message.
 */
const placeOf = ({ channel_name }: SpacesMessage) => (channel_name ? `#${channel_name}` : "Direct message");
