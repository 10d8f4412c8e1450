/*
 * Gathers what a pull request needs in a modal form and hands it to createPullRequest. The current
 * branch is looked up first, because the text kept for later belongs to one branch in one root;
 * only then does the form mount, starting from that text and the commit message. The plan, and
 * after it the names to suggest, arrive while the user may already be typing, so they only fill
 * gaps. Edits, loaded values and generated text all end in one form state, which is stored on each
 * change and dropped once the pull request has been made.
 */
import { type ReactNode, useEffect, useId, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Dropdown } from "../../app/controls/Dropdown.tsx";
import { Modal } from "../../app/controls/Modal.tsx";
import { TextArea, TextField } from "../../app/controls/TextField.tsx";
import { chooseAction, confirmAction } from "../../app/notices/notices.ts";
import { NoteLine } from "../../app/work/NoteLine.tsx";
import { useWork } from "../../app/work/useWork.ts";
import { getDraft, setDraft } from "../../services/drafts.ts";
import { getCurrentBranch } from "../../services/git/branchNames.ts";
import { createPullRequest, type PullRequestResult } from "../../services/git/createPullRequest.ts";
import { splitLabels, splitLogins } from "../../services/git/nameLists.ts";
import type { MergeMethod } from "../../services/git/pullRequestActions.ts";
import { addPrAttribution, generatePullRequestText } from "../../services/git/pullRequestText.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import { openInside } from "../../services/targets.ts";
import {
  loadPullRequestNames,
  loadPullRequestPlan,
  type PullRequestNames,
  type PullRequestPlan,
} from "./pullRequestChoices.ts";
import "./pullRequestDialog.css";

/**
 * Apart from "off", these values go to createPullRequest unchanged through a cast to MergeMethod,
 * so the compiler won't notice one that isn't a merge method.
 */
const AUTO_MERGE = [
  { value: "off", label: "Off" },
  { value: "squash", label: "Squash & merge" },
  { value: "merge", label: "Create merge commit" },
  { value: "rebase", label: "Rebase & merge" },
];
const NO_NAMES: PullRequestNames = { logins: [], labels: [], milestones: [] };

/**
 * Reviewers, assignees and labels stay as typed and are split only on creation. The base holds
 * merely until the plan names another.
 */
const EMPTY_FORM = {
  title: "",
  body: "",
  base: "main",
  reviewers: "",
  assignees: "",
  labels: "",
  milestone: "",
  autoMerge: "off",
  draft: false,
};

/**
 * Merges the commit message into what was kept. From "fix: b for a\n\n- why" the title becomes
 * "fix: b for a" and the text "- why". An empty message leaves the kept title and description as
 * they are.
 */
function formFor(message: string, kept = EMPTY_FORM): typeof EMPTY_FORM {
  const [title = "", ...more] = message.trim().split("\n");
  const text = more.join("\n").trim();
  // Opening the dialog again with the same message must not add its text twice: "Intro" becomes
  // "Intro\n\n- why" once and then stays. A message of one line gives an empty text, which every
  // string includes, so the kept description remains untouched.
  const body = kept.body.includes(text) ? kept.body : [kept.body.trim(), text].filter(Boolean).join("\n\n");
  // The title of the commit wins over a kept one, while the draft checkbox starts unchecked on
  // each opening.
  return { ...kept, title: title || kept.title, body, draft: false };
}

interface Props {
  root?: string;
  /** Of the commit that leads here: its first line is the title, the rest belongs to the description. */
  message: string;
  onClose(): void;
  /** Gets what to tell the user. */
  onCreated(note: string): void;
}

/** Pushes the branch and opens a pull request for it. */
export function PullRequestDialog(props: Props) {
  // Null means not yet known; an empty string means that the lookup failed or found no branch, and
  // the form opens all the same.
  const [branch, setBranch] = useState<string | null>(null);
  useEffect(() => {
    let isOpen = true;
    getCurrentBranch(props.root)
      .catch(() => null)
      .then((current) => isOpen && setBranch(current ?? ""));
    return () => {
      isOpen = false;
    };
  }, [props.root]);
  // The form reads its kept text only once, on mounting, so it must not mount before the branch is
  // known.
  return branch === null ? null : <PullRequestForm {...props} branch={branch} />;
}

