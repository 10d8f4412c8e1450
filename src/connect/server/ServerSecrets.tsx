/*
 * Draws one password form for each secret name that mcpSecretNames finds in a server definition.
 * The parent holds only the names that are already stored, which decide a field's placeholder; the
 * typed value lives in its own field until it is saved. After a save the names are read again and
 * the caller is told.
 */
import { useCallback, useEffect, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { useAction } from "../../app/useAction.ts";
import { mcpSecretNames } from "../../lib/mcp/launch.ts";
import { listSecretNames, type McpServerDef, saveSecret } from "../../services/mcp/index.ts";

interface ServerSecretsProps {
  def: McpServerDef;
  /** A value was stored; the server can be asked again. */
  onSaved(): void;
}

/** A field for each value that the server needs. What is stored is never shown. */
export function ServerSecrets({ def, onSaved }: ServerSecretsProps) {
  const [stored, setStored] = useState<string[]>([]);
  const load = useCallback(() => listSecretNames().then(setStored), []);
  // The void matters: an effect that returned the promise would hand React something that is not a
  // cleanup function. As load never changes, saving has to call it again by itself.
  useEffect(() => void load(), [load]);
  return (
    <div className="server-secrets">
      {mcpSecretNames(def).map((name) => (
        <SecretField
          key={name}
          name={name}
          isStored={stored.includes(name)}
          onSaved={() => {
            void load();
            onSaved();
          }}
        />
      ))}
      <p className="server-note">Values are stored in your OS keychain, never in the workspace.</p>
    </div>
  );
}

function SecretField({ name, isStored, onSaved }: { name: string; isStored: boolean; onSaved(): void }) {
  const [value, setValue] = useState("");
  const { busy, error, run } = useAction();
  const save = async () => {
    // If this throws, the steps below are skipped, so the typed value stays in the field for
    // another try.
    await saveSecret(name, value.trim());
    setValue("");
    onSaved();
  };
  return (
    <form
      className="server-secret"
      onSubmit={(event) => {
        event.preventDefault();
        void run(save);
      }}
    >
      <TextField
        label={<code>{name}</code>}
        type="password"
        autoComplete="new-password"
        placeholder={isStored ? "Stored. Type to replace it." : "Not set"}
        value={value}
        error={error}
        onChange={(event) => setValue(event.target.value)}
      />
      <Button type="submit" busy={busy} disabled={!value.trim()} aria-label={`Save ${name}`}>
        Save
      </Button>
    </form>
  );
}
