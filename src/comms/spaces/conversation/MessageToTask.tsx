/*
 * Turns a chat message into an IT issue through the shared form, then closes itself and offers to
 * open the result.
 */
import { useState } from "react";
import { showToast } from "../../../app/notices/notices.ts";
import { openTarget } from "../../../services/targets.ts";
import { ItIssueForm } from "../../ItIssueForm.tsx";
import type { SpacesMessage } from "../client.ts";

/** An IT issue of a message. */
export function MessageToTask({ message, onDone }: { message: SpacesMessage; onDone(): void }) {
  // A failure text replaces the form for as long as this component stays mounted.
  const [note, setNote] = useState("");
  if (note) return <p role="status">{note}</p>;
  // Only the first line, cut to 200 characters, is proposed as the title.
  const [firstLine = ""] = message.body.split("\n");
  return (
    <ItIssueForm
      issue={{ title: firstLine.slice(0, 200), from_message_id: message.id }}
      asksTitle
      createLabel="Create task"
      onCreated={(text, issue) => {
        onDone();
        showToast({ text, action: { label: "Open", run: () => openTarget(issue) } });
      }}
      onFailure={setNote}
      onCancel={onDone}
    />
  );
}
