/*
 * Edits the host, port and TLS setting of one mail server, keeping no state: each change hands the
 * parent a whole new server object.
 */
import { TextField } from "../../../app/controls/TextField.tsx";
import type { MailServer } from "../../../lib/bridgeTypes.ts";

interface MailServerFieldsProps {
  label: string;
  server: MailServer;
  onChange(server: MailServer): void;
}

/**
 * The port keeps digits only, so "99x3" becomes 993. An emptied field gives Number(""), which is
 * 0, and 0 is shown as an empty field so that the placeholder returns.
 */
export function MailServerFields({ label, server, onChange }: MailServerFieldsProps) {
  return (
    <fieldset className="mail-server">
      <legend>{label}</legend>
      <TextField
        aria-label={`${label} server`}
        placeholder="server"
        value={server.host}
        onChange={(event) => onChange({ ...server, host: event.target.value.trim() })}
      />
      <TextField
        aria-label={`${label} port`}
        placeholder="port"
        inputMode="numeric"
        value={server.port || ""}
        onChange={(event) => onChange({ ...server, port: Number(event.target.value.replace(/\D/g, "")) })}
      />
      <label className="mail-check">
        <input
          type="checkbox"
          checked={server.secure}
          onChange={(event) => onChange({ ...server, secure: event.target.checked })}
        />
        TLS
      </label>
    </fieldset>
  );
}
