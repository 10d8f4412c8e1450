/*
 * Asks for the name of a new channel, whether it is private and, if so, who belongs to it. The
 * three inputs live in drafts under fixed keys. Submitting passes them to spaces.create, and
 * success ends the form the same way as Cancel does: the drafts are reset, then onClose is called.
 */
import { Button } from "../../../app/controls/Button.tsx";
import { TextField } from "../../../app/controls/TextField.tsx";
import { useAction } from "../../../app/useAction.ts";
import { useDraft } from "../../../app/useDraft.ts";
import type { WorkspacePerson } from "../../../services/controlPlane/people.ts";
import type { Spaces } from "../state/spaces.ts";

/**
 * One shared array is both the starting value and the reset value, so an empty choice keeps the
 * same identity from render to render.
 */
const NOBODY: readonly string[] = [];

interface NewChannelFormProps {
  spaces: Spaces;
  people: readonly WorkspacePerson[];
  onClose(): void;
}

export function NewChannelForm({ spaces, people, onClose }: NewChannelFormProps) {
  const [name, setName, sendOnce] = useDraft("name of a channel", "");
  const [isPrivate, setPrivate] = useDraft("privacy of a channel", false);
  const [members, setMembers] = useDraft<readonly string[]>("people of a channel", NOBODY);
  const { busy, run } = useAction();
  // Resetting comes before closing, so that what was typed for this channel isn't left in the
  // drafts for the next one.
  const end = () => {
    setName("");
    setPrivate(false);
    setMembers(NOBODY);
    onClose();
  };
  // People ticked before the channel was switched back to public stay in the draft but aren't
  // sent: with two ticked and Private off, member_ids is empty. Ticking Private again brings both
  // back.
  const create = async () => {
    const isDone = await spaces.create({
      name,
      private: isPrivate,
      member_ids: isPrivate ? [...members] : [],
    });
    // When creating didn't work, the form stays open with its inputs, ready for another try.
    if (isDone) end();
  };
  const others = people.filter(({ you }) => !you);
  return (
    <form
      className="spaces-form"
      aria-label="New channel"
      onSubmit={(event) => {
        // The browser would otherwise submit the form itself and load the page anew.
        event.preventDefault();
        // A name of nothing but spaces is ignored here, by the same test that disables the button.
        if (name.trim()) void run(() => sendOnce(create));
      }}
    >
      <h3>New channel</h3>
      <TextField
        autoFocus
        aria-label="Name"
        placeholder="channel-name"
        maxLength={80}
        value={name}
        onChange={({ target }) => setName(target.value)}
      />
      <label className="spaces-check">
        <input type="checkbox" checked={isPrivate} onChange={({ target }) => setPrivate(target.checked)} />
        Private (only people you add)
      </label>
      {isPrivate && others.length > 0 && (
        <fieldset className="spaces-people">
          <legend>People</legend>
          {others.map(({ id, name: person }) => (
            <label key={id} className="spaces-check">
              <input
                type="checkbox"
                checked={members.includes(id)}
                onChange={({ target }) =>
                  setMembers(target.checked ? [...members, id] : members.filter((member) => member !== id))
                }
              />
              {person}
            </label>
          ))}
        </fieldset>
      )}
      <div className="spaces-buttons">
        <Button type="submit" variant="primary" busy={busy} disabled={!name.trim()}>
          Create
        </Button>
        <Button variant="quiet" onClick={end}>
          Cancel
        </Button>
      </div>
    </form>
  );
}
