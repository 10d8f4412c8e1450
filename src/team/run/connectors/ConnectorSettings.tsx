/*
 * Lists a member's connectors as tags that can be paused or removed, and lets the user add
 * another. The list comes from one query, and the tags make their changes through that same query.
 * Adding goes through ConnectorForm, which hands back the new connector; the panel with the
 * remaining steps then opens and the list is loaded again. Whether the control plane can be
 * reached decides between the form and a hint.
 */
import { useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { type CloudQuery, useCloudQuery } from "../../../app/useCloudQuery.ts";
import type { Connectors, RunConnector, TeamMember } from "../../../lib/agentTeam/records.ts";
import { AddressField } from "../AddressField.tsx";
import { listConnectors, removeConnector, updateConnector } from "../client.ts";
import { ConnectorForm } from "./ConnectorForm.tsx";
import { CHAT_APPS } from "./chatApps.ts";

/** The chat apps through which people write to a member. */
export function ConnectorSettings({ member }: { member: TeamMember }) {
  // The member's id is part of the key, so that the connectors of two members are never taken for
  // one another.
  const links = useCloudQuery(["run-connectors", member.id], () => listConnectors(member.id));
  const [isAdding, setAdding] = useState(false);
  // The connector as adding it returned it, kept apart from the list so that its remaining steps
  // can be shown without waiting for a reload. Null hides the panel. A second connector added
  // before "Done" is pressed replaces the first one here.
  const [added, setAdded] = useState<RunConnector | null>(null);
  // Until the first answer there are no tags, and the control plane counts as reachable, so that
  // the hint about a missing public address doesn't appear while loading. Once reachable is false,
  // the form isn't rendered at all, not even as a closed one.
  const { connectors = [], reachable = true } = links.data ?? {};
  return (
    <section className="run-links" aria-label="Chat apps">
      <div className="suite-bar">
        <p>Chat apps</p>
        {connectors.map((connector) => (
          <ConnectorTag key={connector.id} connector={connector} act={links.act} />
        ))}
        <Button variant="quiet" aria-expanded={isAdding} onClick={() => setAdding(!isAdding)}>
          {isAdding ? "Cancel" : "Connect a chat app"}
        </Button>
      </div>
      {isAdding && !reachable && (
        <p className="suite-hint">
          No chat app can reach your control plane: it has no public address. Help › Documentation says how to
          give it one.
        </p>
      )}
      {reachable && (
        <ConnectorForm
          member={member}
          isOpen={isAdding}
          onDone={(connector) => {
            setAdded(connector);
            setAdding(false);
            // The tags come from the query, which doesn't contain the new connector yet. Nothing
            // waits for this reload: the panel below reads from added.
            void links.reload();
          }}
        />
      )}
      {added && <ConnectorSetup connector={added} onClose={() => setAdded(null)} />}
      <SuiteError text={links.error} />
    </section>
  );
}

interface ConnectorTagProps {
  connector: RunConnector;
  /**
   * Handed down from the query that holds the list, so that a tag changes connectors through it
   * and needs no state of its own.
   */
  act: CloudQuery<Connectors>["act"];
}

/**
 * A last_error does two things: its text becomes the tip of the tag, and its presence adds the
 * warning sign. It is independent of enabled, so a tag can show both marks. The first button sends
 * the opposite of the state last loaded: a connector that is on gets false.
 */
function ConnectorTag({ connector: { id, kind, label, enabled, last_error }, act }: ConnectorTagProps) {
  const { name } = CHAT_APPS[kind];
  return (
    <span className="run-link" data-tip={last_error}>
      {name} · {label}
      {!enabled && " (off)"}
      {last_error && " ⚠"}
      <Button
        variant="quiet"
        aria-label={enabled ? "Turn off" : "Turn on"}
        onClick={() => void act(() => updateConnector(id, !enabled))}
      >
        {enabled ? "pause" : "resume"}
      </Button>
      <Button
        variant="quiet"
        aria-label={`Disconnect ${name}`}
        onClick={() => void act(() => removeConnector(id))}
      >
        remove
      </Button>
    </span>
  );
}

/** What is left to do at the other end. */
function ConnectorSetup({ connector, onClose }: { connector: RunConnector; onClose(): void }) {
  // A connector without steps gives an empty list. The webhook address is shown for Slack and SMS
  // when there is one; for Telegram it is left out even if present.
  const { kind, setup = [], webhook_url } = connector;
  return (
    <div className="suite-card run-form">
      <strong>{CHAT_APPS[kind].name} connected</strong>
      <ol>
        {setup.map((step) => (
          <li key={step}>{step}</li>
        ))}
      </ol>
      {kind !== "telegram" && webhook_url && <AddressField label="Webhook URL" text={webhook_url} />}
      <div>
        <Button onClick={onClose}>Done</Button>
      </div>
    </div>
  );
}
