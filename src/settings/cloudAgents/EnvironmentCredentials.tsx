import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { CheckField } from "../../app/controls/CheckField.tsx";
import { Tag } from "../../app/controls/Tag.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { type CloudEnvironment, SHORTEST_SECRET } from "../../lib/cloudRuns/records.ts";
import {
  deleteEnvironmentSecret,
  markEnvironmentSecret,
  saveEnvironmentSecret,
} from "../../services/controlPlane/environments.ts";
import { EditorSection } from "./EditorSection.tsx";
import { type EnvironmentSectionProps, useAttempt } from "./sections.ts";

const BUILD_ONLY = "Available while dependencies install, then discarded — the running agent never sees it";
const NOT_SECRET =
  "For a setting such as “production”: runs show its value, and may push files that hold it. Any other value is hidden, and work that holds it isn't pushed";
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
  const [isNotSecret, setNotSecret] = useState(false);
  const { running, attempt } = useAttempt<"save" | "mark" | "remove">(onError);
  const add = async () => {
    const secret = { name: name.trim(), value, build_only: isBuildOnly, not_secret: isNotSecret };
    if (!(await attempt("save", () => saveEnvironmentSecret(env.id, secret)))) return;
    setName("");
    setValue("");
    setBuildOnly(false);
    setNotSecret(false);
    await onChanged();
  };
  const mark = async (secret: string, not_secret: boolean) => {
    if (await attempt("mark", () => markEnvironmentSecret(env.id, secret, { not_secret }))) await onChanged();
  };
  const remove = async (secret: string) => {
    if (await attempt("remove", () => deleteEnvironmentSecret(env.id, secret))) await onChanged();
  };
  return (
    <EditorSection
      title="Credentials"
      hint="Stored encrypted. Runs on this environment's repositories get them when whoever starts the run may write to those, and what runs there can read them. Give an environment only the credentials its work needs — a docs agent has no reason to hold a payments key."
    >
      {env.secrets.length > 0 && (
        <ul className="cloud-lines">
          {env.secrets.map(({ name: secret, hint = "", build_only, not_secret = false }) => (
            <li key={secret}>
              <span>
                <code>{secret}</code> <span className="cloud-muted">••••{hint}</span>{" "}
                {build_only && (
                  <span data-tip={BUILD_ONLY} title={BUILD_ONLY}>
                    <Tag>build only</Tag>
                  </span>
                )}
              </span>
              <span className="cloud-actions">
                <span data-tip={NOT_SECRET} title={NOT_SECRET}>
                  <CheckField
                    aria-label={`${secret} is not secret`}
                    checked={not_secret}
                    disabled={running !== null}
                    onChange={(isMarked) => void mark(secret, isMarked)}
                  >
                    Not secret
                  </CheckField>
                </span>
                <Button
                  aria-label={`Remove ${secret}`}
                  disabled={running !== null}
                  onClick={() => void remove(secret)}
                >
                  Remove
                </Button>
              </span>
            </li>
          ))}
        </ul>
      )}
      <form
        className="cloud-secret"
        onSubmit={(event) => {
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
            const text = event.clipboardData.getData("text");
            if (!text.trim().includes("\n")) return;
            // The field itself would join the lines of a key, which opens nothing then.
            event.preventDefault();
            setValue(text);
          }}
        />
        <CheckField checked={isBuildOnly} onChange={setBuildOnly}>
          Build only
        </CheckField>
        <span data-tip={NOT_SECRET} title={NOT_SECRET}>
          <CheckField checked={isNotSecret} onChange={setNotSecret}>
            Not secret
          </CheckField>
        </span>
        <Button type="submit" variant="primary" disabled={running !== null || !name.trim() || !value}>
          {running === "save" ? "Saving…" : "Add"}
        </Button>
      </form>
      {value && value.length < SHORTEST_SECRET && !isNotSecret && <p className="cloud-hint">{TOO_SHORT}</p>}
    </EditorSection>
  );
}