function PullRequestForm({ root = "", branch, message, onClose, onCreated }: Props & { branch: string }) {
  const [plan, setPlan] = useState<PullRequestPlan | null>(null);
  const [names, setNames] = useState(NO_NAMES);
  // What was written for one branch would tell of another what it doesn't hold.
  const draftName = `pull request of ${branch} in ${root}`;
  // The initializer runs on the first render only: a later change of the message doesn't overwrite
  // what the user has typed. Without a kept draft, the empty form is the default.
  const [form, setForm] = useState(() => formFor(message, getDraft(draftName)));
  // What was typed waits for the pull request, also when the dialog is closed before.
  useEffect(() => setDraft(draftName, form), [draftName, form]);
  // Generating and creating are tracked apart, so each button shows its own progress; below the
  // form, a note about creating hides one about writing.
  const writing = useWork();
  const creating = useWork();
  // Merges into the latest state rather than the rendered one, so text that arrives late from the
  // model doesn't undo edits made to other fields meanwhile.
  const change = (changes: Partial<typeof form>) => setForm((current) => ({ ...current, ...changes }));

  useEffect(() => {
    let isOpen = true;
    const load = async () => {
      const loaded = await loadPullRequestPlan(root);
      if (!isOpen) return;
      setPlan(loaded);
      // A base from the plan replaces the guess. The template goes in only if the description is
      // still blank at this moment, so it displaces neither the commit's text nor what was typed
      // during loading.
      setForm((current) => ({
        ...current,
        base: loaded.base ?? current.base,
        body: current.body.trim() ? current.body : loaded.template,
      }));
      // The fields that use these names aren't shown for a hosted plan, so they aren't asked for
      // then.
      const known = loaded.isHosted ? NO_NAMES : await loadPullRequestNames(root);
      if (isOpen) setNames(known);
    };
    void load();
    return () => {
      isOpen = false;
    };
  }, [root]);

  const generate = () =>
    writing.run(async () => {
      const text = await generatePullRequestText(root);
      // An empty title or body from the model is skipped and leaves the field as it was; one that
      // isn't empty replaces it.
      change({ ...(text.title && { title: text.title }), ...(text.body && { body: text.body }) });
      return { ok: true, output: "" };
    });
  const create = async () => {
    const { title, base, draft, milestone, autoMerge } = form;
    let made: PullRequestResult | undefined;
    const open = () =>
      createPullRequest(title, addPrAttribution(form.body), base, draft, root, {
        reviewers: splitLogins(form.reviewers),
        assignees: splitLogins(form.assignees),
        labels: splitLabels(form.labels),
        milestone: milestone.trim() || undefined,
        // Asked in the middle of the creation, and only if createPullRequest calls it. The dialog
        // stays open behind the question.
        mayFork: (repository) =>
          confirmAction({
            title: `Make a fork of ${repository}?`,
            message: "You may not push there. The branch would go to a fork in your own account.",
            confirmLabel: "Fork and Push",
          }),
        chooseHome: ({ name, original }) =>
          chooseAction({
            title: "Where does the pull request belong?",
            message: `${name} is a fork of ${original}. The answer counts for later ones too.`,
            choices: [name, original].map((value) => ({ value, label: value })),
          }),
        autoMerge: autoMerge === "off" ? undefined : (autoMerge as MergeMethod),
      });
    const send = async () => {
      // Kept outside of the run, because the lines below need the page, the address and what is
      // missing, while run's own result only decides whether to go on.
      made = await open();
      return made;
    };
    // After a failure the dialog stays open with its form and its stored draft, so the user can
    // correct something and try again.
    if (!(await creating.run(send, undefined, "Pushing & opening PR…"))) return;
    if (made?.page) await openExternalUrl(made.page);
    if (made?.url) openInside(made.url);
    // With a page, the pull request isn't finished yet and the user completes it there. Otherwise
    // the address and what is missing are joined by a dot, or "PR: opened" stands alone if neither
    // is known.
    const told = made?.page
      ? "Complete the pull request in your browser."
      : [`PR: ${made?.url ?? "opened"}`, made?.missing].filter(Boolean).join(" · ");
    onCreated(told);
    onClose();
    // Only success gets here. The effect that stores the form runs again only when the form
    // changes, so closing doesn't bring the draft back.
    setDraft(draftName, undefined);
  };

  // Until the plan is there, or if it lists no branches, the present base is the single option, so
  // the dropdown can still show its value.
  const branches = plan?.branches.length ? plan.branches : [form.base];
  return (
    <Modal
      title="Open Pull Request"
      width={560}
      onClose={onClose}
      footer={
        <>
          <Button
            variant="quiet"
            icon="sparkles"
            className="pr-dialog-generate"
            busy={writing.busy}
            data-tip="Generate title & description from changes (AI)"
            onClick={() => void generate()}
          >
            Generate
          </Button>
          <Button onClick={onClose}>Cancel</Button>
          <Button
            variant="primary"
            busy={creating.busy}
            // Until then, the base is a mere guess.
            disabled={!form.title.trim() || !plan}
            onClick={() => void create()}
          >
            Push & Create
          </Button>
        </>
      }
    >
      <div className="pr-dialog">
        <TextField
          aria-label="Title"
          placeholder="Title"
          data-autofocus
          value={form.title}
          onChange={(event) => change({ title: event.target.value })}
        />
        <TextArea
          aria-label="Description"
          placeholder="Description"
          rows={4}
          value={form.body}
          onChange={(event) => change({ body: event.target.value })}
        />
        <Choice label="Base branch">
          <Dropdown
            className="is-framed"
            label="Base branch"
            value={form.base}
            groups={[{ options: branches.map((branch) => ({ value: branch, label: branch })) }]}
            onChange={(base) => change({ base })}
          />
        </Choice>
        {!plan?.isHosted && <GitHubFields form={form} names={names} onChange={change} />}
        <NoteLine note={creating.note ?? writing.note} />
      </div>
    </Modal>
  );
}

