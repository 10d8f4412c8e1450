import { useState } from "react";
import { ChoiceField } from "../../app/controls/ChoiceField.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import type { CoreRepository, CoreVisibility } from "../../lib/hostedGit/records.ts";
import { createCoreRepo } from "../../services/hostedGit/client.ts";
import { CoreForm } from "./CoreForm.tsx";

interface CoreNewRepoFormProps {
  onCreated(repository: CoreRepository): void;
  onCancel(): void;
}

export function CoreNewRepoForm({ onCreated, onCancel }: CoreNewRepoFormProps) {
  const [name, setName] = useState("");
  const [description, setDescription] = useState("");
  const [branch, setBranch] = useState("main");
  const [visibility, setVisibility] = useState<CoreVisibility>("private");
  const create = async () => {
    const default_branch = branch.trim() || "main";
    const fields = { name: name.trim(), description: description.trim(), default_branch, visibility };
    onCreated(await createCoreRepo(fields));
  };
  return (
    <CoreForm
      title="New repository"
      action={(busy) => (busy ? "Creating…" : "Create repository")}
      isComplete={name.trim() !== ""}
      onSubmit={create}
      onCancel={onCancel}
    >
      <TextField
        label="Name"
        autoFocus
        placeholder="payments-api"
        maxLength={100}
        value={name}
        onChange={({ target }) => setName(target.value)}
      />
      <TextField
        label="Description"
        placeholder="What lives in this repository"
        spellCheck
        value={description}
        onChange={({ target }) => setDescription(target.value)}
      />
      <div className="core-fields">
        <TextField label="Default branch" value={branch} onChange={({ target }) => setBranch(target.value)} />
        <ChoiceField
          label="Visibility"
          value={visibility}
          choices={[
            ["private", "Private — only you"],
            ["internal", "Internal — the whole workspace"],
          ]}
          onChange={(value) => setVisibility(value as CoreVisibility)}
        />
      </div>
    </CoreForm>
  );
}
