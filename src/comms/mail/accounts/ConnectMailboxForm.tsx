/*
 * Collects what is needed to connect a mailbox and hands it to addMailAccount. Server settings are
 * derived from the typed address on every render until the user chooses to enter them, after which
 * the entered ones win. Submitting runs through useAction, which supplies the busy state and the
 * error text shown in the form, and onDone is called once the account has been added.
 */
import { type FormEvent, useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { TextField } from "../../../app/controls/TextField.tsx";
import { useAction } from "../../../app/useAction.ts";
import { addMailAccount } from "../backend.ts";
import { MailServerFields } from "./MailServerFields.tsx";
import {
  genericMailPreset,
  isOutlookFamilyAddress,
  type MailPreset,
  mailPresetForAddress,
} from "./presets.ts";
import "./connectMailbox.css";

/**
 * Without onCancel no Cancel button is drawn, as on the start page, where there is nothing to go
 * back to.
 */
interface ConnectMailboxFormProps {
  onDone(): void;
  onCancel?(): void;
}

/**
 * Connect stays disabled until the address contains an @ and the password isn't empty. The form is
 * noValidate, so the browser's own check of the address doesn't step in.
 */
export function ConnectMailboxForm({ onDone, onCancel }: ConnectMailboxFormProps) {
  const [email, setEmail] = useState("");
  const [name, setName] = useState("");
  const [password, setPassword] = useState("");
  const [user, setUser] = useState("");
  /** What the user entered; without it the servers follow the address. */
  const [ownServers, setOwnServers] = useState<Pick<MailPreset, "imap" | "smtp"> | null>(null);
  const { busy, error, run } = useAction();

  // Kept apart from the fallback below, because the note, the link and the "App password"
  // placeholder belong only to an address with a preset of its own.
  const preset = mailPresetForAddress(email);
  const known = preset ?? genericMailPreset(email);
  // Nothing is stored while the servers follow the address, so correcting the address changes them
  // at once. Ticking the checkbox copies the values shown at that moment into ownServers, which
  // gives the user filled fields to edit and stops later address changes from overwriting them.
  // Unticking sets null and discards the edits.
  const { imap, smtp } = ownServers ?? known;

  const connect = async (event: FormEvent) => {
    // Keeps the browser from submitting the form itself and reloading the page.
    event.preventDefault();
    await run(async () => {
      // The username counts only while the server details are open. The typed text outlives
      // unticking the box, so without the first test a hidden value would still be sent. Blank
      // input such as two spaces adds no user field at all.
      const login = ownServers && user.trim() ? { user } : {};
      await addMailAccount({ email, name, password, ...login, imap, smtp });
      // Inside the action, so a failed addMailAccount skips it and the form stays open with what
      // was typed.
      onDone();
    });
  };

  return (
    <form noValidate className="mail-connect" aria-labelledby="mail-connect-title" onSubmit={connect}>
      <h2 id="mail-connect-title">Connect a mailbox</h2>
      <p className="mail-hint">
        Mail is read and sent from this computer. Your password is kept in this computer's keychain and is
        never sent to Tarnwick.
      </p>
      <TextField
        type="email"
        label="Email address"
        autoFocus
        placeholder="you@company.com"
        autoComplete="email"
        value={email}
        onChange={(event) => setEmail(event.target.value)}
      />
      <TextField
        label="Your name"
        placeholder="Your name (shown on mail you send)"
        autoComplete="name"
        value={name}
        onChange={(event) => setName(event.target.value)}
      />
      <TextField
        type="password"
        label="Password"
        placeholder={preset?.appPasswordUrl ? "App password" : "Password"}
        value={password}
        onChange={(event) => setPassword(event.target.value)}
      />
      {preset?.note && (
        <p className="mail-hint">
          {preset.note}{" "}
          {preset.appPasswordUrl && (
            <a href={preset.appPasswordUrl} target="_blank" rel="noreferrer">
              Create one
            </a>
          )}
        </p>
      )}
      {isOutlookFamilyAddress(email) && (
        <p className="mail-hint">
          Outlook, Hotmail and Microsoft 365 mailboxes accept only Microsoft's own sign-in, which Mail doesn't
          support yet. A work mailbox whose admin allows IMAP can still be added with its server details.
        </p>
      )}
      <label className="mail-check">
        <input
          type="checkbox"
          checked={ownServers !== null}
          onChange={(event) => setOwnServers(event.target.checked ? { imap, smtp } : null)}
        />
        Enter server details myself
      </label>
      {ownServers ? (
        <>
          <TextField
            label="Username"
            placeholder="Username (if not your email)"
            value={user}
            onChange={(event) => setUser(event.target.value)}
          />
          <MailServerFields
            label="Incoming (IMAP)"
            server={imap}
            onChange={(next) => setOwnServers({ imap: next, smtp })}
          />
          <MailServerFields
            label="Outgoing (SMTP)"
            server={smtp}
            onChange={(next) => setOwnServers({ imap, smtp: next })}
          />
        </>
      ) : (
        imap.host && (
          <p className="mail-hint">
            {known.label}: {imap.host} and {smtp.host}
          </p>
        )
      )}
      {error && (
        <p className="mail-error selectable" role="alert">
          {error}
        </p>
      )}
      <div className="mail-buttons">
        <Button type="submit" variant="primary" busy={busy} disabled={!email.includes("@") || !password}>
          {busy ? "Checking…" : "Connect"}
        </Button>
        {onCancel && <Button onClick={onCancel}>Cancel</Button>}
      </div>
    </form>
  );
}
