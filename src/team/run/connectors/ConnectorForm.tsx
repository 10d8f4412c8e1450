/*
 * Collects the credentials and the sender list for one chat app and sends them as a new connector
 * of a member. The chosen kind picks an entry of CHAT_APPS, and that entry decides which inputs
 * appear, so nothing here is written for a single app. A submit runs inside the run of useAction,
 * whose busy flag and error text the form shows. The parent hears of the new connector only after
 * the request has succeeded.
 */
import { type FormEvent, useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { ChoiceField } from "../../../app/controls/ChoiceField.tsx";
import { TextField } from "../../../app/controls/TextField.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useAction } from "../../../app/useAction.ts";
import type { ConnectorKind, RunConnector, TeamMember } from "../../../lib/agentTeam/records.ts";
import { addConnector } from "../client.ts";
import { CHAT_APPS, parseSenderList } from "./chatApps.ts";

interface ConnectorFormProps {
  member: TeamMember;
  /** What was typed stays while the form is closed. */
  isOpen: boolean;
  onDone(connector: RunConnector): void;
}

export function ConnectorForm({ member, isOpen, onDone }: ConnectorFormProps) {
  const [kind, setKind] = useState<ConnectorKind>("slack");
  // Keyed by the field keys of the chosen app, such as bot_token. A field nobody has typed in has
  // no entry: it shows as empty and is absent from what is sent.
  const [credentials, setCredentials] = useState<Record<string, string>>({});
  const [senders, setSenders] = useState("");
  const { busy, error, run } = useAction();
  const connect = async (event: FormEvent) => {
    event.preventDefault();
    await run(async () => {
      const allowed_senders = parseSenderList(senders);
      const connector = await addConnector(member.id, { kind, credentials, allowed_senders });
      // Reached only when addConnector has resolved. After a failure the typed values are still
      // there for another try. The kind isn't reset, so the form opens next time with the same
      // app.
      setCredentials({});
      setSenders("");
      onDone(connector);
    });
  };
  // Must stay below the hooks, since React needs the same hooks to run in each render. Returning
  // null here, instead of leaving the form out in the parent, is what keeps its state while it is
  // closed.
  if (!isOpen) return null;
  const app = CHAT_APPS[kind];
  return (
    <form className="suite-card run-form" onSubmit={connect}>
      <ChoiceField
        label="Chat app"
        value={kind}
        choices={Object.entries(CHAT_APPS).map(([id, { name }]) => [id, name] as const)}
        onChange={(next) => {
          setKind(next as ConnectorKind);
          // Slack and Telegram share the key bot_token. Without this, a token typed for one would
          // show up in the field of the other and be sent with it.
          setCredentials({});
        }}
      />
      {app.fields.map(({ key, label, isSecret }) => (
        <TextField
          key={`${kind} ${key}`}
          type={isSecret ? "password" : "text"}
          autoComplete={isSecret ? "new-password" : "off"}
          aria-label={label}
          placeholder={label}
          value={credentials[key] ?? ""}
          onChange={({ target }) => setCredentials((now) => ({ ...now, [key]: target.value }))}
        />
      ))}
      <TextField
        aria-label={app.senders}
        placeholder={app.senders}
        value={senders}
        onChange={({ target }) => setSenders(target.value)}
      />
      <div className="suite-bar">
        <Button type="submit" variant="primary" disabled={busy}>
          {busy ? "Checking…" : "Connect"}
        </Button>
        <p>
          Messages become tasks for {member.name}, billed to you. Credentials are encrypted and never shown
          again.
        </p>
      </div>
      <SuiteError text={error} />
    </form>
  );
}
