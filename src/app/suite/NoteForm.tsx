import type { ReactNode } from "react";
import { Button } from "../controls/Button.tsx";
import { TextArea } from "../controls/TextField.tsx";
import { useDraft } from "../useDraft.ts";
import "./suite.css";

interface NoteFormProps {
  label: string;
  /** What the note belongs to, for a text that isn't sent yet: "issue OPS-12". */
  about: string;
  /** Default: "Send". */
  action?: string;
  maxLength?: number;
  /** Answers whether it worked; else the text comes back. */
  onSend(text: string): Promise<boolean>;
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
  children,
}: NoteFormProps) {
  const [text, setText] = useDraft(`note on ${about}`, "");
  const send = async () => {
    if (!text.trim()) return;
    setText("");
    // Meanwhile the user may have begun with the next one.
    if (!(await onSend(text.trim()))) setText((now) => now || text);
  };
  return (
    <form
      className="suite-note"
      onSubmit={(event) => {
        event.preventDefault();
        void send();
      }}
    >
      <TextArea
        aria-label={label}
        placeholder={label}
        rows={2}
        maxLength={maxLength}
        value={text}
        onChange={({ target }) => setText(target.value)}
        onKeyDown={(event) => {
          if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey)) return;
          event.preventDefault();
          void send();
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
