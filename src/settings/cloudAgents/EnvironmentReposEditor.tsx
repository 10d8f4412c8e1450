/*
 * Edits the repositories of a spec as rows of three text fields. It holds no state: every
 * keystroke, added row or removed row hands a whole new array to onChange, and the owner passes it
 * back as repos.
 */
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import type { EnvironmentSpec } from "../../lib/cloudRuns/records.ts";

type Repos = EnvironmentSpec["repos"];

interface EnvironmentReposEditorProps {
  repos: Repos;
  onChange(repos: Repos): void;
}

/**
 * The constant assertion keeps the field names as literal types, so they can index a repository
 * without a cast.
 */
const FIELDS = [
  { field: "url", label: "Clone URL", example: "https://github.com/owner/repo.git" },
  { field: "branch", label: "Branch", example: "branch" },
  { field: "path", label: "Checkout path", example: "checkout path" },
] as const;

export function EnvironmentReposEditor({ repos, onChange }: EnvironmentReposEditorProps) {
  // Copies the array and replaces one row. With index 1 and { branch: "dev" }, the second row
  // keeps its url and path, and the other rows stay the same objects. Rows are found by position,
  // so their order matters: the first is the one the agent commits to.
  const change = (index: number, fields: Partial<Repos[number]>) =>
    onChange(repos.map((repo, at) => (at === index ? { ...repo, ...fields } : repo)));
  return (
    <>
      {repos.map((repo, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: rows have no name of their own, and two may say the same.
        <div key={index} className="cloud-repo">
          {FIELDS.map(({ field, label, example }) => (
            <TextField
              key={field}
              className="cloud-code"
              aria-label={`${label} of repository ${index + 1}`}
              placeholder={example}
              value={repo[field] ?? ""}
              onChange={({ target }) => change(index, { [field]: target.value })}
            />
          ))}
          <IconButton
            icon="x"
            label="Remove this repository"
            disabled={repos.length <= 1}
            onClick={() => onChange(repos.filter((_, at) => at !== index))}
          />
        </div>
      ))}
      {repos.length > 1 && (
        <p className="cloud-hint">
          The first repository is the one the agent commits to and opens a pull request against. The rest are
          cloned alongside it for context.
        </p>
      )}
      <Button
        className="cloud-add"
        icon="plus"
        onClick={() => onChange([...repos, { url: "", branch: "", path: "" }])}
      >
        Add repository
      </Button>
    </>
  );
}
