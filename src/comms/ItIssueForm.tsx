/*
 * Turns a message or another source into an IT issue in a project that the user picks. The
 * projects are loaded first, and until there is one to choose, a note stands in place of the form.
 * The title is kept as a draft; submitting passes `create` through `sendOnce` and `run`, and the
 * outcome goes to the parent by `onCreated` or `onFailure`, as the form shows no failure of its
 * own.
 */
import { useState } from "react";
import { Button } from "../app/controls/Button.tsx";
import { Dropdown } from "../app/controls/Dropdown.tsx";
import { TextField } from "../app/controls/TextField.tsx";
import { useAction } from "../app/useAction.ts";
import { useCloudQuery } from "../app/useCloudQuery.ts";
import { useDraft } from "../app/useDraft.ts";
import type { NewItIssue } from "../lib/manage/it.ts";
import { messageOf } from "../lib/messageOf.ts";
import type { Target } from "../lib/target.ts";
import { createItIssue, listItProjects } from "../services/controlPlane/manage.ts";
import "./itIssueForm.css";

interface ItIssueFormProps {
  /** All but the project. */
  issue: Omit<NewItIssue, "project_id">;
  /** The user may change the title. */
  asksTitle?: boolean;
  createLabel: string;
  /** With what to tell: "Created OPS-12." */
  onCreated(note: string, issue: Target): void;
  onFailure(reason: string): void;
  onCancel?(): void;
}

/** Makes an IT issue of something that was said. */
export function ItIssueForm({
  issue,
  asksTitle,
  createLabel,
  onCreated,
  onFailure,
  onCancel,
}: ItIssueFormProps) {
  const projects = useCloudQuery(["it-projects"], async () =>
    (await listItProjects()).filter(({ archived }) => !archived),
  );
  // The draft is named after the message, or after the title when there is no message, so that
  // each source keeps a draft of its own.
  const [title, setTitle, sendOnce] = useDraft(
    `task of ${issue.from_message_id ?? issue.title}`,
    issue.title,
  );
  const [chosen, setChosen] = useState("");
  const { busy, run } = useAction();
  // Until the user picks one, the first project that isn't archived is taken. It's undefined while
  // loading and when there are none.
  const project_id = chosen || projects.data?.[0]?.id;

  const create = async () => {
    if (!project_id || !title.trim()) return;
    try {
      const { id, key } = await createItIssue({ ...issue, project_id, title: title.trim() });
      // Puts the draft back to the given title once the issue exists. A failure skips this and
      // keeps what was typed.
      setTitle(issue.title);
      onCreated(`Created ${key}.`, { module: "manage", kind: "issue", id });
    } catch (error) {
      onFailure(messageOf(error));
    }
  };

  // The error is checked first, as a load that failed without data would otherwise read as still
  // loading.
  if (projects.error) return <p className="it-issue-note">{projects.error}</p>;
  if (!projects.data) return <p className="it-issue-note">Loading projects…</p>;
  if (!project_id) return <p className="it-issue-note">Create a project in MANAGE → IT first.</p>;
  return (
    <form
      className="it-issue"
      onSubmit={(event) => {
        // Keeps the browser from submitting the form itself, which would load the page anew.
        event.preventDefault();
        void run(() => sendOnce(create));
      }}
    >
      {asksTitle && (
        <TextField
          aria-label="Task title"
          maxLength={200}
          value={title}
          onChange={({ target }) => setTitle(target.value)}
        />
      )}
      <Dropdown
        className="is-framed"
        label="Project"
        value={project_id}
        groups={[
          { options: projects.data.map(({ id, key, name }) => ({ value: id, label: `${key} · ${name}` })) },
        ]}
        onChange={setChosen}
      />
      <Button type="submit" variant="primary" busy={busy} disabled={!title.trim()}>
        {createLabel}
      </Button>
      {onCancel && (
        <Button
          variant="quiet"
          onClick={() => {
            // Cancelling drops the edited title, so that the form begins with the given one next
            // time.
            setTitle(issue.title);
            onCancel();
          }}
        >
          Cancel
        </Button>
      )}
    </form>
  );
}
