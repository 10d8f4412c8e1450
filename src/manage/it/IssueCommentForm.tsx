/*
 * Lets somebody comment on an issue, through the shared note form. The choice to email the comment
 * appears only if the issue has a requester's address.
 */
import { CheckField } from "../../app/controls/CheckField.tsx";
import { NoteForm } from "../../app/suite/NoteForm.tsx";

interface IssueCommentFormProps {
  issueId: string;
  /** Address of whoever asked by mail. */
  requester: string | null;
  /**
   * isPublic is the state of that checkbox, passed on with the text.
   */
  onSend(text: string, isPublic: boolean): Promise<boolean>;
}

export const IssueCommentForm = ({ issueId, requester, onSend }: IssueCommentFormProps) => (
  <NoteForm label="Add a comment" about={`issue ${issueId}`} usual={false} onSend={onSend}>
    {(isPublic, setPublic) =>
      requester && (
        <CheckField checked={isPublic} onChange={setPublic}>
          Also email this reply to {requester}
        </CheckField>
      )
    }
  </NoteForm>
);
