/*
 * Takes a title and instructions and hands them to the parent as a task for one member. Both texts
 * are drafts named after the member, so each member has their own. The title's draft also supplies
 * sendOnce, which wraps the sending of both. The fields are emptied only after onHandOff has
 * answered true.
 */
import type { FormEvent } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { TextArea, TextField } from "../../../app/controls/TextField.tsx";
import { useAction } from "../../../app/useAction.ts";
import { useDraft } from "../../../app/useDraft.ts";

interface HandOffFormProps {
  memberId: string;
  /** Answers whether it worked; else the texts stay. */
  onHandOff(title: string, instructions: string): Promise<boolean>;
}

export function HandOffForm({ memberId, onHandOff }: HandOffFormProps) {
  const [title, setTitle, sendOnce] = useDraft(`task title for ${memberId}`, "");
  const [instructions, setInstructions] = useDraft(`task for ${memberId}`, "");
  const { busy, run } = useAction();
  const handOff = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    void run(async () => {
      // The texts are trimmed only on their way out, so the fields keep what was typed if it
      // fails. The button tests the trimmed texts too, so a title of spaces can't be sent.
      if (!(await sendOnce(() => onHandOff(title.trim(), instructions.trim())))) return;
      setTitle("");
      setInstructions("");
    });
  };
  return (
    <form className="suite-card run-form" onSubmit={handOff}>
      <TextField
        aria-label="Task title"
        placeholder="Task title, e.g. Draft the Q3 board update"
        maxLength={200}
        spellCheck
        value={title}
        onChange={({ target }) => setTitle(target.value)}
      />
      <TextArea
        aria-label="Instructions"
        placeholder="What you need, the inputs, and what done looks like"
        maxLength={20_000}
        value={instructions}
        onChange={({ target }) => setInstructions(target.value)}
      />
      <div className="suite-bar">
        <Button type="submit" variant="primary" busy={busy} disabled={!title.trim() || !instructions.trim()}>
          Hand off
        </Button>
        <p>You'll get a notification when it's done.</p>
      </div>
    </form>
  );
}
