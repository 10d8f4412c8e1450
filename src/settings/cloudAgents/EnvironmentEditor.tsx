import { useEffect, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { CheckField } from "../../app/controls/CheckField.tsx";
import { ChoiceField } from "../../app/controls/ChoiceField.tsx";
import { TextArea, TextField } from "../../app/controls/TextField.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { type CloudEnvironment, type EnvironmentSpec, MACHINE_SIZES } from "../../lib/cloudRuns/records.ts";
import {
  createEnvironment,
  defaultEnvironmentSpec,
  listMachineSizes,
  splitNonEmptyLines,
  updateEnvironment,
} from "../../services/controlPlane/environments.ts";
import { EditorSection } from "./EditorSection.tsx";
import { EnvironmentCredentials } from "./EnvironmentCredentials.tsx";
import { EnvironmentHistory } from "./EnvironmentHistory.tsx";
import { EnvironmentReadiness } from "./EnvironmentReadiness.tsx";
import { EnvironmentReposEditor } from "./EnvironmentReposEditor.tsx";
import { SetupAgentSection } from "./SetupAgentSection.tsx";
import { type EnvironmentSectionProps, useAttempt } from "./sections.ts";

interface EnvironmentEditorProps extends EnvironmentSectionProps {
  /** Without one, a new one is made. */
  env?: CloudEnvironment | undefined;
  onClose(): void;
}

const INCOMPLETE = "An environment needs a name and at least one repository.";
const MOST_HOURS = 168;

function readHours(text: string): number | null {
  const hours = Number.parseInt(text, 10);
  return hours > 0 ? Math.min(hours, MOST_HOURS) : null;
}

/** The fields are filled when it opens; what is reloaded later changes only the sections below them. */
export function EnvironmentEditor({ env, onChanged, onError, onClose }: EnvironmentEditorProps) {
  const [name, setName] = useState(env?.name ?? "");
  const [description, setDescription] = useState(env?.description ?? "");
  const [spec, setSpec] = useState<EnvironmentSpec>(() => env?.spec ?? defaultEnvironmentSpec());
  const [setup, setSetup] = useState(() => (spec.setup_commands ?? []).join("\n"));
  const [network, setNetwork] = useState(() => (spec.egress_allowlist ?? []).join("\n"));
  const [note, setNote] = useState("");
  const { running, attempt } = useAttempt<"save">(onError);
  const { data: sizes = MACHINE_SIZES } = useCloudQuery(["machine-sizes"], listMachineSizes);
  const change = (fields: Partial<EnvironmentSpec>) => setSpec((now) => ({ ...now, ...fields }));
  useEffect(() => {
    document.querySelector(".settings-content")?.scrollTo(0, 0);
  }, []);

  const save = async () => {
    const wanted: EnvironmentSpec = {
      ...spec,
      repos: (spec.repos ?? []).filter(({ url }) => url.trim()),
      setup_commands: splitNonEmptyLines(setup),
      egress_allowlist: splitNonEmptyLines(network),
    };
    const fields = { name: name.trim(), description: description.trim(), spec: wanted };
    if (!fields.name || wanted.repos.length === 0) return onError(INCOMPLETE);
    const isSaved = await attempt("save", () =>
      env
        ? updateEnvironment(env.id, { ...fields, ...(note.trim() && { note: note.trim() }) })
        : createEnvironment(fields),
    );
    if (!isSaved) return;
    setNote("");
    await onChanged();
    onClose();
  };
  const text = (field: "test_command" | "start_command" | "preview_url", label: string, example: string) => (
    <TextField
      className="cloud-code"
      label={label}
      placeholder={example}
      value={spec[field] ?? ""}
      onChange={({ target }) => change({ [field]: target.value })}
    />
  );
  const saveLabel = env ? "Save new version" : "Create";
  return (
    <div className="cloud-editor">
      <header className="cloud-editor-head">
        <h2>{env ? `${env.name} · v${env.version}` : "New environment"}</h2>
        <Button onClick={onClose}>Cancel</Button>
        <Button variant="primary" disabled={running !== null} onClick={() => void save()}>
          {running ? "Saving…" : saveLabel}
        </Button>
      </header>
      <TextField
        autoFocus
        label="Name"
        placeholder="Web app"
        value={name}
        onChange={({ target }) => setName(target.value)}
      />
      <TextField
        label="Description"
        placeholder="What agents using this environment work on"
        value={description}
        onChange={({ target }) => setDescription(target.value)}
      />
      <EditorSection title="Repositories">
        <EnvironmentReposEditor repos={spec.repos ?? []} onChange={(repos) => change({ repos })} />
      </EditorSection>
      <EditorSection
        title="Setup"
        hint="One command per line, run in the first repository before the agent starts. A command that fails does not abort the run — the agent is told what broke so it can report honestly instead of guessing."
      >
        <TextArea
          className="cloud-code"
          aria-label="Setup commands"
          spellCheck={false}
          placeholder={"pnpm install --frozen-lockfile\npnpm build"}
          value={setup}
          onChange={({ target }) => setSetup(target.value)}
        />
        <div className="cloud-grid">
          {text("test_command", "Test command", "pnpm test")}
          {text("start_command", "Start command", "pnpm dev")}
          {text("preview_url", "Preview URL", "http://localhost:3000")}
          <TextField
            label="Refresh warm build every (hours)"
            type="number"
            min={1}
            max={MOST_HOURS}
            placeholder="off"
            value={spec.rebuild_every_hours ?? ""}
            onChange={({ target }) => change({ rebuild_every_hours: readHours(target.value) })}
          />
          <CheckField
            checked={spec.rebuild_on_push ?? false}
            onChange={(on) => change({ rebuild_on_push: on })}
          >
            Rebuild the warm workspace when its branch gets a push
          </CheckField>
          {sizes.length > 0 && (
            <ChoiceField
              label="Machine"
              value={spec.machine ?? "medium"}
              choices={sizes.map((size) => [size, size] as const)}
              onChange={(machine) => change({ machine: machine as EnvironmentSpec["machine"] })}
            />
          )}
        </div>
        {!spec.test_command?.trim() && (
          <p className="cloud-hint">
            Without a test command nothing in the sandbox can prove a change works, and the agent will say so
            rather than claim it verified anything.
          </p>
        )}
      </EditorSection>
      <EditorSection
        title="Network"
        hint="Extra hosts this environment may reach, one per line, on top of the defaults."
      >
        <TextArea
          className="cloud-code"
          aria-label="Extra hosts"
          spellCheck={false}
          rows={3}
          placeholder={"registry.npmjs.org\napi.internal.example.com"}
          value={network}
          onChange={({ target }) => setNetwork(target.value)}
        />
      </EditorSection>
      {env && (
        <>
          <EnvironmentCredentials env={env} onChanged={onChanged} onError={onError} />
          <EnvironmentReadiness env={env} onChanged={onChanged} onError={onError} />
          <SetupAgentSection env={env} onChanged={onChanged} onError={onError} />
          <TextField
            label="Change note"
            placeholder="Why this version changed"
            value={note}
            onChange={({ target }) => setNote(target.value)}
          />
          <EnvironmentHistory env={env} onChanged={onChanged} onError={onError} />
        </>
      )}
    </div>
  );
}
