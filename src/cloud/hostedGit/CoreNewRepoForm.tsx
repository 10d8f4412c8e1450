/*
 * Asks for the fields of a new hosted repository and creates it. All fields live in one draft
 * object: the controls merge their changes into it, and `CoreForm` decides when it may be
 * submitted. After a success the draft goes back to its first values and the new repository is
 * handed to `onCreated`; after a failure neither happens, so what was typed is not cleared.
 */
import { ChoiceField } from "../../app/controls/ChoiceField.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { useDraft } from "../../app/useDraft.ts";
import type { CoreRepository, CoreVisibility } from "../../lib/hostedGit/records.ts";
import { createCoreRepo } from "../../services/hostedGit/client.ts";
import { CoreForm } from "./CoreForm.tsx";

interface CoreNewRepoFormProps {
  onCreated(repository: CoreRepository): void;
  onCancel(): void;
}

/**
 * Its type is also that of the fields. Without the cast, `visibility` would be a plain string,
 * which `createCoreRepo` does not accept.
 */
const FIRST = { name: "", description: "", branch: "main", visibility: "private" as CoreVisibility };

export function CoreNewRepoForm({ onCreated, onCancel }: CoreNewRepoFormProps) {
  const [fields, setFields, sendOnce] = useDraft("new repository", FIRST);
  const { name, description, branch, visibility } = fields;
  const change = (part: Partial<typeof FIRST>) => setFields((now) => ({ ...now, ...part }));
  const create = async () => {
    // An emptied branch field does not block the form: “  ” becomes “main”, and “ dev ” becomes
    // “dev”.
    const default_branch = branch.trim() || "main";
    const fields = { name: name.trim(), description: description.trim(), default_branch, visibility };
    const repository = await createCoreRepo(fields);
    // Comes before `onCreated`, because the caller may leave the page with this form at that
    // point.
    setFields(FIRST);
    onCreated(repository);
  };
  return (
    <CoreForm
      title="New repository"
      action={(busy) => (busy ? "Creating…" : "Create repository")}
      isComplete={name.trim() !== ""}
      onSubmit={() => sendOnce(create)}
      onCancel={() => {
        setFields(FIRST);
        onCancel();
      }}
    >
      <TextField
        label="Name"
        autoFocus
        placeholder="payments-api"
        maxLength={100}
        value={name}
        onChange={({ target }) => change({ name: target.value })}
      />
      <TextField
        label="Description"
        placeholder="What lives in this repository"
        spellCheck
        value={description}
        onChange={({ target }) => change({ description: target.value })}
      />
      <div className="core-fields">
        <TextField
          label="Default branch"
          value={branch}
          onChange={({ target }) => change({ branch: target.value })}
        />
        <ChoiceField
          label="Visibility"
          value={visibility}
          choices={[
            ["private", "Private — only you"],
            ["internal", "Internal — the whole workspace"],
          ]}
          onChange={(value) => change({ visibility: value as CoreVisibility })}
        />
      </div>
    </CoreForm>
  );
}
