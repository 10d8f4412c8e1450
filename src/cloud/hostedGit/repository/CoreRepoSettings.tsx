/*
 * Edits a repository's name, description, default branch and visibility, archives or unarchives
 * it, and deletes it once its slug has been typed. The edits are held in drafts until they are
 * saved. Saving, archiving and deleting share one useAction, and with it one busy flag and one
 * error. After a save or an archive toggle the parent reloads the record, which brings the new
 * values back as props; after a delete it is told to leave.
 */
import { useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { ChoiceField } from "../../../app/controls/ChoiceField.tsx";
import { TextField } from "../../../app/controls/TextField.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useAction } from "../../../app/useAction.ts";
import { useDraft, useRecordDraft } from "../../../app/useDraft.ts";
import type { CoreBranch, CoreRepository, CoreVisibility } from "../../../lib/hostedGit/records.ts";
import { deleteCoreRepo, updateCoreRepo } from "../../../services/hostedGit/client.ts";

interface CoreRepoSettingsProps {
  repository: CoreRepository;
  branches: readonly CoreBranch[];
  onChanged(): Promise<void>;
  onDeleted(): void;
}

export function CoreRepoSettings({ repository, branches, onChanged, onDeleted }: CoreRepoSettingsProps) {
  const { id, slug, archived } = repository;
  // The id in the key keeps unsaved edits of one repository out of another's form. A null
  // description becomes an empty string, which the text field needs.
  const draft = useRecordDraft(`settings of ${id}`, {
    name: repository.name,
    description: repository.description ?? "",
    default_branch: repository.default_branch,
  });
  const { name, description, default_branch: branch } = draft.fields;
  /** Null as long as nobody has chosen here: others may have changed it meanwhile. */
  const [visibility, setVisibility] = useDraft<CoreVisibility | null>(`visibility of ${id}`, null);
  // Plain state and not a draft, so it starts empty on each mount. It has to equal the slug
  // exactly, case and spaces included, before the delete button is enabled.
  const [confirmation, setConfirmation] = useState("");
  const { busy, error, run } = useAction();
  // The reload is awaited inside the action, so the action isn't over until the parent has read
  // the record again. If the work rejects, the reload is skipped.
  const update = (work: () => Promise<unknown>) =>
    run(async () => {
      await work();
      await onChanged();
    });
  // Sends up to two requests in order: the fields, then the visibility if one was picked. When the
  // first rejects, the second isn't sent. When the second rejects, the fields are already stored
  // and the picked visibility stays in its draft for another try.
  const save = () =>
    update(async () => {
      // Trimming happens here and not while typing, so a space between two words can be typed
      // normally; " docs " is sent as "docs". The default branch travels in the remaining fields.
      await draft.save(({ name, description, ...fields }, read) =>
        updateCoreRepo(id, { ...fields, name: name.trim(), description: description.trim(), read }),
      );
      if (visibility) await updateCoreRepo(id, { visibility });
      // Null makes the field follow the repository's own value again, and keeps the next save from
      // sending a visibility nobody picked.
      setVisibility(null);
    });
  // While the branch list is empty, for instance because it is still loading, the current default
  // is offered alone, so the field has at least one choice.
  const branchNames = branches.length > 0 ? branches.map((one) => one.name) : [repository.default_branch];
  return (
    <>
      <form
        className="core-form is-plain"
        aria-label="Settings"
        onSubmit={(event) => {
          event.preventDefault();
          // Keeps a name made of blanks from being saved, by the same test that disables the
          // submit button.
          if (name.trim()) void save();
        }}
      >
        <TextField
          label="Name"
          maxLength={100}
          value={name}
          onChange={({ target }) => draft.change({ name: target.value })}
        />
        <TextField
          label="Description"
          spellCheck
          value={description}
          onChange={({ target }) => draft.change({ description: target.value })}
        />
        <div className="core-fields">
          <ChoiceField
            label="Default branch"
            value={branch}
            choices={branchNames.map((one) => [one, one])}
            onChange={(default_branch) => draft.change({ default_branch })}
          />
          <ChoiceField
            label="Visibility"
            value={visibility ?? repository.visibility}
            choices={[
              ["private", "Private"],
              ["internal", "Internal"],
            ]}
            onChange={(value) => setVisibility(value as CoreVisibility)}
          />
        </div>
        <SuiteError text={error} />
        <div className="core-buttons">
          <Button
            icon="archive"
            disabled={busy}
            onClick={() => void update(() => updateCoreRepo(id, { archived: !archived }))}
          >
            {archived ? "Unarchive" : "Archive"}
          </Button>
          <Button type="submit" variant="primary" busy={busy} disabled={!name.trim()}>
            Save changes
          </Button>
        </div>
        <p className="suite-hint">An archived repository stays readable and cloneable, but refuses pushes.</p>
      </form>
      <section className="core-danger" aria-label="Delete this repository">
        <h3>Delete this repository</h3>
        <p>
          The git history, every pull request and the whole review conversation are removed. This cannot be
          undone. Type <code className="selectable">{slug}</code> to confirm.
        </p>
        <div className="suite-bar">
          <TextField
            aria-label="Address of the repository to delete"
            placeholder={slug}
            value={confirmation}
            onChange={({ target }) => setConfirmation(target.value)}
          />
          <Button
            variant="danger"
            icon="trash"
            disabled={busy || confirmation !== slug}
            onClick={() =>
              void run(async () => {
                // Goes through run directly and not through update, because there is no repository
                // left to reload. onDeleted is reached only if the delete succeeded.
                await deleteCoreRepo(id);
                onDeleted();
              })
            }
          >
            Delete repository
          </Button>
        </div>
      </section>
    </>
  );
}
