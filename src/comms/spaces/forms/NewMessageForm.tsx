import { Button } from "../../../app/controls/Button.tsx";
import { PresenceDot } from "../SpacesSidebar.tsx";
import type { Spaces, SpacesState } from "../state/spaces.ts";

interface NewMessageFormProps {
  spaces: Spaces;
  state: SpacesState;
  onClose(): void;
}

export function NewMessageForm({ spaces, state: { people, online }, onClose }: NewMessageFormProps) {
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
          <button
            key={id}
            type="button"
            className="spaces-entry"
            // biome-ignore lint/a11y/noAutofocus: the user has just asked for this list
            autoFocus={index === 0}
            onClick={() => {
              onClose();
              void spaces.writeTo(id);
            }}
          >
            <PresenceDot isOnline={online.has(id)} />
            <span className="spaces-name">{name}</span>
          </button>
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
