/*
 * Takes the OAuth client that a user has registered by hand with a provider and stores it for one
 * server. The form shows the redirect URI and the scopes to register, trims what is entered and
 * passes it to a save step, which stores the secret, writes the client into the server's
 * definition and switches the server on. onSaved is called once all of that has worked; a failure
 * shows its message at the secret field and leaves the input in place for another try.
 */
import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { CopyButton } from "../../app/controls/CopyButton.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { messageOf } from "../../lib/messageOf.ts";
import {
  loadMergedMcpConfig,
  type McpManualClientRequired,
  saveMcpServer,
  setMcpServerEnabled,
} from "../../services/mcp/index.ts";
import { mcpClientSecretName, saveSecret } from "./secrets.ts";

interface McpClientRegistrationFormProps {
  info: McpManualClientRequired;
  name: string;
  root: string;
  onCancel(): void;
  /** The client is stored: the sign-in can begin again. */
  onSaved(): void;
}

async function saveClient(
  { info, name, root }: Pick<McpClientRegistrationFormProps, "info" | "name" | "root">,
  clientId: string,
  clientSecret: string,
): Promise<void> {
  if (!clientId) throw new Error("enter the client ID from the provider");
  // Loaded at the time of saving, so that what was changed in the definition while the form was
  // open is kept by the spread below.
  const def = (await loadMergedMcpConfig(root)).mcpServers[name];
  if (!def) throw new Error("this server is no longer in the configuration");
  const secretName = mcpClientSecretName(name);
  // Goes before the definition that refers to it, so the reference has a value by the time the
  // server is switched on. With an empty field nothing is stored, and the definition gets no
  // CLIENT_SECRET either.
  if (clientSecret) await saveSecret(secretName, clientSecret);
  // Takes the place of the whole earlier auth entry. The escaped brace keeps the outer “${” as
  // plain text: for a secret named X the definition holds “${secret:X}”, not the secret itself.
  // Spreading false adds no key, so empty scopes are left out.
  const auth = {
    CLIENT_ID: clientId,
    ...(info.scopes.length > 0 && { scopes: info.scopes }),
    ...(clientSecret && { CLIENT_SECRET: `$\{secret:${secretName}}` }),
  };
  const next = { ...def, auth };
  await saveMcpServer(name, next, root);
  // Gets the same object that was just saved, so the server is switched on with the new client in
  // its definition.
  await setMcpServerEnabled(name, true, root, next);
}

/** For providers with which the user has to register an application by hand. */
export function McpClientRegistrationForm(props: McpClientRegistrationFormProps) {
  const { info, onCancel, onSaved } = props;
  const [clientId, setClientId] = useState("");
  const [clientSecret, setClientSecret] = useState("");
  const [isBusy, setBusy] = useState(false);
  const [problem, setProblem] = useState("");
  const save = async () => {
    setBusy(true);
    setProblem("");
    try {
      await saveClient(props, clientId.trim(), clientSecret.trim());
      onSaved();
    } catch (error) {
      setProblem(messageOf(error));
    }
    // Reached after success and failure alike, because the catch above doesn't throw again.
    setBusy(false);
  };
  return (
    <form
      className="server-client"
      onSubmit={(event) => {
        // Keeps the browser from submitting the form itself, which would load the page anew.
        event.preventDefault();
        void save();
      }}
    >
      <p>
        {info.authorizationServer || "This provider"} does not create app registrations automatically, so it
        needs a client ID you make yourself. Register an OAuth app with the provider using the redirect URI
        below, then paste what it gives you back here.
      </p>
      <div className="server-label">Redirect URI to register</div>
      <div className="server-redirect">
        <code className="selectable">{info.redirectUri}</code>
        <CopyButton className="btn is-secondary" text={info.redirectUri} />
      </div>
      {info.scopes.length > 0 && <p>Scopes to grant: {info.scopes.join(" ")}</p>}
      <TextField
        label="Client ID"
        placeholder="from the provider's app settings"
        value={clientId}
        onChange={(event) => setClientId(event.target.value)}
      />
      <TextField
        label="Client secret (if issued)"
        type="password"
        autoComplete="new-password"
        placeholder="stored encrypted, never written to mcp.json"
        value={clientSecret}
        error={problem}
        onChange={(event) => setClientSecret(event.target.value)}
      />
      <div className="server-actions">
        <Button type="submit" variant="primary" busy={isBusy} disabled={!clientId.trim()}>
          {isBusy ? "Saving…" : "Save and sign in"}
        </Button>
        <Button onClick={onCancel}>Cancel</Button>
      </div>
      {info.detail && <p className="server-note">{info.detail}</p>}
    </form>
  );
}
