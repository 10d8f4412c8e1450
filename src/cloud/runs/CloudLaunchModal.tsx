/*
 * Collects the repository, environment, task and two options for a cloud run, then launches it.
 * Repository and environment start with a suggestion that gives way to the user's choice; the task
 * is kept as a draft and the two options as preferences. Launching runs inside useAction, whose
 * busy flag holds the modal and whose error is shown below the form. After a launch the draft is
 * reset, the caller gets the run id, and then the modal closes.
 */
import { useEffect, useState } from "react";
import { launchCloudAgent } from "../../agents/cloudAgent.ts";
import { Button } from "../../app/controls/Button.tsx";
import { CheckField } from "../../app/controls/CheckField.tsx";
import { ChoiceField } from "../../app/controls/ChoiceField.tsx";
import { LinkedText } from "../../app/controls/LinkedText.tsx";
import { Modal } from "../../app/controls/Modal.tsx";
import { TextArea, TextField } from "../../app/controls/TextField.tsx";
import { useAction } from "../../app/useAction.ts";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { useDraft } from "../../app/useDraft.ts";
import {
  getCloudRecordPref,
  getCloudSubscribePref,
  getOriginRepoId,
  SpendLimitRequired,
  setCloudRecordPref,
  setCloudSubscribePref,
} from "../../services/cloudRuns/index.ts";
import { listEnvironments } from "../../services/controlPlane/environments.ts";
import "./cloudLaunchModal.css";

interface CloudLaunchModalProps {
  /** Text to begin with. */
  task?: string;
  onClose(): void;
  onLaunched(runId: string): void;
}

/** Asks for what a cloud run needs, and starts it. */
export function CloudLaunchModal({ task: givenTask = "", onClose, onLaunched }: CloudLaunchModalProps) {
  const [repository, setRepository] = useRepository();
  const [environments, environment, chooseEnvironment] = useEnvironments();
  // Keyed by the text it begins with, so what was typed for one given task doesn't turn up under
  // another. sendOnce belongs to this draft and is handed to the launch as its way to send.
  const [task, setTask, sendOnce] = useDraft(`cloud run ${givenTask}`, givenTask);
  // The getter is passed and not called, so React reads the stored preference on mount only and
  // not on every render.
  const [record, setRecord] = useState(getCloudRecordPref);
  const [subscribe, setSubscribe] = useState(getCloudSubscribePref);
  const { busy: isLaunching, error, run } = useAction();
  // Trimmed copies for the button and the launch, while the fields keep what was typed. A task of
  // blanks gives an empty prompt, and the button stays disabled.
  const [prompt, repoUrl] = [task.trim(), repository.trim()];

  const launch = async () => {
    // The environment may be an empty string here, the value of the "No environment" choice.
    const asked = { prompt, repoUrl, environmentId: environment, record, subscribe };
    // Reaching the spend limit is reworded into what the user has to do; other reasons are thrown
    // on unchanged. As the handler throws in either case, the lines below run only with a real id.
    const id = await launchCloudAgent(asked, { send: sendOnce }).catch((reason: unknown) => {
      const isLimit = reason instanceof SpendLimitRequired;
      throw isLimit ? new Error("Set a monthly cloud limit to start cloud runs.") : reason;
    });
    // Goes back to the given text, the draft's starting value. A failed launch doesn't get this
    // far, so the typed task is still there for another try.
    setTask(givenTask);
    onLaunched(id);
    onClose();
  };
  return (
    <Modal
      title="Start a cloud run"
      icon="cloud"
      width={560}
      held={isLaunching}
      onClose={onClose}
      footer={
        <Button
          variant="primary"
          icon="cloud"
          busy={isLaunching}
          disabled={!prompt || !repoUrl}
          onClick={() => void run(launch)}
        >
          {isLaunching ? "Launching…" : "Launch cloud agent"}
        </Button>
      }
    >
      <div className="cloud-launch">
        <TextField
          label="Repository"
          placeholder="github.com/owner/repo, bitbucket.org/owner/repo, dev.azure.com/org/project/_git/repo"
          value={repository}
          onChange={({ target }) => setRepository(target.value)}
        />
        {environments.length > 0 && (
          <ChoiceField
            label="Environment"
            value={environment}
            choices={[
              ["", "No environment"],
              ...environments
                .filter(({ archived }) => !archived)
                .map(({ id, name, version }) => [id, `${name} (v${version})`] as const),
            ]}
            onChange={chooseEnvironment}
          />
        )}
        <TextArea
          label="Task"
          rows={5}
          placeholder="Describe the task for the cloud agent…"
          spellCheck={false}
          autoComplete="off"
          autoCorrect="off"
          autoCapitalize="off"
          value={task}
          onChange={({ target }) => setTask(target.value)}
        />
        <CheckField
          checked={record}
          onChange={(on) => {
            // Stored at the moment of the toggle and not at launch, so the choice is remembered
            // even if the modal is closed without starting a run.
            setRecord(on);
            setCloudRecordPref(on);
          }}
        >
          <strong>Show me the result</strong> — screenshots and a short video of the app after the change.
          {record && (
            <small>
              Uses a few extra minutes of cloud machine time, charged to your credit (no extra model tokens).
              Seeing the change work catches mistakes before you review the code and gets you feedback faster.
              {!environment && " It takes an environment that says how the app starts."}
            </small>
          )}
        </CheckField>
        <CheckField
          checked={subscribe}
          onChange={(on) => {
            setSubscribe(on);
            setCloudSubscribePref(on);
          }}
        >
          <strong>Keep the PR green</strong> — the agent watches the pull request it opens and fixes failing
          checks and review comments (up to 5 times).
          {subscribe && <small>Each fix boots the run again and is charged like a follow-up.</small>}
        </CheckField>
        <p className="cloud-launch-hint">
          In the cloud the agent works in a terminal on its own machine, batching commands, which takes fewer
          model calls than working step by step.
        </p>
        {error && (
          <p className="cloud-launch-error" role="alert">
            <LinkedText text={error} />
          </p>
        )}
      </div>
    </Modal>
  );
}

/** The open folder's, unless the user is faster. */
function useRepository() {
  const [repository, setRepository] = useState("");
  // Asks once, on mount. The updater function sees the field as it is when the answer arrives, so
  // text typed in the meantime is kept; reading repository directly would see the empty string
  // from the first render. An answer without an id leaves the field empty.
  useEffect(() => {
    void getOriginRepoId().then((id) => setRepository((now) => now || (id ?? "")));
  }, []);
  // The const assertion keeps this a pair with a type for each place; without it TypeScript would
  // infer an array whose elements could be either.
  return [repository, setRepository] as const;
}

/**
 * Returns the list, the id in force and the setter. The list is empty while loading or when there
 * is no data, and the modal then leaves the field out.
 */
function useEnvironments() {
  const { data = [] } = useCloudQuery(["environments"], listEnvironments);
  // Null means that nobody has chosen yet, unlike an empty string, which is the deliberate choice
  // of no environment.
  const [chosen, choose] = useState<string | null>(null);
  // An archived default is passed over because the modal leaves archived ones out of the choices,
  // and the field would hold a value that isn't offered.
  const usual = data.find(({ is_default, archived }) => is_default && !archived);
  // With a default of "env_1", null gives "env_1" while a chosen "" stays "". Using || here would
  // make "No environment" impossible to pick whenever a default exists.
  return [data, chosen ?? usual?.id ?? "", choose] as const;
}
