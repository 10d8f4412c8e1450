/*
 * Starts an onboarding or offboarding checklist, for a person from the list or for a name that is
 * typed in. The person decides which: once one is chosen the name field is hidden, and only the id
 * is sent. A submit passes through `run` and `sendOnce` to `start`, which clears the person and
 * the name after a success but keeps kind and day, so that several can be started in a row.
 */
import { Button } from "../../app/controls/Button.tsx";
import { Dropdown } from "../../app/controls/Dropdown.tsx";
import { toOptions } from "../../app/controls/options.ts";
import { TextField } from "../../app/controls/TextField.tsx";
import { useAction } from "../../app/useAction.ts";
import { useDraft } from "../../app/useDraft.ts";
import type { ChecklistKind, HrPerson, NewChecklist } from "../../lib/manage/hr.ts";

interface ChecklistFormProps {
  people: readonly HrPerson[];
  /** Answers whether it worked. */
  onStart(checklist: NewChecklist): Promise<boolean>;
}

export function ChecklistForm({ people, onStart }: ChecklistFormProps) {
  const [kind, setKind] = useDraft<ChecklistKind>("kind of checklist", "onboarding");
  // An empty string is the choice “Someone new”, which brings up the name field.
  const [personId, setPersonId] = useDraft("person of a checklist", "");
  const [name, setName, sendOnce] = useDraft("name for a checklist", "");
  const [date, setDate] = useDraft("day of a checklist", "");
  const { busy, run } = useAction();
  // Either one will do. A name of spaces alone counts as none.
  const isReady = personId !== "" || name.trim() !== "";
  const start = async () => {
    // Just one of the two keys is sent. A name that was typed before a person was chosen stays in
    // its draft, but the id takes precedence over it.
    const subject = personId ? { subject_user_id: personId } : { subject_name: name.trim() };
    // Without a day, `date` is an empty string, and spreading that adds no keys: `starts_on` is
    // then absent, not empty. The drafts are cleared only if the answer is true, so a failed start
    // can be tried again.
    if (await onStart({ kind, ...subject, ...(date && { starts_on: date }) })) {
      setPersonId("");
      setName("");
    }
  };
  return (
    <form
      className="suite-bar"
      onSubmit={(event) => {
        event.preventDefault();
        // The same condition as on the button, tested again before anything is sent.
        if (isReady) void run(() => sendOnce(start));
      }}
    >
      <Dropdown
        className="is-framed"
        label="Kind"
        value={kind}
        groups={toOptions([
          ["onboarding", "Onboard"],
          ["offboarding", "Offboard"],
        ])}
        onChange={(id) => setKind(id as ChecklistKind)}
      />
      <Dropdown
        className="is-framed"
        label="Person"
        value={personId}
        groups={toOptions([
          ["", "Someone new (type a name)"],
          ...people.map((person) => [person.user_id, person.name] as const),
        ])}
        onChange={setPersonId}
      />
      {!personId && (
        <TextField
          className="hr-note"
          aria-label="Name"
          placeholder="Name"
          maxLength={200}
          value={name}
          onChange={({ target }) => setName(target.value)}
        />
      )}
      <TextField
        type="date"
        label={kind === "onboarding" ? "Start date" : "Last day"}
        value={date}
        onChange={({ target }) => setDate(target.value)}
      />
      <Button type="submit" variant="primary" busy={busy} disabled={!isReady}>
        Start
      </Button>
    </form>
  );
}
