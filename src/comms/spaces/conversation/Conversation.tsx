/*
 * Lays out one open conversation: its heading and actions, the messages, who is typing, and the
 * field to write in. The message list and the composer get the same feed, so what is written below
 * belongs to what is shown above. Actions go to the Spaces object, and the component keeps no
 * state of its own.
 */
import { Button } from "../../../app/controls/Button.tsx";
import { Icon } from "../../../app/icons/Icon.tsx";
import type { SpacesChannel } from "../client.ts";
import type { Spaces } from "../state/spaces.ts";
import type { Feed, SpacesState } from "../state/spacesState.ts";
import { typingText } from "../state/typing.ts";
import { MessageList } from "./MessageList.tsx";
import { SpacesComposer } from "./SpacesComposer.tsx";

interface ConversationProps {
  spaces: Spaces;
  state: SpacesState;
  channel: SpacesChannel;
  feed: Feed;
}

/**
 * A public channel "general" becomes "# general", while private channels and direct messages keep
 * the bare name. The heading adds a lock for private ones.
 */
const channelTitle = ({ kind, name }: Pick<SpacesChannel, "kind" | "name">): string =>
  kind === "public" ? `# ${name}` : name;

export function Conversation({ spaces, state, channel, feed }: ConversationProps) {
  const { id, kind, name, topic, member } = channel;
  // The typing line stays mounted even when nobody types, because screen readers announce changes
  // within a live region that is already there.
  return (
    <section className="spaces-talk" aria-label={channelTitle(channel)}>
      <header className="spaces-head">
        <h2>
          {kind === "private" && <Icon name="lock" size={14} />} {channelTitle(channel)}
        </h2>
        {topic && <p data-tip={topic}>{topic}</p>}
        <Button variant="quiet" icon="pin" onClick={() => spaces.showPins(id)}>
          Pinned
        </Button>
        {kind === "public" && !member && (
          <Button variant="primary" onClick={() => void spaces.join(id)}>
            Join
          </Button>
        )}
      </header>
      <MessageList spaces={spaces} feed={feed} canPin={member} onOpenThread={spaces.openThread} />
      <p className="spaces-typing" aria-live="polite">
        {typingText(state.typing)}
      </p>
      <SpacesComposer
        spaces={spaces}
        feed={feed}
        placeholder={`Message ${kind === "dm" ? "" : "#"}${name}`}
      />
    </section>
  );
}
