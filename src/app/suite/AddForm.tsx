import { Button } from "../controls/Button.tsx";
import { TextField } from "../controls/TextField.tsx";
import "./suite.css";
import { useSending } from "./useSending.ts";

interface AddFormProps {
  /** Name of the field, shown while it is empty: "New issue title". */
  label: string;
  /** Where it is made, by its id: "PRJ_5". */
  about?: string;
  /** What comes into being: "Issue". */
  action: string;
  /** Answers whether it worked; else the text comes back. */
  onAdd(title: string): Promise<boolean>;
}

/** Makes a new record of nothing but its title. */
export function AddForm({ label, about = "", action, onAdd }: AddFormProps) {
  const { text, write, submit } = useSending(`${label} ${about}`, onAdd);
  return (
    <form
      className="suite-add"
      onSubmit={(event) => {
        event.preventDefault();
        submit();
      }}
    >
      <TextField
        aria-label={label}
        placeholder={label}
        maxLength={200}
        spellCheck
        value={text}
        onChange={({ target }) => write(target.value)}
      />
      <Button type="submit" variant="primary" icon="plus" disabled={!text.trim()}>
        {action}
      </Button>
    </form>
  );
}
