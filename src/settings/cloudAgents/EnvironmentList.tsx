/*
 * Shows either the list of environments or, in its place, the editor for one of them. Which of the
 * two appears depends on local state alone: the cards and the button for a new environment set it,
 * and closing the editor clears it and remembers where the user came from. Each card sends its own
 * changes to the service and then calls onChanged, so the environments passed in stay the single
 * source of what is shown. Archiving can be undone from a notice, which puts the default mark back
 * too.
 */
import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { SettingsRow, SettingsSection } from "../../app/controls/SettingsRows.tsx";
import { Tag } from "../../app/controls/Tag.tsx";
import { showUndo } from "../../app/notices/notices.ts";
import type { CloudEnvironment } from "../../lib/cloudRuns/records.ts";
import {
  archiveEnvironment,
  createEnvironment,
  restoreEnvironment,
  updateEnvironment,
} from "../../services/controlPlane/environments.ts";
import { EnvironmentEditor } from "./EnvironmentEditor.tsx";
import { GitHubAccount } from "./GitHubAccount.tsx";
import { GitHubAppAccess } from "./GitHubAppAccess.tsx";
import { type EnvironmentSectionProps, useAttempt } from "./sections.ts";
import { WorkspaceCloudSettings } from "./WorkspaceCloudSettings.tsx";

interface EnvironmentListProps extends EnvironmentSectionProps {
  environments: readonly CloudEnvironment[];
}

export function EnvironmentList({ environments, onChanged, onError }: EnvironmentListProps) {
  /** The id of one, or a new one. */
  const [edited, setEdited] = useState<string | null>(null);
  // Kept apart from the id because a new environment has none yet. The editor then gets an
  // undefined env.
  const [isNew, setNew] = useState(false);
  /** Where the editor was opened; the keyboard goes on from there. */
  const [left, setLeft] = useState<string | null>(null);
  // An archived one, too: it may have been archived elsewhere while it is open here.
  const environment = environments.find(({ id }) => id === edited);
  // The record is looked up on each render, so the editor gets fresh data after onChanged. If the
  // id is no longer among the environments, the list comes back by itself.
  if (isNew || environment) {
    return (
      <EnvironmentEditor
        env={environment}
        onChanged={onChanged}
        onError={onError}
        onClose={() => {
          // Must read the id before it is cleared below. With "env_1" open, that card's Edit
          // button takes the focus when the list mounts again; without an id it is the button for
          // a new environment.
          setLeft(edited ?? "new");
          setEdited(null);
          setNew(false);
        }}
      />
    );
  }
  // Archived ones are left out of the cards only. The lookup above still goes through all of them.
  const shown = environments.filter(({ archived }) => !archived);
  return (
    <>
      <SettingsSection>
        <SettingsRow
          label="Environments"
          description="Environments define the machine an agent gets. Runs record the exact version they used, so editing one never changes a finished run."
        >
          <Button variant="primary" autoFocus={left === "new"} onClick={() => setNew(true)}>
            New environment
          </Button>
        </SettingsRow>
      </SettingsSection>
      <GitHubAppAccess onError={onError} />
      <GitHubAccount onError={onError} />
      <WorkspaceCloudSettings onError={onError} />
      <SettingsSection title="Your environments">
        {shown.length === 0 && (
          <SettingsRow
            label="No environments yet."
            description="Without one, a run gets a bare machine with no dependencies installed and no way to test its own work."
          />
        )}
        {shown.map((one) => (
          <EnvironmentCard
            key={one.id}
            env={one}
            onChanged={onChanged}
            onError={onError}
            wasEdited={left === one.id}
            onEdit={() => setEdited(one.id)}
          />
        ))}
      </SettingsSection>
    </>
  );
}

interface EnvironmentCardProps extends EnvironmentSectionProps {
  env: CloudEnvironment;
  /**
   * True for the card whose editor was closed last, so that its Edit button takes the focus.
   */
  wasEdited: boolean;
  onEdit(): void;
}

type CardAction = "copy" | "default" | "archive" | "restore";

const ONLY_KEEPERS =
  "Only the person who made this environment and the workspace's owner can change it. Your copy has no credentials.";

function EnvironmentCard({ env, wasEdited, onEdit, onChanged, onError }: EnvironmentCardProps) {
  // A record that does not say whether it can be changed counts as changeable; only an explicit
  // refusal swaps the buttons for Copy.
  const { id, name, version, is_default, description, spec, secrets, can_change = true } = env;
  const { running, attempt } = useAttempt<CardAction>(onError);
  // Every change a card makes goes through here: the list is refreshed only after success, and the
  // result is passed on so that a caller can add a step of its own.
  const run = async (action: CardAction, change: () => Promise<unknown>) => {
    const isDone = await attempt(action, change);
    if (isDone) await onChanged();
    return isDone;
  };
  // The default mark is set in a second request, after the environment is back. is_default comes
  // from the render in which Archive was pressed, so a later refresh of the list does not lose it.
  // If restoring fails, the second request is not sent.
  const restore = async () => {
    await restoreEnvironment(id);
    if (is_default) await updateEnvironment(id, { is_default: true });
  };
  // The undo notice appears only once the archiving went through. Its action uses run again, so
  // the list refreshes after the restore as well.
  const archive = async () => {
    if (await run("archive", () => archiveEnvironment(id)))
      showUndo(`“${name}” archived`, () => void run("restore", restore));
  };
  const facts = [
    `${spec.repos?.length ?? 0} repositories`,
    spec.machine ?? "medium",
    `${secrets.length} credentials`,
    spec.test_command || "no test command",
  ];
  return (
    <SettingsRow
      label={
        <span className="cloud-name">
          <span>{name}</span>
          <Tag>v{version}</Tag>
          {is_default && <Tag tone="accent">default</Tag>}
        </span>
      }
      description={
        <>
          {description && <span className="cloud-description">{description}</span>}
          {facts.join(" · ")}
        </>
      }
    >
      <div className="cloud-actions">
        {can_change ? (
          <>
            <Button aria-label={`Edit ${name}`} autoFocus={wasEdited} onClick={onEdit}>
              Edit
            </Button>
            {!is_default && (
              <Button
                aria-label={`Make ${name} the default`}
                disabled={running !== null}
                onClick={() => void run("default", () => updateEnvironment(id, { is_default: true }))}
              >
                Make default
              </Button>
            )}
            <Button aria-label={`Archive ${name}`} disabled={running !== null} onClick={() => void archive()}>
              Archive
            </Button>
          </>
        ) : (
          <Button
            aria-label={`Copy ${name}`}
            title={ONLY_KEEPERS}
            disabled={running !== null}
            onClick={() =>
              void run("copy", () => createEnvironment({ name: `${name} (copy)`, description, spec }))
            }
          >
            Copy
          </Button>
        )}
      </div>
    </SettingsRow>
  );
}
