/*
 * Collects a leave request and hands it to `onRequest`. The type has a draft of its own and stays
 * after sending, while days, half day and note share one that is cleared after a success. The
 * fields depend on each other: the first day fills in an empty last day, and a change of either
 * day drops the half day, which is a choice for a single day only.
 */
import { Button } from "../../app/controls/Button.tsx";
import { Dropdown } from "../../app/controls/Dropdown.tsx";
import { toOptions } from "../../app/controls/options.ts";
import { TextField } from "../../app/controls/TextField.tsx";
import { useAction } from "../../app/useAction.ts";
import { useDraft } from "../../app/useDraft.ts";
import { capitalize } from "../../lib/format/capitalize.ts";
import { LEAVE_TYPES, type LeaveType, type NewLeave } from "../../lib/manage/hr.ts";

/**
 * The type is left out, so a reset doesn't touch it. For `half_day`, null means the whole day.
 */
const EMPTY: Omit<NewLeave, "type"> = { starts_on: "", ends_on: "", note: "", half_day: null };

/** `onRequest` answers whether it worked; else the form stays as it is. */
export function LeaveForm({ onRequest }: { onRequest(leave: NewLeave): Promise<boolean> }) {
  const [type, setType] = useDraft<LeaveType>("type of leave", "vacation");
  const [fields, setFields, sendOnce] = useDraft("leave", EMPTY);
  const { busy, run } = useAction();
  const { starts_on, ends_on, note, half_day } = fields;
  const send = async () => {
    if (await onRequest({ ...fields, type })) setFields(EMPTY);
  };
  // Half days are offered when both days are the same. The test for a first day is needed as two
  // empty days are equal too. The dropdown works with strings, so the whole day is an empty one
  // there and is turned back into null when chosen.
  return (
    <form
      className="suite-bar"
      onSubmit={(event) => {
        event.preventDefault();
        // Nothing is checked here: the two days are marked `required` on their fields instead.
        void run(() => sendOnce(send));
      }}
    >
      <Dropdown
        className="is-framed"
        label="Type"
        value={type}
        groups={toOptions(LEAVE_TYPES.map((id) => [id, capitalize(id)] as const))}
        onChange={(id) => setType(id as LeaveType)}
      />
      <TextField
        type="date"
        label="First day"
        required
        value={starts_on}
        onChange={({ target: { value } }) => {
          // While 2027 is typed, the year is 0002 at first.
          const isWhole = value > "1000";
          // A leave of one day then needs a single entry, and a last day that is already chosen
          // stays. The dates are compared as text: “0002-05-04” sorts before “1000”, “2027-05-04”
          // after it. Without that test the unfinished year would be copied and then stay, because
          // the last day would no longer be empty.
          setFields({
            ...fields,
            starts_on: value,
            ends_on: ends_on || (isWhole ? value : ""),
            half_day: null,
          });
        }}
      />
      <TextField
        type="date"
        label="Last day"
        required
        value={ends_on}
        onChange={({ target }) => setFields({ ...fields, ends_on: target.value, half_day: null })}
      />
      {starts_on && starts_on === ends_on && (
        <Dropdown
          className="is-framed"
          label="Whole or half day"
          value={half_day ?? ""}
          groups={toOptions([
            ["", "Whole day"],
            ["am", "Morning only"],
            ["pm", "Afternoon only"],
          ])}
          onChange={(id) => setFields({ ...fields, half_day: (id || null) as NewLeave["half_day"] })}
        />
      )}
      <TextField
        className="hr-note"
        aria-label="Note (optional)"
        placeholder="Note (optional)"
        maxLength={2000}
        spellCheck
        value={note}
        onChange={({ target }) => setFields({ ...fields, note: target.value })}
      />
      <Button type="submit" variant="primary" busy={busy}>
        Request
      </Button>
    </form>
  );
}
