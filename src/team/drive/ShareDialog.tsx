/*
 * Shows who a file, document or folder is shared with, and adds or removes people. The form and
 * the Remove buttons run their requests through the `act` of the query that holds the list, so one
 * error line serves both. The entered address and role are local state until the form is
 * submitted.
 */
import { type FormEvent, useState } from "react";
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { Dropdown } from "../../app/controls/Dropdown.tsx";
import { toOptions } from "../../app/controls/options.ts";
import { TextField } from "../../app/controls/TextField.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { personName } from "../../lib/format/person.ts";
import { addShare, listShares, removeShare, type ShareRole, type ShareTarget } from "./client.ts";

/**
 * The record type demands a label for each `ShareRole`, so a new role doesn't compile until it is
 * named here.
 */
const ROLES: Record<ShareRole, string> = { viewer: "Can view", editor: "Can edit" };
/**
 * The entries are pairs such as ["viewer", "Can view"], passed on in the order in which `ROLES` is
 * written.
 */
const ROLE_OPTIONS = toOptions(Object.entries(ROLES));

interface ShareDialogProps {
  target: ShareTarget;
  onClose(): void;
}

/**
 * The list distinguishes loading from empty: the hint about folder and workspace access needs an
 * answer of length 0, not absent data. The submit button shows busy once the list is there, so the
 * first load doesn't look like sharing.
 */
export function ShareDialog({ target, onClose }: ShareDialogProps) {
  const shares = useCloudQuery(["drive-shares", target], () => listShares(target));
  const [email, setEmail] = useState("");
  // New people get the weaker role unless another is chosen. The choice stays after a share, so
  // several people can be added with the same role.
  const [role, setRole] = useState<ShareRole>("viewer");
  const share = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // The address is cleared after a truthy result; otherwise it stays in the field to be
    // corrected. Trimming matches the button, which is disabled while the field holds just spaces.
    if (await shares.act(() => addShare(target, email.trim(), role))) setEmail("");
  };
  return (
    <section className="drive-box" aria-label="Share">
      <header>
        <strong>Share</strong>
        <IconButton icon="x" label="Close" onClick={onClose} />
      </header>
      <form onSubmit={(event) => void share(event)}>
        <TextField
          type="email"
          required
          aria-label="E-mail address"
          placeholder="teammate@example.com"
          autoFocus
          value={email}
          onChange={(event) => setEmail(event.target.value)}
        />
        <Dropdown
          className="is-framed"
          label="Role"
          value={role}
          groups={ROLE_OPTIONS}
          onChange={(value) => setRole(value as ShareRole)}
        />
        <Button type="submit" variant="primary" disabled={!email.trim()} busy={shares.busy && !!shares.data}>
          Share
        </Button>
      </form>
      <SuiteError text={shares.error} />
      <ul>
        {shares.data?.map((one) => (
          <li key={one.id}>
            <span data-tip={one.email}>{personName(one)}</span>
            <small>{ROLES[one.role]}</small>
            <Button variant="quiet" onClick={() => void shares.act(() => removeShare(one.id))}>
              Remove
            </Button>
          </li>
        ))}
      </ul>
      {shares.data?.length === 0 && (
        <p className="drive-hint">Only people with access through a folder or the workspace.</p>
      )}
    </section>
  );
}
