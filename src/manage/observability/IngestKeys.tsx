/*
 * Creates, lists and revokes the keys with which telemetry is sent, and shows a collector snippet
 * to go with them. The list comes from one query, and its act runs each change. The text of a
 * created key is kept apart in component state, because the rows of the list show no more than a
 * prefix. Until a key has been created here the snippet carries a placeholder; afterwards there is
 * one snippet for each new key.
 */
import { Fragment, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { CopyButton } from "../../app/controls/CopyButton.tsx";
import { showUndo } from "../../app/notices/notices.ts";
import { AddForm } from "../../app/suite/AddForm.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import type { IngestKey } from "../../lib/manage/alerts.ts";
import { createIngestKey, listIngestKeys, restoreIngestKey, revokeIngestKey } from "./setupClient.ts";
import { formatObsDateTime, otlpCollectorSnippet } from "./texts.ts";

export function IngestKeys({ onChange }: { onChange(): void }) {
  const { data, error, act } = useCloudQuery(["obs-keys"], listIngestKeys);
  /** Held nowhere else: when the view closes, they are gone. */
  const [created, setCreated] = useState<readonly string[]>([]);
  const create = async (name: string) => {
    // The new key goes into state inside the action, so a request that fails adds no snippet.
    const isCreated = await act(async () => {
      const key = await createIngestKey(name);
      // Appended through the updater, so two creations that overlap both keep their key.
      setCreated((keys) => [...keys, key]);
    });
    // The page's overview tells whether there are keys at all, so the page must hear of the first
    // one.
    if (isCreated) onChange();
    return isCreated;
  };
  // Undo is offered only once the revocation has worked. A revoked key stays in the list as long
  // as the query returns it, with a word in place of the button.
  const revoke = async ({ id, name }: IngestKey) => {
    if (await act(() => revokeIngestKey(id)))
      showUndo(`“${name}” revoked`, () => void act(() => restoreIngestKey(id)));
  };
  return (
    <section className="suite-panel obs-form">
      <h3>Ingest keys</h3>
      <p className="suite-hint">
        Keys can only send telemetry. Point any OpenTelemetry SDK or collector at the OTLP endpoint below.
      </p>
      <SuiteError text={error} />
      <ul className="suite-rows">
        {data?.map((key) => (
          <li key={key.id} className="suite-row">
            <span>
              {key.name} <code>{key.prefix}…</code>
            </span>
            <small>last used {formatObsDateTime(key.last_used_at)}</small>
            {key.revoked ? (
              <small>revoked</small>
            ) : (
              <Button variant="quiet" onClick={() => void revoke(key)}>
                Revoke
              </Button>
            )}
          </li>
        ))}
      </ul>
      <AddForm label="Key name, e.g. production collector" action="Create key" onAdd={create} />
      {created.length === 0 && <pre className="obs-snippet selectable">{otlpCollectorSnippet("<key>")}</pre>}
      {created.map((key) => (
        <Fragment key={key}>
          <div className="suite-row">
            <strong>Copy this key now — it won't be shown again.</strong>
            <CopyButton className="btn is-secondary" text={otlpCollectorSnippet(key)} />
          </div>
          <pre className="obs-snippet selectable">{otlpCollectorSnippet(key)}</pre>
        </Fragment>
      ))}
    </section>
  );
}
