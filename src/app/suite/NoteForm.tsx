import type { ReactNode, Ref } from "react";
import { Button } from "../controls/Button.tsx";
import { TextArea } from "../controls/TextField.tsx";
import "./suite.css";
import { useSending } from "./useSending.ts";

interface NoteFormProps<Choice> {
  label: string;
  /** What the note belongs to, for a text that isn't sent yet: "issue OPS-12". */
  about: string;
  /** Default: "Send". */
  action?: string;
  maxLength?: number;
  field?: Ref<HTMLTextAreaElement>;
  /** Answers whether it worked; else the text comes back, with what was chosen for it. */
  onSend(text: string, choice: Choice): Promise<boolean>;
  /** What is chosen at first, where there is a choice. */
  usual?: Choice;
  /** Controls between the text and the button. */
  children?(choice: Choice, choose: (choice: Choice) => void): ReactNode;
}

const MAX_LENGTH = 20_000;

/** Adds something to the history of a record. */
export function NoteForm<Choice = undefined>({
  label,
  about,
  action = "Send",
  maxLength = MAX_LENGTH,
  field,
  onSend,
  usual,
  children,
}: NoteFormProps<Choice>) {
  const { text, waiting, choice, write, choose, submit } = useSending(
    `note on ${about}`,
    onSend,
    usual as Choice,
  );
  return (
    <form
      className="suite-note"
      onSubmit={(event) => {
        event.preventDefault();
        submit();
      }}
    >
      <TextArea
        ref={field}
        aria-label={label}
        placeholder={label}
        hint={waiting}
        rows={2}
        maxLength={maxLength}
        value={text}
        onChange={({ target }) => write(target.value)}
        onKeyDown={(event) => {
          if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey)) return;
          event.preventDefault();
          submit();
        }}
      />
      <div className="suite-note-end">
        {children?.(choice, choose)}
        <Button type="submit" disabled={!text.trim()}>
          {action}
        </Button>
      </div>
    </form>
  );
}
