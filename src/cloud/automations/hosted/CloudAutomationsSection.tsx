/*
 * Lists the automations that run on the server and lets the user create, pause, run and delete
 * them. Nothing is changed in the list by hand: each action calls the server and then loads the
 * list again, which brings the new state to the screen. Errors from the form, the items and Slack
 * all end in one message at the top of the section. Functions that carry out an action answer with
 * true or false instead of throwing, and callers go by that.
 */
import { useRef, useState } from "react";
import { Button, IconButton } from "../../../app/controls/Button.tsx";
import { showUndo } from "../../../app/notices/notices.ts";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useMark } from "../../../app/suite/useMark.ts";
import { useAction } from "../../../app/useAction.ts";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { formatDateTime } from "../../../lib/format/time.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import { hasCloudToken } from "../../../services/cloudRuns/index.ts";
import { isOwnControlPlane } from "../../../services/controlPlane/client.ts";
import { openExternalUrl } from "../../../services/openExternal.ts";
import { CloudAutomationForm } from "./CloudAutomationForm.tsx";
import {
  type CloudAutomation,
  createCloudAutomation,
  deleteCloudAutomation,
  getSlackInstallUrl,
  listCloudAutomations,
  listSlackInstallations,
  restoreCloudAutomation,
  runCloudAutomation,
  updateCloudAutomation,
} from "./client.ts";

/**
 * The check stands outside, so that without a token the queries in Section don't even start.
 */
export const CloudAutomationsSection = () => (hasCloudToken() ? <Section /> : null);

function Section() {
  // Loaded again at intervals too, as runs and times change on the server without any action here.
  const { data, error, reload } = useCloudQuery(["automations"], listCloudAutomations, {
    refreshEvery: 20_000,
  });
  // No answer yet counts as no Slack, and the button to add it is shown.
  const slack = useCloudQuery(["slack"], listSlackInstallations).data ?? [];
  // Goes before an error of the query when both are there, and stays until an action works.
  const [problem, setProblem] = useState<string | null>(null);
  const [formOpen, setFormOpen] = useState(false);
  const head = useRef<HTMLDivElement>(null);
  // Also given to the form, for what it finds wrong itself.
  const report = (text: string) => {
    setProblem(text);
    // The button that was pressed may be a long way below.
    head.current?.scrollIntoView({ block: "nearest" });
  };
  // Turns a rejection into a message and false, so callers may drop the promise with void. Success
  // clears an older message, whichever action it came from.
  const attempt = async (work: () => Promise<unknown>) => {
    try {
      await work();
      setProblem(null);
      return true;
    } catch (reason) {
      report(`Error: ${messageOf(reason)}`);
      return false;
    }
  };
  // Loads the list again only if the work succeeded; after a failure the list stays as it is. The
  // answer comes after the reload, so what the caller does next, such as closing the form, follows
  // the new list.
  const change = (work: () => Promise<unknown>) => attempt(() => work().then(reload));
  // Doesn't load anything again, as the installing goes on in the browser.
  const addToSlack = () => attempt(() => getSlackInstallUrl().then(openExternalUrl));
  return (
    <section className="automations-section">
      <div ref={head}>
        <h3>Runs in the cloud</h3>
        <p className="suite-hint">
          {isOwnControlPlane()
            ? "Your server is this computer: these fire while Tarnwick is open, and what was missed runs once at its next start."
            : "These fire on the server, so they keep working with this app closed."}
        </p>
      </div>
      <SuiteError text={problem ?? (error && `Error: ${error}`)} />
      <div className="suite-bar">
        {slack.length > 0 ? (
          <span data-tip="Emoji triggers and result delivery use this Slack workspace">
            Slack: {slack.map(({ team_name, team_id }) => team_name || team_id).join(", ")}
          </span>
        ) : (
          <Button
            data-tip="Install the Tarnwick app in your Slack workspace (admins). Needed for emoji triggers and posting results."
            onClick={() => void addToSlack()}
          >
            Add to Slack
          </Button>
        )}
        <Button aria-expanded={formOpen} onClick={() => setFormOpen(!formOpen)}>
          {formOpen ? "Cancel" : "New cloud automation"}
        </Button>
      </div>
      <CloudAutomationForm
        hidden={!formOpen}
        onProblem={report}
        onCreate={async (request) => {
          // Only success closes the form. The answer is passed on because the form clears its
          // fields by it, which works after closing too, as it is hidden and not unmounted.
          const isCreated = await change(() => createCloudAutomation(request));
          if (isCreated) setFormOpen(false);
          return isCreated;
        }}
      />
      {data?.length === 0 && <p className="suite-hint">No cloud automations yet.</p>}
      {data && data.length > 0 && (
        <ul className="automations-list">
          {data.map((automation) => (
            <Item key={automation.id} automation={automation} change={change} />
          ))}
        </ul>
      )}
    </section>
  );
}

interface ItemProps {
  automation: CloudAutomation;
  /**
   * The section's own function, not one of the item: it still works when the item has left the
   * list.
   */
  change(work: () => Promise<unknown>): Promise<boolean>;
}

function Item({ automation, change }: ItemProps) {
  const { id, name, prompt, trigger, cron, enabled, next_run_at, run_count, problem } = automation;
  const runs = `${run_count} ${run_count === 1 ? "run" : "runs"}`;
  // Parts that are missing are filtered out before joining: with no cron and no next time,
  // “slack_reaction · 1 run” is left, without empty dots between.
  const details = [trigger, cron, next_run_at && `next ${formatDateTime(next_run_at)}`, runs];
  // Names what a click will do, not the present state, and so has to go with the !enabled that the
  // button sends.
  const pause = enabled ? "Pause" : "Resume";
  // A double click is one run.
  const { busy, run } = useAction();
  // The undo is offered only once the server has deleted it. Unlike a local automation, it is
  // restored by its id alone, and by then this item may be gone from the screen: the notice relies
  // on the section's change function to reload the list and to report a failure.
  const remove = async () => {
    if (await change(() => deleteCloudAutomation(id)))
      showUndo(`“${name}” deleted`, () => void change(() => restoreCloudAutomation(id)));
  };
  return (
    <li {...useMark(id)}>
      <div>
        <strong>{name}</strong>
        {!enabled && " · paused"}
        <p className="automations-prompt">{prompt}</p>
        <p className="suite-hint">{details.filter(Boolean).join(" · ")}</p>
        <SuiteError text={(enabled && problem) || null} />
      </div>
      <Button
        data-tip={pause}
        aria-label={`${pause}: ${name}`}
        onClick={() => void change(() => updateCloudAutomation(id, { enabled: !enabled }))}
      >
        {pause}
      </Button>
      <Button
        icon="play"
        busy={busy}
        data-tip="Run now"
        aria-label={`Run in the cloud: ${name}`}
        onClick={() => void run(() => change(() => runCloudAutomation(id)))}
      >
        Run
      </Button>
      <IconButton
        icon="x"
        label={`Delete from the cloud: ${name}`}
        tip="Delete"
        onClick={() => void remove()}
      />
    </li>
  );
}
