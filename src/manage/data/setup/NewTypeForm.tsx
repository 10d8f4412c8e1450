/*
 * A form that defines an object type from a name and a text with one property per line. The text
 * is parsed anew at each render, and the result fills the choices for key and title as well as the
 * request. The forms for sources and actions pick a type; this one needs none.
 */
import { ChoiceField } from "../../../app/controls/ChoiceField.tsx";
import { TextArea, TextField } from "../../../app/controls/TextField.tsx";
import { useDraft } from "../../../app/useDraft.ts";
import { createObjectType } from "../client.ts";
import { parsePropertyLines, toApiName } from "./reading.ts";
import { type Change, SetupForm } from "./SetupForm.tsx";

/**
 * A starting example that shows both ways to write a line: "name" alone becomes a string,
 * "amount:number" states its type. It also contains the default key and title.
 */
const START = "id\nname\nstatus\namount:number\ndue:date";

export function NewTypeForm({ change }: { change: Change }) {
  const [name, setName, sendOnce] = useDraft("name of an object type", "");
  const [text, setText] = useDraft("properties of an object type", START);
  // Kept as chosen even while the text lacks it. If "id" is edited away and "code" is now first,
  // existing answers "code"; once "id" is typed again, it is the key again.
  const [key, setKey] = useDraft("key of an object type", "id");
  const [title, setTitle] = useDraft("title of an object type", "name");
  // Derived and not stored, so the choices can't lag behind the text. If it is empty, existing
  // answers "".
  const properties = parsePropertyLines(text);
  /** The text may have lost a property that was chosen. */
  const existing = (chosen: string) =>
    (properties.find((one) => one.name === chosen) ?? properties[0])?.name ?? "";
  // Callers pass the value through existing, so that the field shows the same property that create
  // would send.
  const choice = (part: string, value: string, onChange: (name: string) => void) => (
    <ChoiceField
      label={`${part} property`}
      title={`${part} property`}
      value={value}
      choices={properties.map((one) => [one.name, one.name])}
      onChange={onChange}
    />
  );
  const create = async () => {
    // Key and title go through existing here too, since the drafts may name a property that the
    // text no longer has.
    const isDone = await change(() =>
      createObjectType({
        name: name.trim(),
        api_name: toApiName(name),
        description: "",
        properties,
        key_property: existing(key),
        title_property: existing(title),
      }),
    );
    // Only the name is cleared; properties, key and title stay as a base for the next type.
    if (isDone) setName("");
  };
  return (
    <SetupForm action="Create type" disabled={!name.trim()} onSubmit={() => sendOnce(create)}>
      <TextField
        label="Name of the new type"
        placeholder="New type, e.g. Customer"
        maxLength={200}
        value={name}
        onChange={({ target }) => setName(target.value)}
      />
      {choice("Key", existing(key), setKey)}
      {choice("Title", existing(title), setTitle)}
      <TextArea
        className="data-long-field"
        label="Properties, one per line"
        data-tip="One property per line: name or name:type (string, number, boolean, date, datetime)"
        rows={4}
        spellCheck={false}
        value={text}
        onChange={({ target }) => setText(target.value)}
      />
    </SetupForm>
  );
}
