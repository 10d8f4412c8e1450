/*
 * Lists everybody else in the workspace with a dot for who is online, and opens a conversation
 * with the one clicked. It holds no state: people and presence come from the spaces state, and the
 * choice goes to spaces.writeTo.
 */
import { Button } from "../../../app/controls/Button.tsx";
import { SideEntry } from "../../../app/suite/SideList.tsx";
import { PresenceDot } from "../SpacesSidebar.tsx";
import type { Spaces } from "../state/spaces.ts";
import type { SpacesState } from "../state/spacesState.ts";

interface NewMessageFormProps {
  spaces: Spaces;
  state: SpacesState;
  onClose(): void;
}

export function NewMessageForm({ spaces, state: { people, online }, onClose }: NewMessageFormProps) {
  // The user's own entry is dropped first, so the notice for an empty workspace also shows when
  // they are the only person in it.
  const others = people.filter(({ you }) => !you);
  return (
    <section className="spaces-form" aria-label="Message someone">
      <h3>Message someone</h3>
      {others.length === 0 && (
        <p className="spaces-none">
          Nobody else is in your workspace yet. Its owner invites people from the account page.
        </p>
      )}
      <div className="spaces-people">
        {others.map(({ id, name }, index) => (
          <SideEntry
            key={id}
            autoFocus={index === 0}
            onClick={() => {
              // The form closes first and doesn't wait for the conversation, so nothing here
              // depends on how writeTo ends.
              onClose();
              void spaces.writeTo(id);
            }}
          >
            <PresenceDot isOnline={online.has(id)} />
            <span className="side-name">{name}</span>
          </SideEntry>
        ))}
      </div>
      <div className="spaces-buttons">
        <Button variant="quiet" onClick={onClose}>
          Cancel
        </Button>
      </div>
    </section>
  );
}
