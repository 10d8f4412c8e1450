/*
 * Shows the form for one action on one object, with a value field when the action sets a property
 * and a note in either case. Both texts are drafts, and submitting hands them to the parent's
 * `onRun`. They are emptied after a success and kept after a failure, so that the user can try
 * again.
 */
import { Button } from "../../../app/controls/Button.tsx";
import { Dropdown } from "../../../app/controls/Dropdown.tsx";
import { toOptions } from "../../../app/controls/options.ts";
import { TextField } from "../../../app/controls/TextField.tsx";
import { useAction } from "../../../app/useAction.ts";
import { useDraft } from "../../../app/useDraft.ts";
import type { ObjectAction } from "../../../lib/manage/data.ts";
import { formatPropValue } from "../client.ts";

interface ActionFormProps {
  objectId: string;
  /**
   * `requires_approval` changes just the button's wording here; the submission is the same either
   * way.
   */
  action: ObjectAction;
  /** Answers whether it worked. */
  onRun(input: { value?: string; note: string }): Promise<boolean>;
}

export function ActionForm({ objectId, action, onRun }: ActionFormProps) {
  const { name, kind, requires_approval } = action;
  // An action without these settings gets an empty name and no allowed values. A non-empty
  // `allowed` gives a dropdown, an empty one a text field. Dropdown values are turned into text,
  // so a boolean true shows as “Yes” but is sent as “true”.
  const { property = "", allowed = [] } = action.config;
  // The draft's name holds both the action and the object, so text typed for one object doesn't
  // turn up under another.
  const [value, setValue, sendOnce] = useDraft(`value for ${action.id} of ${objectId}`, "");
  const [note, setNote] = useDraft(`note for ${action.id} of ${objectId}`, "");
  const { busy, run } = useAction();
  const setsProperty = kind === "set_property";
  return (
    <form
      className="data-form"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void run(async () => {
          // The value is sent just for actions that set a property. `onRun` has to answer false on
          // failure, since the two lines below would otherwise empty what the user typed.
          if (!(await sendOnce(() => onRun(setsProperty ? { value, note } : { note })))) return;
          setValue("");
          setNote("");
        });
      }}
    >
      {setsProperty && allowed.length > 0 && (
        <Dropdown
          className="is-framed"
          label={`New ${property}`}
          value={value}
          groups={toOptions([
            ["", `Choose ${property}…`],
            ...allowed.map((one) => [String(one), formatPropValue(one)] as const),
          ])}
          onChange={setValue}
        />
      )}
      {setsProperty && allowed.length === 0 && (
        <TextField
          aria-label={`New ${property}`}
          placeholder={`New ${property}`}
          value={value}
          onChange={({ target }) => setValue(target.value)}
        />
      )}
      <TextField
        aria-label="Note (optional)"
        placeholder="Note (optional)"
        maxLength={2000}
        value={note}
        onChange={({ target }) => setNote(target.value)}
      />
      <Button type="submit" busy={busy}>
        {requires_approval ? `Request ${name}` : `Run ${name}`}
      </Button>
    </form>
  );
}
