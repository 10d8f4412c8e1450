/*
 * Lets the user store, replace and clear provider keys through the desktop bridge. The section
 * holds the names of the stored secrets, never their values, and gives each row whether its own
 * name is among them. After each change a row lists the names again and passes them up, so all
 * rows follow from one list. Without a bridge there is only a notice.
 */
import { useEffect, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { SettingsRow, SettingsSection } from "../../app/controls/SettingsRows.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { useAction } from "../../app/useAction.ts";
import type { TarnwickBridge } from "../../lib/bridge.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";

/**
 * Describes one field. `isPlain` decides between a text and a password input and has no effect on
 * how the value is stored.
 */
interface KeyInfo {
  label: string;
  /** Under which it is stored. */
  name: string;
  placeholder?: string;
  /** No secret: shown while it is typed. */
  isPlain?: boolean;
}

/**
 * Each name is the storage key, the React key and what a configuration refers to, so it must be
 * unique. After a rename, the row no longer finds a value stored under the old name.
 */
const KEYS: KeyInfo[] = [
  { label: "OpenAI API Key", name: "OPENAI_API_KEY" },
  {
    label: "Override OpenAI Base URL",
    name: "OPENAI_BASE_URL",
    placeholder: "https://api.openai.com/v1",
    isPlain: true,
  },
  { label: "Anthropic API Key", name: "ANTHROPIC_API_KEY" },
  { label: "Google API Key", name: "GOOGLE_API_KEY" },
  {
    label: "Azure OpenAI Base URL",
    name: "AZURE_OPENAI_BASE_URL",
    placeholder: "https://<resource>.openai.azure.com",
    isPlain: true,
  },
  { label: "Azure Deployment Name", name: "AZURE_OPENAI_DEPLOYMENT", isPlain: true },
  { label: "Azure OpenAI API Key", name: "AZURE_OPENAI_API_KEY" },
  { label: "AWS Bedrock Access Key ID", name: "AWS_ACCESS_KEY_ID", isPlain: true },
  { label: "AWS Bedrock Secret Access Key", name: "AWS_SECRET_ACCESS_KEY" },
  { label: "AWS Region", name: "AWS_REGION", placeholder: "us-east-1", isPlain: true },
];

/** Keys in the system's keychain, which configurations name instead of holding them. */
export function ApiKeysSection() {
  // Undefined outside the desktop shell. The button, the rows and the listing all hang on it, so
  // none of them runs without it.
  const secrets = getDesktopBridge()?.secrets;
  const [isOpen, setOpen] = useState(false);
  const [stored, setStored] = useState<readonly string[]>([]);
  useEffect(() => {
    // Runs on mount, before the rows are opened, so they can show at once what is saved. If
    // listing fails, the names stay as they were and the rows can still be opened.
    secrets?.list().then(setStored, () => {});
  }, [secrets]);
  // The braces in the example are written as entities because JSX would take bare ones for an
  // expression.
  return (
    <SettingsSection title="API Keys">
      <SettingsRow
        label="Bring your own provider keys"
        description={
          secrets ? (
            <>
              Kept in this computer's keychain for MCP servers, which take them by name, such as{" "}
              <code>$&#123;secret:OPENAI_API_KEY&#125;</code>. They connect no model: that is done above.
            </>
          ) : (
            "Secure key storage is unavailable."
          )
        }
      >
        {secrets && (
          <Button aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
            {isOpen ? "Hide" : "Show"}
          </Button>
        )}
      </SettingsRow>
      {secrets &&
        isOpen &&
        KEYS.map((info) => (
          <KeyRow
            key={info.name}
            info={info}
            isStored={stored.includes(info.name)}
            secrets={secrets}
            onChanged={setStored}
          />
        ))}
    </SettingsSection>
  );
}

interface KeyRowProps {
  info: KeyInfo;
  isStored: boolean;
  secrets: TarnwickBridge["secrets"];
  /**
   * Takes the full list of stored names, not just the changed one, as it replaces the section's
   * list.
   */
  onChanged(names: string[]): void;
}

function KeyRow({ info, isStored, secrets, onChanged }: KeyRowProps) {
  const { label, name, placeholder = "Paste key…", isPlain } = info;
  // Holds only what is being typed. A stored value is never loaded into the field; dots in the
  // placeholder stand for it.
  const [text, setText] = useState("");
  const { busy, error, run } = useAction();
  // Pasted keys often carry spaces or a line end, so " abc " is saved as "abc". Text of spaces
  // alone counts as empty.
  const value = text.trim();
  const save = () =>
    run(async () => {
      // An empty field means delete, which the button offers as "Clear" only when something is
      // stored.
      const done = value ? await secrets.set(name, value) : await secrets.delete(name);
      // Listed again before the result is checked, so the rows show what the keychain holds even
      // when the save didn't succeed.
      onChanged(await secrets.list());
      // Throwing skips the reset below, so the typed text stays for another try.
      if (!done) throw new Error("This computer has no secure keychain to keep it in.");
      setText("");
    });
  // The button follows from two facts. With text it says "Save", and replaces a stored value if
  // there is one. Empty and stored, it says "Clear". Empty and not stored, it says "Save" but is
  // disabled.
  return (
    <SettingsRow label={label} description={isStored && "Saved"}>
      <form
        className="set-key"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page.
          event.preventDefault();
          void save();
        }}
      >
        <TextField
          type={isPlain ? "text" : "password"}
          aria-label={label}
          placeholder={isStored ? "••••••••" : placeholder}
          autoComplete="new-password"
          value={text}
          error={error}
          onChange={(event) => setText(event.target.value)}
        />
        <Button type="submit" variant="quiet" busy={busy} disabled={!value && !isStored}>
          {value || !isStored ? "Save" : "Clear"}
        </Button>
      </form>
    </SettingsRow>
  );
}
