/*
 * Edits an environment, or makes one when none is given. Name, description and spec form one draft
 * that is sent only on saving, with the change note kept as a second draft beside it. Typed text
 * stays as it is until then; trimming and dropping of blank lines happen on the way out.
 * Credentials, readiness, the setup agent and the history need an existing environment and so
 * appear only for one; they get the parent's callbacks directly and take no part in the draft.
 */
import { useEffect } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { CheckField } from "../../app/controls/CheckField.tsx";
import { ChoiceField } from "../../app/controls/ChoiceField.tsx";
import { NumberField } from "../../app/controls/NumberField.tsx";
import { TextArea, TextField } from "../../app/controls/TextField.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { useDraft, useRecordDraft } from "../../app/useDraft.ts";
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
/**
 * Limits the field and is applied again in readHours, because a typed number can exceed a field's
 * maximum.
 */
const MOST_HOURS = 168;

/**
 * Reads whole hours, or null for no rebuild: "12.5" gives 12 and "500" gives 168, while "0", "-3"
 * and an empty field give null, which the editor shows as an empty field.
 */
function readHours(text: string): number | null {
  const hours = Number.parseInt(text, 10);
  return hours > 0 ? Math.min(hours, MOST_HOURS) : null;
}

/**
 * The part of an environment the draft covers. Id, version and secrets stay outside, so typing
 * can't alter them.
 */
type Content = Pick<CloudEnvironment, "name" | "description" | "spec">;
const contentOf = (env?: CloudEnvironment): Content => ({
  name: env?.name ?? "",
  description: env?.description ?? "",
  spec: env?.spec ?? defaultEnvironmentSpec(),
});

/**
 * Joins before splitting, so an entry that itself contains a line break becomes separate lines; a
 * missing list gives an empty one.
 */
const withoutEmpty = (lines: readonly string[] = []) => splitNonEmptyLines(lines.join("\n"));

/** The fields are filled when it opens; what is reloaded later changes only the sections below them. */
export function EnvironmentEditor({ env, onChanged, onError, onClose }: EnvironmentEditorProps) {
  // All new environments share one name here, as their id is undefined, whereas each existing one
  // has its own.
  const draft = useRecordDraft(`environment ${env?.id}`, contentOf(env));
  const { name, description, spec } = draft.fields;
  // Kept apart from the record's draft, since a note describes a version and is no field of the
  // environment. It must therefore be cleared separately on saving and on cancelling.
  const [note, setNote] = useDraft(`note on environment ${env?.id}`, "");
  const { running, attempt } = useAttempt<"save">(onError);
  // The built-in sizes fill the choice until the service answers. An empty answer hides the choice
  // altogether.
  const { data: sizes = MACHINE_SIZES } = useCloudQuery(["machine-sizes"], listMachineSizes, {
    refreshEvery: false,
  });
  // The draft takes the spec as a whole, so the other fields are spread in first; passing only the
  // changed ones would lose the rest.
  const change = (fields: Partial<EnvironmentSpec>) => draft.change({ spec: { ...spec, ...fields } });
  useEffect(() => {
    // The surrounding settings pane does the scrolling and keeps its position when the editor
    // takes the place of other content, so it is moved to the top once, on opening.
    document.querySelector(".settings-content")?.scrollTo(0, 0);
  }, []);

  const send = (typed: Content, read: Content) => {
    // Cleaned here and not while typing: the text areas need their empty lines, or pressing Enter
    // would have no effect. Setup lines "a", "" and "b" are sent as "a" and "b", and repositories
    // with a blank address are left out.
    const fields = {
      name: typed.name.trim(),
      description: typed.description.trim(),
      spec: {
        ...typed.spec,
        repos: typed.spec.repos.filter(({ url }) => url.trim()),
        setup_commands: withoutEmpty(typed.spec.setup_commands),
        egress_allowlist: withoutEmpty(typed.spec.egress_allowlist),
      },
    };
    // An update also carries the content as it was read, next to the typed one. The note is added
    // only if it isn't blank: spreading an empty string adds no field.
    return env
      ? updateEnvironment(env.id, { ...fields, read, ...(note.trim() && { note: note.trim() }) })
      : createEnvironment(fields);
  };
  const save = async () => {
    // Applies the same trimming as send, so a name of blanks or a single repository row without an
    // address stops here, before any request.
    if (!name.trim() || !spec.repos.some(({ url }) => url.trim())) return onError(INCOMPLETE);
    // On failure the editor stays open with the draft and the note intact.
    if (!(await attempt("save", () => draft.save(send)))) return;
    setNote("");
    // Awaited before closing, so that the parent has reloaded by the time the editor disappears.
    await onChanged();
    onClose();
  };
  const cancel = () => {
    // Ends the record's draft explicitly; merely closing would leave that to no one, and the typed
    // fields are meant to go with a cancel.
    draft.end();
    setNote("");
    onClose();
  };
  // Builds the three single-line spec fields alike. The field name doubles as the key of the
  // change, so "test_command" changes only spec.test_command.
  const text = (field: "test_command" | "start_command" | "preview_url", label: string, example: string) => (
    <TextField
      className="cloud-code"
      label={label}
      placeholder={example}
      value={spec[field] ?? ""}
      onChange={({ target }) => change({ [field]: target.value })}
    />
  );
  // Saving an existing environment makes a new version, which the history below and the number in
  // the heading refer to.
  const saveLabel = env ? "Save new version" : "Create";
  return (
    <div className="cloud-editor">
      <header className="cloud-editor-head">
        <h2>{env ? `${env.name} · v${env.version}` : "New environment"}</h2>
        <Button onClick={cancel}>Cancel</Button>
        <Button variant="primary" disabled={running !== null} onClick={() => void save()}>
          {running ? "Saving…" : saveLabel}
        </Button>
      </header>
      <TextField
        autoFocus
        label="Name"
        placeholder="Web app"
        value={name}
        onChange={({ target }) => draft.change({ name: target.value })}
      />
      <TextField
        label="Description"
        placeholder="What agents using this environment work on"
        value={description}
        onChange={({ target }) => draft.change({ description: target.value })}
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
          value={(spec.setup_commands ?? []).join("\n")}
          onChange={({ target }) => change({ setup_commands: target.value.split("\n") })}
        />
        <div className="cloud-grid">
          {text("test_command", "Test command", "pnpm test")}
          {text("start_command", "Start command", "pnpm dev")}
          {text("preview_url", "Preview URL", "http://localhost:3000")}
          <NumberField
            label="Refresh warm build every (hours)"
            min={1}
            max={MOST_HOURS}
            placeholder="off"
            value={String(spec.rebuild_every_hours ?? "")}
            onChange={(text) => change({ rebuild_every_hours: readHours(text) })}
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
          value={(spec.egress_allowlist ?? []).join("\n")}
          onChange={({ target }) => change({ egress_allowlist: target.value.split("\n") })}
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
