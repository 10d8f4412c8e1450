/*
 * Shows the automations of the current workspace folder with their numbers, and the ways to get
 * more of them: the form, proposals found in the folder, and templates. Below them stands the
 * section for those that run in the cloud. The local ones live in a store outside React: buttons
 * call its functions, and the page reads the list again when the store tells of a change. The
 * folder runs through all of it, as the list is read for it and new automations are created with
 * it.
 */
import { useState } from "react";
import { useFleet } from "../../agents/index.ts";
import { Button } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { showUndo } from "../../app/notices/notices.ts";
import { StatTile } from "../../app/suite/StatTile.tsx";
import { SuiteHeader } from "../../app/suite/SuiteHeader.tsx";
import { SuiteTabs } from "../../app/suite/SuiteTabs.tsx";
import { useAnswer } from "../../app/useAnswer.ts";
import { useStored } from "../../app/useStored.ts";
import { useWorkspaceRefresh } from "../../app/useWorkspaceRefresh.ts";
import {
  getWorkspaceRoot,
  onWorkspaceChanged,
  onWorkspaceRootChanged,
} from "../../services/workspace/index.ts";
import { CloudAutomationsSection } from "./hosted/CloudAutomationsSection.tsx";
import { LocalAutomationForm } from "./local/LocalAutomationForm.tsx";
import { LocalAutomationItem } from "./local/LocalAutomationItem.tsx";
import { listProposedAutomations } from "./local/proposals.ts";
import { runLocalAutomation } from "./local/run.ts";
import {
  automationStats,
  createLocalAutomation,
  deleteLocalAutomation,
  listLocalAutomations,
  loadLocalAutomations,
  type NewAutomation,
  onLocalAutomationsChange,
  restoreLocalAutomation,
} from "./local/store.ts";
import { LOCAL_AUTOMATION_TEMPLATES } from "./local/templates.ts";
import "./automations.css";

/**
 * “as const” keeps the ids as literal types, so the state of the tab can only be “mine” or “team”.
 */
const TABS = [
  ["mine", "Mine"],
  ["team", "Team"],
] as const;

/** Choosing another folder of the workspace is no change of the workspace. */
function onRootMayChange(listener: () => void): () => void {
  // Both events may mean another root, so one listener hangs on both, and the function returned
  // takes it off both. Stopping only one would leave a listener behind after the page is gone.
  const stops = [onWorkspaceChanged(listener), onWorkspaceRootChanged(listener)];
  return () => {
    for (const stop of stops) stop();
  };
}

