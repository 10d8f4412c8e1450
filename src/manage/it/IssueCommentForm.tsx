import { useState } from "react";
import { CheckField } from "../../app/controls/CheckField.tsx";
import { NoteForm } from "../../app/suite/NoteForm.tsx";

interface IssueCommentFormProps {
  issueId: string;
  /** Address of whoever asked by mail. */
  requester: string | null;
  onSend(text: string, isPublic: boolean): Promise<boolean>;
}

export function IssueCommentForm({ issueId, requester, onSend }: IssueCommentFormProps) {
  const [isPublic, setPublic] = useState(false);
  const send = async (text: string) => {
    const isSent = await onSend(text, isPublic);
    if (!isSent) setPublic(isPublic);
    return isSent;
  };
  return (
    <NoteForm
      label="Add a comment"
      about={`issue ${issueId}`}
      onSend={send}
      onSubmit={() => setPublic(false)}
    >
      {requester && (
        <CheckField checked={isPublic} onChange={setPublic}>
          Also email this reply to {requester}
        </CheckField>
      )}
    </NoteForm>
  );
}
