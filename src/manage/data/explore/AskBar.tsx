import { useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { TextField } from "../../../app/controls/TextField.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { messageOf } from "../../../lib/messageOf.ts";
import { askData } from "../client.ts";

type Answer = Awaited<ReturnType<typeof askData>>;

/** A question in plain words becomes the search below it. */
export function AskBar({ onAnswer }: { onAnswer(answer: Answer): void }) {
  const [question, setQuestion] = useState("");
  const [busy, setBusy] = useState(false);
  const [note, setNote] = useState("");
  const [error, setError] = useState<string | null>(null);
  const ask = async () => {
    const text = question.trim();
    if (text.length < 3 || busy) return;
    setBusy(true);
    setError(null);
    try {
      const answer = await askData(text);
      setNote(answer.note);
      onAnswer(answer);
    } catch (reason) {
      setError(messageOf(reason));
    } finally {
      setBusy(false);
    }
  };
  return (
    <>
      <form
        className="data-ask"
        onSubmit={(event) => {
          event.preventDefault();
          void ask();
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
        <Button type="submit" busy={busy}>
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
