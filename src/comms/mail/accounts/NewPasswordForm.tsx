/*
 * Asks for a new password for an account that is already connected and passes it to
 * renewMailPassword under the account's id. The typed password lives only in this form's state,
 * and useAction supplies the busy flag and the error.
 */
import { type FormEvent, useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { TextField } from "../../../app/controls/TextField.tsx";
import { useAction } from "../../../app/useAction.ts";
import type { MailAccount } from "../../../lib/bridgeTypes.ts";
import { renewMailPassword } from "../backend.ts";
import "./connectMailbox.css";

interface NewPasswordFormProps {
  account: MailAccount;
  onDone(): void;
  onCancel(): void;
}

/**
 * The password isn't reset when the account prop changes; Mailboxes keys the form by account id,
 * so another account gets a fresh, empty form.
 */
export function NewPasswordForm({ account, onDone, onCancel }: NewPasswordFormProps) {
  const [password, setPassword] = useState("");
  const { busy, error, run } = useAction();
  const save = async (event: FormEvent) => {
    event.preventDefault();
    // onDone depends on the result of run: without a truthy one the form stays open, with the
    // typed password still there for another try.
    if (await run(() => renewMailPassword(account.id, password))) onDone();
  };
  return (
    <form className="mail-connect" aria-labelledby="mail-password-title" onSubmit={save}>
      <h2 id="mail-password-title">New password for {account.email}</h2>
      <TextField
        type="password"
        label="Password"
        autoFocus
        value={password}
        onChange={(event) => setPassword(event.target.value)}
      />
      {error && (
        <p className="mail-error selectable" role="alert">
          {error}
        </p>
      )}
      <div className="mail-buttons">
        <Button type="submit" variant="primary" busy={busy} disabled={!password}>
          {busy ? "Checking…" : "Save"}
        </Button>
        <Button onClick={onCancel}>Cancel</Button>
      </div>
    </form>
  );
}
