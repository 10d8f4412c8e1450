/*
 * Asks for the OAuth client that a user has registered by hand with a provider, and stores it with
 * the server's definition. The form shows the redirect URI and scopes to register, and takes back
 * a client ID and an optional secret. Saving goes through saveClient, and only when that succeeds
 * is the parent told to begin the sign-in again.
 */
import { useState } from "react";
import {
  loadMergedMcpConfig,
  type McpManualClientRequired,
  saveMcpServer,
  setMcpServerEnabled,
  storeClientSecret,
  takeOver,
} from "../../services/mcp/index.ts";
import { Button } from "../controls/Button.tsx";
import { CopyButton } from "../controls/CopyButton.tsx";
import { TextField } from "../controls/TextField.tsx";
import { useAction } from "../useAction.ts";
import "./mcpClientForm.css";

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
  // Comes before anything is stored: the server may have been removed while the form was open, and
  // saving would bring it back and leave a secret behind for it.
  if (!(name in (await loadMergedMcpConfig(root)).mcpServers))
    throw new Error("this server is no longer in the configuration");
  // Scopes and secret are left out altogether when empty, since spreading false or an empty string
  // adds no key. With an ID alone, auth is just CLIENT_ID. For a secret, the definition gets what
  // storeClientSecret answers, not the typed text.
  const auth = {
    CLIENT_ID: clientId,
    ...(info.scopes.length > 0 && { scopes: info.scopes }),
    ...(clientSecret && { CLIENT_SECRET: await storeClientSecret(name, clientSecret, root) }),
  };
  // The new auth comes last, so it replaces a former one as a whole: scopes or a secret from an
  // earlier registration don't linger when this one has none.
  const next = { ...(await takeOver(name, root)), auth };
  await saveMcpServer(name, next, root);
  // Gets the very definition that was just saved, auth included, so that what is switched on and
  // what is stored are the same.
  await setMcpServerEnabled(name, true, root, next);
}

/** For providers with which the user has to register an application by hand. */
export function McpClientRegistrationForm(props: McpClientRegistrationFormProps) {
  const { info, onCancel, onSaved } = props;
  const [clientId, setClientId] = useState("");
  const [clientSecret, setClientSecret] = useState("");
  const { busy: isBusy, error: problem, run } = useAction();
  const save = async () => {
    await run(async () => {
      // Both values are trimmed because pasted text often brings spaces along. A throw in here
      // skips onSaved, so no sign-in starts with a client that wasn't stored.
      await saveClient(props, clientId.trim(), clientSecret.trim());
      onSaved();
    });
  };
  return (
    <form
      className="mcp-client"
      onSubmit={(event) => {
        event.preventDefault();
        void save();
      }}
    >
      <p>
        {info.authorizationServer || "This provider"} does not create app registrations automatically, so it
        needs a client ID you make yourself. Register an OAuth app with the provider using the redirect URI
        below, then paste what it gives you back here.
      </p>
      <div className="mcp-client-label">Redirect URI to register</div>
      <div className="mcp-client-redirect">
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
      <div className="mcp-client-foot">
        <Button type="submit" variant="primary" busy={isBusy} disabled={!clientId.trim()}>
          {isBusy ? "Saving…" : "Save and sign in"}
        </Button>
        <Button onClick={onCancel}>Cancel</Button>
      </div>
      {info.detail && <p className="mcp-client-note">{info.detail}</p>}
    </form>
  );
}
