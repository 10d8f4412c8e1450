/*
 * A form that creates an action which sets one property of an object, optionally limited to
 * certain values. Its fields are drafts; on submit, create builds the request and runs it through
 * change, and the draft of the name supplies the sendOnce that wraps it.
 */
import { CheckField } from "../../../app/controls/CheckField.tsx";
import { TextField } from "../../../app/controls/TextField.tsx";
import { useDraft } from "../../../app/useDraft.ts";
import type { ObjectType } from "../../../lib/manage/data.ts";
import { createObjectAction } from "../client.ts";
import { type Change, SetupForm } from "./SetupForm.tsx";
import { TypeChoice } from "./TypeChoice.tsx";

export function NewActionForm({ types, change }: { types: readonly ObjectType[]; change: Change }) {
  const [chosen, setChosen] = useDraft("type of an action", "");
  const [name, setName, sendOnce] = useDraft("name of an action", "");
  const [property, setProperty] = useDraft("property of an action", "");
  const [allowed, setAllowed] = useDraft("values of an action", "");
  const [needsApproval, setNeedsApproval] = useDraft("approval of an action", false);
  // A draft may hold the id of a type that no longer exists, or "" at the start; both fall back to
  // the first type. With no types at all it is undefined, which disables the form.
  const type = types.find(({ id }) => id === chosen) ?? types[0];

  const create = async () => {
    // The request is awaited inside, so that the text is returned, and shown as a notice, only
    // once the action exists. The allowed values are split at commas and trimmed: "open, won"
    // becomes ["open", "won"], and an empty field gives an empty list.
    const isDone = await change(async () => {
      await createObjectAction({
        type_id: type?.id ?? "",
        name: name.trim(),
        kind: "set_property",
        config: {
          property: property.trim(),
          allowed: allowed ? allowed.split(",").map((value) => value.trim()) : [],
        },
        min_role: "member",
        requires_approval: needsApproval,
      });
      return "Action created.";
    });
    // After a failure the fields stay as typed, to be sent again.
    if (!isDone) return;
    // Type, property and approval are kept, which suits several actions on the same property.
    setName("");
    setAllowed("");
  };
  // A function that returns an element and not a component: a component defined in here would be a
  // new one at each render, and its input would lose focus while typing.
  const field = (
    label: string,
    hint: string,
    value: string,
    onChange: (text: string) => void,
    className = "",
  ) => (
    <TextField
      className={className}
      label={label}
      placeholder={hint}
      value={value}
      onChange={({ target }) => onChange(target.value)}
    />
  );
  return (
    <SetupForm
      action="Create action"
      disabled={!name.trim() || !property.trim() || !type}
      onSubmit={() => sendOnce(create)}
    >
      <TypeChoice label="For the type" types={types} chosen={type} onChoose={setChosen} />
      {field("Name of the new action", "Action name, e.g. Change status", name, setName)}
      {field("Property", "property", property, setProperty)}
      {field(
        "Allowed values",
        "allowed values (comma-separated, optional)",
        allowed,
        setAllowed,
        "data-long-field",
      )}
      <CheckField checked={needsApproval} onChange={setNeedsApproval}>
        Needs approval
      </CheckField>
    </SetupForm>
  );
}