/** Tasks for agents that the user starts by hand, or that start by themselves. */
export function AutomationsPage() {
  const { launch } = useFleet();
  // Followed rather than read once: choosing another folder has to bring that folder's list.
  const root = useStored(onRootMayChange, getWorkspaceRoot);
  // The value isn't used. The call is there for its subscription, so that the page renders again
  // after a change and the list below is read anew.
  useStored(onLocalAutomationsChange, loadLocalAutomations);
  const automations = listLocalAutomations(root);
  const [tab, setTab] = useState<(typeof TABS)[number][0]>("mine");
  const [formOpen, setFormOpen] = useState(false);
  // Worked out from the list for this folder, so the tiles stay the same whichever tab is chosen.
  const stats = automationStats(automations);
  return (
    <div className="automations suite-frame is-column">
      <SuiteHeader
        title="Automations"
        summary="Automate repetitive tasks with agents that respond to triggers."
      />
      <dl className="stat-tiles is-brief">
        <StatTile label="Total" value={stats.total} />
        <StatTile label="Successful · 7d" value={stats.ok7d} tone="ok" />
        <StatTile label="Failed · 7d" value={stats.fail7d} tone="fail" />
        <StatTile label="Run History" value={stats.totalRuns} />
      </dl>
      <div className="suite-bar automations-bar">
        <SuiteTabs tabs={TABS} value={tab} onChange={setTab} label="Whose automations" />
        <Button variant="primary" aria-expanded={formOpen} onClick={() => setFormOpen(!formOpen)}>
          + New Automation
        </Button>
      </div>
      {formOpen && (
        <LocalAutomationForm
          onCreate={(fields) => {
            // The root comes after the fields, so it is the folder shown now that counts.
            createLocalAutomation({ ...fields, root });
            setFormOpen(false);
          }}
        />
      )}
      {tab === "team" && <p className="suite-hint">Team automations are not available in the local build.</p>}
      {tab === "mine" && automations.length === 0 && (
        <EmptyState
          icon="zap"
          title="No automations yet. Create one above, or add a Popular template below."
        />
      )}
      {tab === "mine" && automations.length > 0 && (
        <ul className="automations-list">
          {automations.map((automation) => (
            <LocalAutomationItem
              key={automation.id}
              automation={automation}
              onRun={() => void runLocalAutomation(automation, launch, root)}
              onDelete={() => {
                // Deletes without asking first, which is why the undo follows at once.
                deleteLocalAutomation(automation.id);
                // The notice holds on to the whole automation, as it is gone from the store by
                // then. Restoring hands that object back rather than creating a new one from its
                // fields.
                showUndo(`“${automation.name}” deleted`, () => restoreLocalAutomation(automation));
              }}
            />
          ))}
        </ul>
      )}
      <Proposals root={root} existing={automations} />
      <section className="automations-section">
        <h3>Popular</h3>
        <ul className="automations-cards">
          {LOCAL_AUTOMATION_TEMPLATES.map(({ name, description, prompt }) => (
            <li key={name}>
              <strong>{name}</strong>
              <p>{description}</p>
              <Button
                aria-label={`Add: ${name}`}
                onClick={() => createLocalAutomation({ name, prompt, trigger: "manual", root })}
              >
                Add
              </Button>
            </li>
          ))}
        </ul>
      </section>
      <CloudAutomationsSection />
    </div>
  );
}

/**
 * Saved automations are passed as “existing”. The narrower type is enough, as only name and prompt
 * are compared.
 */
interface ProposalsProps {
  root: string;
  existing: readonly NewAutomation[];
}

/**
 * Offers automations that are described in the folder's files and haven't been added yet. It
 * renders nothing when there are none, heading included.
 */
function Proposals({ root, existing }: ProposalsProps) {
  // Always true, as the section is in sight whenever it is mounted. The number goes from 0 to 1
  // shortly after mounting even if no file changes, and then grows with changes in the workspace
  // or when the window gets the focus.
  const changes = useWorkspaceRefresh(true);
  // A failed search counts as nothing found, and so does one that has no answer yet, so no error
  // shows up here.
  const found = useAnswer([root], [changes], () => listProposedAutomations(root).catch(() => [])) ?? [];
  // Both have to be equal. When “Nightly” was added and its prompt is then changed in the folder,
  // it is offered again as a new one. Once added, a proposal disappears by itself, as the store's
  // change brings a new list.
  const isAdded = ({ name, prompt }: NewAutomation) =>
    existing.some((automation) => automation.name === name && automation.prompt === prompt);
  // The root is compared as well, so that an answer found for another folder can't be added from
  // this one.
  const proposals = found.filter((proposal) => proposal.root === root && !isAdded(proposal));
  if (proposals.length === 0) return null;
  return (
    <section className="automations-section">
      <h3>Written down in this folder</h3>
      <ul className="automations-cards">
        {proposals.map((proposal) => (
          <li key={`${proposal.name} ${proposal.prompt}`}>
            <strong>{proposal.name}</strong>
            <p>{proposal.prompt}</p>
            <p className="suite-hint">{proposal.schedule ?? proposal.trigger}</p>
            <Button aria-label={`Add: ${proposal.name}`} onClick={() => createLocalAutomation(proposal)}>
              Add
            </Button>
          </li>
        ))}
      </ul>
    </section>
  );
}
