import { useState } from "react";
import { Button } from "../controls/Button.tsx";
import { TextField } from "../controls/TextField.tsx";
import "./suite.css";

interface AddFormProps {
  /** Name of the field, shown while it is empty: "New issue title". */
  label: string;
  /** What comes into being: "Issue". */
  action: string;
  /** Answers whether it worked; else the text stays. */
  onAdd(title: string): Promise<boolean>;
}

/** Makes a new record of nothing but its title. */
export function AddForm({ label, action, onAdd }: AddFormProps) {
  const [title, setTitle] = useState("");
  const [busy, setBusy] = useState(false);
  const add = async () => {
    if (!title.trim() || busy) return;
    setBusy(true);
    if (await onAdd(title.trim())) setTitle("");
    setBusy(false);
  };
  return (
    <form
      className="suite-add"
      onSubmit={(event) => {
        event.preventDefault();
        void add();
      }}
    >
      <TextField
        aria-label={label}
        placeholder={label}
        maxLength={200}
        spellCheck
        value={title}
        onChange={({ target }) => setTitle(target.value)}
      />
      <Button type="submit" variant="primary" icon="plus" busy={busy} disabled={!title.trim()}>
        {action}
      </Button>
    </form>
  );
}
