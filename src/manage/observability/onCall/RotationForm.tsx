/*
 * A form for a new on-call rotation: its name, the length of the shifts, the minutes until it
 * escalates and the people in order. The fields are held by useDraft under fixed names, with the
 * numbers as text until they are sent. On submit, create gathers them, derives a name for the
 * request from their content and calls onCreate under that name. Only a success empties the name
 * and the people.
 */
import { Button } from "../../../app/controls/Button.tsx";
import { CheckField } from "../../../app/controls/CheckField.tsx";
import { Dropdown } from "../../../app/controls/Dropdown.tsx";
import { NumberField } from "../../../app/controls/NumberField.tsx";
import { toOptions } from "../../../app/controls/options.ts";
import { TextField } from "../../../app/controls/TextField.tsx";
import { useAction } from "../../../app/useAction.ts";
import { useDraft } from "../../../app/useDraft.ts";
import type { NewRotation } from "../../../lib/manage/alerts.ts";
import { askUnderName } from "../../../services/controlPlane/client.ts";
import { nameSentDraft } from "../../../services/drafts.ts";

/**
 * Lengths are in hours: 168 is 7 × 24 and 336 is 14 × 24. The draft of the hours starts at "168",
 * which has to stay among them for the dropdown to show a choice.
 */
const SHIFTS = [
  [24, "Daily"],
  [168, "Weekly"],
  [336, "Every 2 weeks"],
] as const;

/**
 * One shared array, so the draft gets the same starting value on each render; a literal in the
 * call would be a new array every time.
 */
const NOBODY: readonly string[] = [];
/**
 * Used twice: for the draft of the name field and, with the content, for naming the request.
 */
const NAME = "name of a rotation";

interface RotationFormProps {
  members: readonly { id: string; name: string }[];
  /** Answers whether it worked; else the form stays as it is. */
  onCreate(rotation: NewRotation): Promise<boolean>;
}

export function RotationForm({ members, onCreate }: RotationFormProps) {
  const [name, setName] = useDraft(NAME, "");
  const [hours, setHours] = useDraft("shifts of a rotation", "168");
  const [patience, setPatience] = useDraft("patience of a rotation", "15");
  /** In the order of choosing, which is that of the shifts. */
  const [chosen, setChosen] = useDraft<readonly string[]>("people of a rotation", NOBODY);
  const { busy, run } = useAction();

  const create = async () => {
    // Everything but the moment of handoff, because the JSON of this object names the request.
    // With the moment in it, each new attempt would get another name and count as another
    // rotation. Any changed field, or another order of people, does give a new name.
    const rotation = {
      name: name.trim(),
      member_ids: [...chosen],
      rotation_hours: Number(hours),
      escalate_after_minutes: Number(patience),
      time_zone: Intl.DateTimeFormat().resolvedOptions().timeZone,
      overrides: [],
    };
    // Sent again, it begins at another moment and is still the same one.
    const isCreated = await askUnderName(nameSentDraft(NAME, JSON.stringify(rotation)), () =>
      onCreate({ ...rotation, handoff_at: new Date().toISOString() }),
    );
    // After a failure all fields stay, so pressing again sends the same content under the same
    // name. Shift length and patience stay even after a success, ready for the next rotation.
    if (isCreated) {
      setName("");
      setChosen([]);
    }
  };
  return (
    <form
      className="suite-panel obs-form"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void run(create);
      }}
    >
      <h3>New rotation</h3>
      <div className="suite-bar">
        <TextField
          className="obs-wide"
          aria-label="Name"
          placeholder="Name, e.g. Platform primary"
          maxLength={200}
          value={name}
          onChange={({ target }) => setName(target.value)}
        />
        <Dropdown
          className="is-framed"
          label="Shifts"
          value={hours}
          groups={toOptions(SHIFTS)}
          onChange={setHours}
        />
        <NumberField
          className="obs-number"
          min={1}
          required
          label="Escalate after (minutes)"
          value={patience}
          onChange={setPatience}
        />
      </div>
      <p className="suite-hint">Rotation order (starts now with the first person):</p>
      <div className="suite-bar">
        {members.map((member) => {
          // indexOf gives -1 for someone not chosen, so 0 means no place and 1 is the first. If
          // the first of three is unticked, #2 and #3 become #1 and #2; ticked again, that person
          // goes to the end as #3.
          const place = chosen.indexOf(member.id) + 1;
          return (
            <CheckField
              key={member.id}
              checked={place > 0}
              onChange={(isChosen) =>
                setChosen(isChosen ? [...chosen, member.id] : chosen.filter((id) => id !== member.id))
              }
            >
              {member.name}
              {place > 0 && ` #${place}`}
            </CheckField>
          );
        })}
      </div>
      <div>
        <Button type="submit" variant="primary" busy={busy} disabled={!name.trim() || chosen.length === 0}>
          Create rotation
        </Button>
      </div>
    </form>
  );
}
