import { useState } from "react";
import { ItIssueForm } from "../../ItIssueForm.tsx";
import type { SpacesMessage } from "../client.ts";

const SHOWN_MS = 1500;

/** An IT task of a message. Once it is made, the form tells its key and closes. */
export function MessageToTask({ message, onDone }: { message: SpacesMessage; onDone(): void }) {
  const [note, setNote] = useState("");
  if (note) return <p role="status">{note}</p>;
  const [firstLine = ""] = message.body.split("\n");
  return (
    <ItIssueForm
      issue={{ title: firstLine.slice(0, 200), from_message_id: message.id }}
      asksTitle
      createLabel="Create task"
      onCreated={(created) => {
        setNote(created);
        setTimeout(onDone, SHOWN_MS);
      }}
      onFailure={setNote}
      onCancel={onDone}
    />
  );
}
