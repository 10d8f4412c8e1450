/*
 * A form that adds a source which fills one object type, by file upload or from an HTTPS endpoint.
 * Name, address and header name share one draft, while the header value lives in plain state. On
 * submit, create sends only what the chosen kind needs and resets the fields once change reports
 * success.
 */
import { useState } from "react";
import { ChoiceField } from "../../../app/controls/ChoiceField.tsx";
import { TextField } from "../../../app/controls/TextField.tsx";
import { useDraft } from "../../../app/useDraft.ts";
import type { DataSource, ObjectType } from "../../../lib/manage/data.ts";
import { createDataSource } from "../client.ts";
import { type Change, SetupForm } from "./SetupForm.tsx";
import { TypeChoice } from "./TypeChoice.tsx";

/**
 * The blank draft, whose keys are also the ids that field accepts.
 */
const EMPTY = { name: "", url: "", header_name: "" };

export function NewSourceForm({ types, change }: { types: readonly ObjectType[]; change: Change }) {
  const [chosen, setChosen] = useDraft("type of a source", "");
  const [kind, setKind] = useDraft<DataSource["kind"]>("kind of a source", "upload");
  const [fields, setFields, sendOnce] = useDraft("new source", EMPTY);
  /** A secret, which isn't kept on this computer. */
  const [header_value, setHeaderValue] = useState("");
  // Falls back to the first type if the draft's id fits none; undefined only when there are no
  // types.
  const type = types.find(({ id }) => id === chosen) ?? types[0];
  // Trimmed once for both uses: a name of spaces alone disables the button, and the same trimmed
  // text is sent.
  const name = fields.name.trim();

  const create = async () => {
    const { url, header_name } = fields;
    // A header counts only with both halves. With a name but no value this is {}, which adds
    // nothing to the request.
    const header = header_name && header_value ? { header_name, header_value } : {};
    // For an upload the last spread is of false, which adds no keys, so an address typed before
    // switching the kind isn't sent.
    const isDone = await change(() =>
      createDataSource({
        name,
        kind,
        type_id: type?.id ?? "",
        ...(kind === "http" && { url, schedule: "daily", ...header }),
      }),
    );
    if (!isDone) return;
    // The header's name stays for the next source, but the secret value has to be typed again.
    setFields({ ...EMPTY, header_name });
    setHeaderValue("");
  };
  // The parameter type is that of the input and hides the object type above. The update works on
  // the latest draft, so the other two fields are kept.
  const field = (id: keyof typeof EMPTY, label: string, hint: string, type?: "url") => (
    <TextField
      label={label}
      placeholder={hint}
      type={type}
      value={fields[id]}
      onChange={({ target }) => setFields((now) => ({ ...now, [id]: target.value }))}
    />
  );
  return (
    <SetupForm action="Add source" disabled={!name || !type} onSubmit={() => sendOnce(create)}>
      {field("name", "Name of the new source", "Source name")}
      <TypeChoice label="Fills the type" types={types} chosen={type} onChoose={setChosen} />
      <ChoiceField
        label="Comes from"
        value={kind}
        choices={[
          ["upload", "File upload"],
          ["http", "HTTPS endpoint"],
        ]}
        onChange={(id) => setKind(id as DataSource["kind"])}
      />
      {kind === "http" && (
        <>
          {field("url", "Address", "https://…", "url")}
          {field("header_name", "Auth header", "Auth header (optional)")}
          <TextField
            label="Header value"
            placeholder="Header value"
            type="password"
            value={header_value}
            onChange={({ target }) => setHeaderValue(target.value)}
          />
        </>
      )}
    </SetupForm>
  );
}
