/*
 * Lists an environment's credentials and lets them be added or removed, one request at a time. The
 * stored records show a name, a hint and the build-only mark; a value exists here only between
 * typing and saving. Both actions run through the same attempt, which reports failures to the
 * parent, and each ends by having the parent reload, since the list is drawn from the env passed
 * in and not from local state.
 */
import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { CheckField } from "../../app/controls/CheckField.tsx";
import { Tag } from "../../app/controls/Tag.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { type CloudEnvironment, SHORTEST_SECRET } from "../../lib/cloudRuns/records.ts";
import { deleteEnvironmentSecret, saveEnvironmentSecret } from "../../services/controlPlane/environments.ts";
import { EditorSection } from "./EditorSection.tsx";
import { type EnvironmentSectionProps, useAttempt } from "./sections.ts";

const BUILD_ONLY = "Available while dependencies install, then discarded — the running agent never sees it";
/**
 * Only a warning: a short value can still be added.
 */
const TOO_SHORT = `A value of fewer than ${SHORTEST_SECRET} characters can't be told from other text: runs neither hide it nor keep it from being pushed.`;

/** Values go one way only. */
export function EnvironmentCredentials({
  env,
  onChanged,
  onError,
}: EnvironmentSectionProps & { env: CloudEnvironment }) {
  const [name, setName] = useState("");
  const [value, setValue] = useState("");
  const [isBuildOnly, setBuildOnly] = useState(false);
  // One running state serves both actions, so while either is under way Add and all Remove buttons
  // are disabled.
  const { running, attempt } = useAttempt<"save" | "remove">(onError);
  const add = async () => {
    // The name is trimmed, but the value is sent exactly as entered, since blanks or line breaks
    // may be part of it.
    const secret = { name: name.trim(), value, build_only: isBuildOnly };
    // After a failure the fields keep their content, so that it can be sent again.
    if (!(await attempt("save", () => saveEnvironmentSecret(env.id, secret)))) return;
    setName("");
    // Emptied before the reload is awaited, so the value doesn't linger in the form while the list
    // loads.
    setValue("");
    setBuildOnly(false);
    await onChanged();
  };
  const remove = async (secret: string) => {
    // The list is reloaded only after a removal that worked; until then the entry stays visible.
    if (await attempt("remove", () => deleteEnvironmentSecret(env.id, secret))) await onChanged();
  };
  return (
    <EditorSection
      title="Credentials"
      hint="Stored encrypted. Runs on this environment's repositories get them when whoever starts the run may write to those, and what runs there can read them. Runs hide their values and push no file that holds one, so a mere setting such as “production” doesn't belong here. Give an environment only the credentials its work needs — a docs agent has no reason to hold a payments key."
    >
      {env.secrets.length > 0 && (
        <ul className="cloud-lines">
          {env.secrets.map(({ name: secret, hint = "", build_only }) => (
            <li key={secret}>
              <span>
                <code>{secret}</code> <span className="cloud-muted">••••{hint}</span>{" "}
                {build_only && (
                  <span data-tip={BUILD_ONLY} title={BUILD_ONLY}>
                    <Tag>build only</Tag>
                  </span>
                )}
              </span>
              <Button
                aria-label={`Remove ${secret}`}
                disabled={running !== null}
                onClick={() => void remove(secret)}
              >
                Remove
              </Button>
            </li>
          ))}
        </ul>
      )}
      <form
        className="cloud-secret"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          void add();
        }}
      >
        <TextField
          className="cloud-code"
          aria-label="Name of the credential"
          placeholder="NPM_TOKEN"
          value={name}
          onChange={({ target }) => setName(target.value.toUpperCase())}
        />
        <TextField
          type="password"
          autoComplete="new-password"
          aria-label="Value of the credential"
          placeholder="value"
          value={value}
          onChange={({ target }) => setValue(target.value)}
          onPaste={(event) => {
            // Trimmed only for the test: "abc" with a line break at its end is pasted as usual,
            // while a key of several lines is handled here.
            const text = event.clipboardData.getData("text");
            if (!text.trim().includes("\n")) return;
            // The field itself would join the lines of a key, which opens nothing then.
            event.preventDefault();
            // Stores the untrimmed text with its line breaks and replaces the whole value,
            // whatever was selected in the field.
            setValue(text);
          }}
        />
        <CheckField checked={isBuildOnly} onChange={setBuildOnly}>
          Build only
        </CheckField>
        <Button type="submit" variant="primary" disabled={running !== null || !name.trim() || !value}>
          {running === "save" ? "Saving…" : "Add"}
        </Button>
      </form>
      {value && value.length < SHORTEST_SECRET && <p className="cloud-hint">{TOO_SHORT}</p>}
    </EditorSection>
  );
}
