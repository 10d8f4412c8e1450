/*
 * Lists the user's SSH keys and lets them add or revoke one. The query `keys` supplies the rows,
 * the error above them and the busy state that disables the buttons for refreshing and revoking.
 * Adding goes through a form of its own, which shows its own error; on success the form closes and
 * the list is read again. The typed name and key are drafts, emptied on success and on cancel.
 */
import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { Tag } from "../../app/controls/Tag.tsx";
import { TextArea, TextField } from "../../app/controls/TextField.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { confirmAction } from "../../app/notices/notices.ts";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { SuiteHeader } from "../../app/suite/SuiteHeader.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { useDraft } from "../../app/useDraft.ts";
import type { CoreSshKey } from "../../lib/hostedGit/records.ts";
import { addCoreSshKey, listCoreSshKeys, revokeCoreSshKey } from "../../services/hostedGit/client.ts";
import { CoreForm } from "./CoreForm.tsx";
import { coreTimeAgo } from "./coreTimeAgo.ts";

export function CoreSshKeys() {
  const keys = useCloudQuery(["core-ssh-keys"], listCoreSshKeys);
  // While the form is open, the message for an empty list is left out, as it would only invite the
  // user to do what they are doing.
  const [isAdding, setAdding] = useState(false);
  // Nothing is sent unless the user confirms, since the client has no call that restores a revoked
  // key. The name in the question tells which row was clicked.
  const revoke = async ({ id, name }: CoreSshKey) => {
    const isSure = await confirmAction({
      title: `Revoke “${name}”? Any machine using this key will stop being able to push.`,
      confirmLabel: "Revoke",
      danger: true,
    });
    // Runs through the query rather than as a bare call. No reload is asked for here, so the row's
    // disappearance depends on `act`.
    if (isSure) await keys.act(() => revokeCoreSshKey(id));
  };
  return (
    <>
      <SuiteHeader
        title="SSH keys"
        summary="Push and pull over SSH without typing a token. Only the public half of a key is ever sent — the private key stays on your machine."
      >
        <Button icon="refresh" disabled={keys.busy} onClick={() => void keys.reload()}>
          Refresh
        </Button>
        <Button variant="primary" icon="plus" aria-expanded={isAdding} onClick={() => setAdding(!isAdding)}>
          Add key
        </Button>
      </SuiteHeader>
      {isAdding && (
        <NewKeyForm
          onCancel={() => setAdding(false)}
          onAdded={() => {
            // Closing takes the form off the page. The new row then comes from the reload, because
            // the answer to adding the key is not used.
            setAdding(false);
            void keys.reload();
          }}
        />
      )}
      <SuiteError text={keys.error} />
      {keys.data?.length === 0 && !isAdding && (
        <EmptyState icon="files" title="No SSH keys">
          <p>Add a key to clone and push over SSH instead of HTTPS.</p>
        </EmptyState>
      )}
      {keys.data && keys.data.length > 0 && (
        <ul className="core-list">
          {keys.data.map((key) => (
            <li key={key.id} className="core-row">
              <Icon name="lock" size={15} />
              <span className="core-row-text selectable">
                <span className="core-row-title">
                  <strong>{key.name}</strong>
                  <Tag>{key.key_type}</Tag>
                </span>
                <code>{key.fingerprint}</code>
                <span className="core-row-more">
                  Added {coreTimeAgo(key.created_at)} ·{" "}
                  {key.last_used_at ? `last used ${coreTimeAgo(key.last_used_at)}` : "never used"}
                </span>
              </span>
              <Button
                variant="danger"
                icon="trash"
                data-tip="Revoke this key"
                aria-label={`Revoke ${key.name}`}
                disabled={keys.busy}
                onClick={() => void revoke(key)}
              >
                Revoke
              </Button>
            </li>
          ))}
        </ul>
      )}
    </>
  );
}

function NewKeyForm({ onAdded, onCancel }: { onAdded(): void; onCancel(): void }) {
  // The two drafts need different names, or the name and the key would share one.
  const [name, setName] = useDraft("name of an SSH key", "");
  const [publicKey, setPublicKey] = useDraft("SSH key", "");
  const clear = () => {
    setName("");
    setPublicKey("");
  };
  const add = async () => {
    // A key copied from its file usually ends with a line break, which trimming removes.
    // `isComplete` trims the same way, so neither text can arrive here empty.
    await addCoreSshKey(name.trim(), publicKey.trim());
    // Reached only when the service took the key. If it refuses, the rejection goes on to
    // `CoreForm`, which shows it, and the text is still there to correct.
    clear();
    onAdded();
  };
  return (
    <CoreForm
      title="Add an SSH key"
      action={(busy) => (busy ? "Adding…" : "Add key")}
      isComplete={name.trim() !== "" && publicKey.trim() !== ""}
      onSubmit={add}
      onCancel={() => {
        // Cancelling drops the drafts too; merely closing the form with the “Add key” button above
        // does not come through here.
        clear();
        onCancel();
      }}
    >
      <TextField
        label="Name"
        autoFocus
        placeholder="Work laptop"
        maxLength={120}
        value={name}
        onChange={({ target }) => setName(target.value)}
      />
      <TextArea
        label="Public key"
        placeholder="ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAA… you@example.com"
        rows={4}
        spellCheck={false}
        value={publicKey}
        onChange={({ target }) => setPublicKey(target.value)}
      />
      <p className="suite-hint selectable">
        Copy the contents of <code>~/.ssh/id_ed25519.pub</code>. If you do not have one yet, run{" "}
        <code>ssh-keygen -t ed25519 -C "you@example.com"</code>.
      </p>
    </CoreForm>
  );
}
