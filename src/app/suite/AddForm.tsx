import { useState } from "react";
import { Button } from "../controls/Button.tsx";
import { TextField } from "../controls/TextField.tsx";
import { useAction } from "../useAction.ts";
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
  const { busy, run } = useAction();
  const add = async () => {
    if (await onAdd(title.trim())) setTitle("");
  };
  return (
    <form
      className="suite-add"
      onSubmit={(event) => {
        event.preventDefault();
        if (title.trim()) void run(add);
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
