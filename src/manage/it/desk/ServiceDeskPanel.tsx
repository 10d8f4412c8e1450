/*
 * Shows and edits the service desk settings of a project. The desk is loaded by a query and
 * wrapped in a saved record; the form reads that record and reports each edit as a function on it,
 * which the record turns into a save. Hours and targets have components of their own that know
 * only their part, so the form lifts their functions to the whole desk. Loading and saving have
 * separate error lines, because only a failed save can be repeated.
 */
import { Button } from "../../../app/controls/Button.tsx";
import { CheckField } from "../../../app/controls/CheckField.tsx";
import { ChoiceField } from "../../../app/controls/ChoiceField.tsx";
import { SavedField } from "../../../app/controls/SavedField.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { SuitePanel } from "../../../app/suite/SuitePanel.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { type SavedRecord, useSavedRecord } from "../../../app/useSavedRecord.ts";
import type { TeamMember } from "../../../lib/agentTeam/records.ts";
import type { ServiceDesk, ServiceDeskSettings } from "../../../lib/manage/desk.ts";
import { controlPlaneBase, webAppBase } from "../../../services/controlPlane/client.ts";
import { openExternalUrl } from "../../../services/openExternal.ts";
import { BusinessHoursFields } from "./BusinessHoursFields.tsx";
import { getServiceDesk, saveServiceDesk, splitList } from "./client.ts";
import { TargetFields } from "./TargetFields.tsx";
import "./desk.css";

interface ServiceDeskPanelProps {
  projectId: string;
  agents: readonly TeamMember[];
  onClose(): void;
}

export function ServiceDeskPanel({ projectId, agents, onClose }: ServiceDeskPanelProps) {
  const loaded = useCloudQuery(["it-desk", projectId], () => getServiceDesk(projectId));
  // The name contains the project id, so records of different projects stay apart. The callback
  // gets the new settings together with those read before, and passes both on.
  const desk = useSavedRecord(`service desk of ${projectId}`, loaded, (settings, read) =>
    saveServiceDesk(projectId, settings, read),
  );
  // Saving again hands the record a copy with the same values: a change that alters nothing but
  // gives a new object.
  return (
    <SuitePanel title="Service desk" onClose={onClose}>
      <p className="suite-hint">
        People email the desk address; each message becomes a request here, and replies you mark for the
        requester go back by email.
      </p>
      <SuiteError text={loaded.error} />
      <SuiteError text={desk.error} onSaveAgain={() => desk.change((now) => ({ ...now }))} />
      {!desk.record && !loaded.error && <p className="suite-hint">Loading…</p>}
      {desk.record && (
        <DeskForm projectId={projectId} desk={desk.record} agents={agents} onChange={desk.change} />
      )}
    </SuitePanel>
  );
}

interface DeskFormProps {
  projectId: string;
  desk: ServiceDesk;
  agents: readonly TeamMember[];
  /**
   * Taken from the type of the saved record, so the form follows when its signature changes.
   */
  onChange: SavedRecord<ServiceDesk>["change"];
}

/**
 * Without can_edit the same form is shown with its fields disabled. The empty choice for the first
 * responder stands for null and is turned back into null when chosen. BusinessHoursFields may
 * leave out its second function; the default then returns the hours unchanged.
 */
function DeskForm({ projectId, desk, agents, onChange }: DeskFormProps) {
  const { enabled, allowed_domains, first_responder_agent_id, sla, hours, portal, address, can_edit } = desk;
  // Returns only the fields that change; change merges them into the rest of the desk.
  type Update = (desk: ServiceDesk) => Partial<ServiceDeskSettings>;
  // Turns partial updates into functions on the whole desk. Switching portal on, for example,
  // gives the present desk with portal true. Where began is left out, spreading undefined adds
  // nothing and the second function gives a plain copy.
  const change = (update: Update, began?: Update) =>
    onChange(
      (now) => ({ ...now, ...update(now) }),
      (now) => ({ ...now, ...began?.(now) }),
    );
  const [user = ""] = address.split("@");
  // A missing mailbox blocks switching the desk on, but not off: the box stays usable while
  // enabled is true. The comparison with false is strict, so an unknown has_mailbox neither blocks
  // the box nor shows the hint.
  return (
    <div className="desk-form">
      <CheckField
        checked={enabled}
        disabled={!can_edit || (desk.has_mailbox === false && !enabled)}
        onChange={(on) => change(() => ({ enabled: on }))}
      >
        Accept requests by email
      </CheckField>
      {address && <p className="selectable">Address: {address}</p>}
      {desk.has_mailbox === false && (
        <p className="suite-hint">
          Nobody can write to the desk yet: it needs a mailbox.{" "}
          <Button variant="quiet" onClick={() => void openExternalUrl(`${webAppBase()}/docs/team#mail`)}>
            How to add one
          </Button>
        </p>
      )}
      {desk.unread && <p className="suite-hint">A mail was left in the mailbox. {desk.unread}</p>}
      <SavedField
        of={`domains of ${projectId}`}
        label="Also accept email from these domains (everyone in the workspace can always send)"
        placeholder="example.com, example.org"
        disabled={!can_edit}
        value={allowed_domains.join(", ")}
        onSave={(text, read) =>
          change(
            () => ({ allowed_domains: splitList(text) }),
            () => ({ allowed_domains: splitList(read) }),
          )
        }
      />
      <ChoiceField
        label="First responder (an AI agent answers new requests; a person reviews)"
        disabled={!can_edit}
        value={first_responder_agent_id ?? ""}
        choices={[
          ["", "Nobody — people pick requests up"],
          ...agents.map(({ id, name }) => [id, name] as const),
        ]}
        onChange={(id) => change(() => ({ first_responder_agent_id: id || null }))}
      />
      <CheckField
        checked={portal}
        disabled={!can_edit || !enabled}
        onChange={(on) => change(() => ({ portal: on }))}
      >
        Help portal: a web page where people can search your articles and ask for help (they confirm by email
        first)
      </CheckField>
      {address && (
        <Button
          variant="quiet"
          icon="external-link"
          onClick={() => void openExternalUrl(`${controlPlaneBase()}/v1/help/${encodeURIComponent(user)}`)}
        >
          Open the help page
        </Button>
      )}
      <p className="suite-hint">Targets for requests and incidents, in hours: first reply / resolved</p>
      <BusinessHoursFields
        projectId={projectId}
        hours={hours}
        disabled={!can_edit}
        onSave={(update, began = (hours) => hours) =>
          change(
            (now) => ({ hours: update(now.hours) }),
            (now) => ({ hours: began(now.hours) }),
          )
        }
      />
      <TargetFields
        projectId={projectId}
        sla={sla}
        disabled={!can_edit}
        onSave={(priority, ...updates) => {
          // Lifts both functions from one target to the whole desk, in the order update, began. If
          // "high" is [4, 24] and the first reply becomes 2, the result has "high" as [2, 24] and
          // keeps the other priorities. The sla is taken from the desk passed in, not from the
          // rendered one, so a change made meanwhile survives. A priority without a target starts
          // from [1, 1].
          const [update, began] = updates.map(
            (target): Update =>
              ({ sla }) => ({ sla: { ...sla, [priority]: target(sla[priority] ?? [1, 1]) } }),
          );
          // Going through an array loses the knowledge that the first entry exists, so it is
          // checked before use.
          if (update) change(update, began);
        }}
      />
    </div>
  );
}
