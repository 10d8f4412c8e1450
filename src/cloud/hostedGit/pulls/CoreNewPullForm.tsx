/*
 * Collects title, description and two branches for a new pull request and sends them. Each field
 * is a draft keyed by the repository id, so the texts of different repositories stay apart.
 * Submitting runs open through sendOnce; both a successful send and a cancel put the drafts back
 * to their first values.
 */
import { ChoiceField } from "../../../app/controls/ChoiceField.tsx";
import { TextArea, TextField } from "../../../app/controls/TextField.tsx";
import { useDraft } from "../../../app/useDraft.ts";
import type { CoreBranch, CorePullRequest, CoreRepository } from "../../../lib/hostedGit/records.ts";
import { openCorePull } from "../../../services/hostedGit/client.ts";
import { CoreForm } from "../CoreForm.tsx";

interface CoreNewPullFormProps {
  repository: CoreRepository;
  branches: readonly CoreBranch[];
  onCancel(): void;
  onOpened(pull: CorePullRequest): void;
}

export function CoreNewPullForm({ repository, branches, onCancel, onOpened }: CoreNewPullFormProps) {
  const { id, default_branch } = repository;
  const [title, setTitle, sendOnce] = useDraft(`title of a pull request in ${id}`, "");
  const [body, setBody] = useDraft(`pull request in ${id}`, "");
  // The first branch that isn't the default: with main and fix, the form starts as fix into main.
  // Without such a branch the source is empty and the form counts as incomplete.
  const firstSource = branches.find(({ name }) => name !== default_branch)?.name ?? "";
  const [source, setSource] = useDraft(`branch of a pull request in ${id}`, firstSource);
  const [target, setTarget] = useDraft(`target of a pull request in ${id}`, default_branch);
  const choices = branches.map(({ name }) => [name, name] as const);
  const isPair = source !== target;
  // A rejected request leaves this function before forget, so what the user typed is kept for
  // another try.
  const open = async () => {
    const texts = { title: title.trim(), body: body.trim() };
    const pull = await openCorePull(id, { ...texts, source_branch: source, target_branch: target });
    forget();
    onOpened(pull);
  };
  // Resets to the computed defaults, not to blanks, so the next form starts with a usable pair of
  // branches.
  const forget = () => {
    setTitle("");
    setBody("");
    setSource(firstSource);
    setTarget(default_branch);
  };
  return (
    <CoreForm
      title="New pull request"
      action={() => (isPair ? "Open pull request" : "Pick two branches")}
      isComplete={title.trim() !== "" && source !== "" && isPair}
      onSubmit={() => sendOnce(open)}
      onCancel={() => {
        forget();
        onCancel();
      }}
    >
      <TextField
        label="Title"
        autoFocus
        spellCheck
        maxLength={300}
        value={title}
        onChange={({ target: field }) => setTitle(field.value)}
      />
      <div className="core-fields">
        <ChoiceField label="From" value={source} choices={choices} onChange={setSource} />
        <ChoiceField label="Into" value={target} choices={choices} onChange={setTarget} />
      </div>
      <TextArea
        label="Description"
        rows={3}
        spellCheck
        value={body}
        onChange={({ target: field }) => setBody(field.value)}
      />
    </CoreForm>
  );
}