interface GitHubFieldsProps {
  form: typeof EMPTY_FORM;
  names: PullRequestNames;
  onChange(changes: Partial<typeof EMPTY_FORM>): void;
}

/**
 * Holds no state of its own: each field reports just the part it changes, and the parent merges it
 * into the form.
 */
function GitHubFields({ form, names, onChange }: GitHubFieldsProps) {
  return (
    <>
      <SuggestingField
        label="Reviewers"
        placeholder="comma-separated logins"
        value={form.reviewers}
        known={names.logins}
        onChange={(reviewers) => onChange({ reviewers })}
      />
      <SuggestingField
        label="Assignees"
        placeholder="comma-separated logins"
        value={form.assignees}
        known={names.logins}
        onChange={(assignees) => onChange({ assignees })}
      />
      <SuggestingField
        label="Labels"
        placeholder="comma-separated"
        value={form.labels}
        known={names.labels}
        before={/^(?:.*,\s*)?/s}
        onChange={(labels) => onChange({ labels })}
      />
      <SuggestingField
        label="Milestone"
        placeholder="milestone title"
        value={form.milestone}
        known={names.milestones}
        before={/^/}
        onChange={(milestone) => onChange({ milestone })}
      />
      <Choice label="Auto-merge">
        <Dropdown
          className="is-framed"
          label="Auto-merge"
          value={form.autoMerge}
          groups={[{ options: AUTO_MERGE }]}
          onChange={(autoMerge) => onChange({ autoMerge })}
        />
      </Choice>
      <label className="pr-dialog-draft">
        <input
          type="checkbox"
          checked={form.draft}
          onChange={(event) => onChange({ draft: event.target.checked })}
        />
        Create as draft
      </label>
    </>
  );
}

function Choice({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="pr-dialog-choice">
      <span>{label}</span>
      {children}
    </div>
  );
}

interface SuggestingFieldProps {
  label: string;
  placeholder: string;
  value: string;
  known: string[];
  /** What stands before the name that is being typed. */
  before?: RegExp;
  /**
   * Gets the whole text of the field, including the names before the last one.
   */
  onChange(text: string): void;
}

/**
 * A datalist option replaces the whole input, so each one must repeat what stands before the last
 * name. By default a comma or blank ends a name: "ada, gr" keeps "ada, " and offers "ada, grace".
 * Labels may contain blanks and end only at a comma; a milestone is a single name, so its pattern
 * keeps nothing.
 */
function SuggestingField({
  label,
  placeholder,
  value,
  known,
  before = /^(?:.*[\s,])?/s,
  onChange,
}: SuggestingFieldProps) {
  // Several of these fields stand in one form, and each input must point to its own datalist.
  const listId = useId();
  // Each suggestion completes the last name and keeps those before it.
  const kept = before.exec(value)?.[0] ?? "";
  return (
    <>
      <TextField
        label={label}
        placeholder={placeholder}
        value={value}
        list={listId}
        onChange={(event) => onChange(event.target.value)}
      />
      <datalist id={listId}>
        {known.map((name) => (
          <option key={name} value={kept + name} />
        ))}
      </datalist>
    </>
  );
}
