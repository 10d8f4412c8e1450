import type { ReactNode } from "react";
import { Button } from "../controls/Button.tsx";
import { TextField } from "../controls/TextField.tsx";
import "./suite.css";
import { useSending } from "./useSending.ts";

interface AddFormProps<Choice> {
  /** Name of the field, shown while it is empty: "New issue title". */
  label: string;
  /** Where it is made, by its id: "PRJ_5". */
  about?: string;
  /** What comes into being: "Issue". */
  action: string;
  /** Answers whether it worked; else the text comes back, with what was chosen for it. */
  onAdd(title: string, choice: Choice): Promise<boolean>;
  /** What is chosen at first, where there is a choice. */
  usual?: Choice;
  /** Controls before the field. */
  children?(choice: Choice, choose: (choice: Choice) => void): ReactNode;
}

/** Makes a new record of nothing but its title. */
export function AddForm<Choice = undefined>(props: AddFormProps<Choice>) {
  const { label, about = "", action, onAdd, usual, children } = props;
  const { text, waiting, choice, write, choose, submit } = useSending(
    `${label} ${about}`,
    onAdd,
    usual as Choice,
  );
  return (
    <form
      className="suite-add"
      onSubmit={(event) => {
        event.preventDefault();
        submit();
      }}
    >
      {children?.(choice, choose)}
      <TextField
        aria-label={label}
        placeholder={label}
        hint={waiting}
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
