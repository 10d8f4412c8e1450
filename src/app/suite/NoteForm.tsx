import type { ReactNode } from "react";
import { Button } from "../controls/Button.tsx";
import { TextArea } from "../controls/TextField.tsx";
import "./suite.css";
import { useSending } from "./useSending.ts";

interface NoteFormProps {
  label: string;
  /** What the note belongs to, for a text that isn't sent yet: "issue OPS-12". */
  about: string;
  /** Default: "Send". */
  action?: string;
  maxLength?: number;
  /** Answers whether it worked; else the text comes back. */
  onSend(text: string): Promise<boolean>;
  /** The text has left its field; `onSend` may have to wait for the one before. */
  onSubmit?(): void;
  /** Controls between the text and the button. */
  children?: ReactNode;
}

const MAX_LENGTH = 20_000;

/** Adds something to the history of a record. */
export function NoteForm({
  label,
  about,
  action = "Send",
  maxLength = MAX_LENGTH,
  onSend,
  onSubmit,
  children,
}: NoteFormProps) {
  const { text, write, submit } = useSending(`note on ${about}`, onSend);
  const send = () => {
    if (!text.trim()) return;
    submit();
    onSubmit?.();
  };
  return (
    <form
      className="suite-note"
      onSubmit={(event) => {
        event.preventDefault();
        send();
      }}
    >
      <TextArea
        aria-label={label}
        placeholder={label}
        rows={2}
        maxLength={maxLength}
        value={text}
        onChange={({ target }) => write(target.value)}
        onKeyDown={(event) => {
          if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey)) return;
          event.preventDefault();
          send();
        }}
      />
      <div className="suite-note-end">
        {children}
        <Button type="submit" disabled={!text.trim()}>
          {action}
        </Button>
      </div>
    </form>
  );
}
