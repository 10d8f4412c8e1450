/*
 * Sends a question to the server and passes the structured answer to the parent, which can use it
 * as a search. The question is kept as a draft, and the answer's note is shown below the form.
 */
import { useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { TextField } from "../../../app/controls/TextField.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useAction } from "../../../app/useAction.ts";
import { useDraft } from "../../../app/useDraft.ts";
import { askData } from "../client.ts";

/**
 * Taken from `askData`, so the two can't drift apart.
 */
type Answer = Awaited<ReturnType<typeof askData>>;

/** A question in plain words becomes the search below it. */
export function AskBar({ onAnswer }: { onAnswer(answer: Answer): void }) {
  const [question, setQuestion] = useDraft("question about data", "");
  const { busy, error, run } = useAction();
  const [note, setNote] = useState("");
  // The trimmed text is both measured and sent, while the field keeps what was typed: “ ab ”
  // counts as 2 characters and isn't asked.
  const text = question.trim();
  const ask = async () => {
    // If this throws, the lines below don't run: the earlier note stays and the parent's search
    // isn't touched.
    const answer = await askData(text);
    setNote(answer.note);
    onAnswer(answer);
  };
  return (
    <>
      <form
        className="data-ask"
        onSubmit={(event) => {
          event.preventDefault();
          if (text.length >= 3) void run(ask);
        }}
      >
        <TextField
          icon="sparkles"
          aria-label="Ask your data"
          placeholder="Ask your data, e.g. “gold customers renewing before January”"
          maxLength={2000}
          value={question}
          onChange={({ target }) => setQuestion(target.value)}
        />
        <Button type="submit" variant="primary" busy={busy}>
          {busy ? "Thinking…" : "Ask"}
        </Button>
      </form>
      {note && (
        <p className="suite-hint selectable" role="status">
          {note}
        </p>
      )}
      <SuiteError text={error} />
    </>
  );
}
