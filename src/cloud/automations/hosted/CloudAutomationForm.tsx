/*
 * Collects what a new cloud automation needs and hands it to the section as one request. Fields
 * and the filters of a chosen template are two separate drafts, and they only come together in
 * filtersOf when the request is built. Creating checks and trims the fields, sends the request,
 * and empties the form only after the answer that it worked. The form stays mounted while it is
 * hidden, so both drafts and a request on its way outlive closing it.
 */
import { Button } from "../../../app/controls/Button.tsx";
import { Dropdown } from "../../../app/controls/Dropdown.tsx";
import { TextArea, TextField } from "../../../app/controls/TextField.tsx";
import { useAction } from "../../../app/useAction.ts";
import { useDraft } from "../../../app/useDraft.ts";
import { sameValue } from "../../../lib/sameValue.ts";
import type { CloudAutomationFilters, CloudAutomationRequest } from "./client.ts";
import { CLOUD_AUTOMATION_TEMPLATES, type CloudAutomationTemplate } from "./templates.ts";
import { CLOUD_AUTOMATION_TRIGGERS, isGitHubTrigger } from "./triggers.ts";

/** A new automation starts with these again; trigger, times and emoji stay as they were. */
const BLANK = { name: "", prompt: "", repository: "", contains: "", branch: "", channel: "" };
/**
 * Also gives the type of the fields, so a field added here has to be handled wherever Fields is
 * used.
 */
const FIRST = { ...BLANK, trigger: "schedule", cron: "0 2 * * *", emoji: "robot_face" };
type Fields = typeof FIRST;
/**
 * One shared object for “no filters”, used as the draft's start, for templates without any and
 * after sending. It must not be changed in place.
 */
const NO_FILTERS: CloudAutomationFilters = {};

/**
 * The dropdown takes groups; this is a single one without a heading.
 */
const TRIGGER_OPTIONS = [
  { options: CLOUD_AUTOMATION_TRIGGERS.map(({ id, label }) => ({ value: id, label })) },
];

interface CloudAutomationFormProps {
  /** A hidden form keeps what was typed. */
  hidden: boolean;
  /**
   * For what is found wrong before anything is sent. The section shows failures of the request
   * itself, so they don't come through here.
   */
  onProblem(text: string): void;
  /** Answers whether it worked. */
  onCreate(request: CloudAutomationRequest): Promise<boolean>;
}

export function CloudAutomationForm({ hidden, onProblem, onCreate }: CloudAutomationFormProps) {
  const [fields, setFields, sendOnce] = useDraft("cloud automation", FIRST);
  const [templateFilters, setTemplateFilters] = useDraft("filters of a cloud automation", NO_FILTERS);
  const { busy, run } = useAction();
  // Builds on the newest state, so two changes in a row don't undo each other.
  const set = (changes: Partial<Fields>) => setFields((now) => ({ ...now, ...changes }));
  const { trigger } = fields;

  // Takes over name, prompt and trigger, overwriting what was typed. The times change only if the
  // template brings some, and repository, branch and channel stay.
  const take = ({ name, prompt, trigger, cron, filters = NO_FILTERS }: CloudAutomationTemplate) => {
    set({ name, prompt, trigger, ...(cron && { cron }) });
    // Set even when the template has none, or the filters of one chosen earlier would go out with
    // this one.
    setTemplateFilters(filters);
  };
  const create = () => {
    const [name, prompt] = [fields.name.trim(), fields.prompt.trim()];
    // Runs on the trimmed values, so a name of blanks counts as missing.
    if (!name || !prompt) return onProblem("An automation needs a name and something to do.");
    void run(async () => {
      const isCreated = await sendOnce(() =>
        onCreate({
          name,
          prompt,
          trigger,
          cron: trigger === "schedule" ? fields.cron.trim() : null,
          repo_url: fields.repository.trim() || null,
          filters: filtersOf(fields, templateFilters),
        }),
      );
      // After a failure all fields stay, ready for another try.
      if (!isCreated) return;
      // “fields” is what was there when sending began. If the user has typed on meanwhile, the two
      // differ and the new text is kept; otherwise the fields in BLANK are emptied and the trigger
      // stays.
      setFields((now) => (sameValue(now, fields) ? { ...now, ...BLANK } : now));
      setTemplateFilters(NO_FILTERS);
    });
  };

  // Has to come after the hooks, which React needs in the same order at each render. As the inputs
  // are gone while hidden, opening the form mounts them anew and the name gets the focus again.
  if (hidden) return null;
  // A plain function, not a component: a component defined in here would be a new type at each
  // render, and its input would lose the focus with each letter.
  const text = (name: keyof Fields, placeholder: string) => (
    <TextField
      autoFocus={name === "name"}
      aria-label={placeholder}
      placeholder={placeholder}
      value={fields[name]}
      onChange={({ target }) => set({ [name]: target.value })}
    />
  );
  // A failed check has no fields for branch or text, unlike the other GitHub triggers.
  const isFailedCheck = trigger === "github_ci_failure";
  return (
    <form
      className="suite-card automations-form"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        create();
      }}
    >
      <div className="suite-bar">
        {CLOUD_AUTOMATION_TEMPLATES.map((template) => (
          <Button key={template.name} onClick={() => take(template)}>
            {template.name}
          </Button>
        ))}
      </div>
      {text("name", "Name")}
      <TextArea
        rows={3}
        aria-label="What should it do?"
        placeholder="What should it do?"
        value={fields.prompt}
        onChange={({ target }) => set({ prompt: target.value })}
      />
      <div>
        <Dropdown
          label="Starts"
          className="is-framed"
          value={trigger}
          groups={TRIGGER_OPTIONS}
          // A template's own trigger, which the list doesn't offer.
          placeholder="GitHub: pull request opened"
          onChange={(value) => set({ trigger: value })}
        />
        <p className="suite-hint">{CLOUD_AUTOMATION_TRIGGERS.find(({ id }) => id === trigger)?.help}</p>
      </div>
      {trigger === "schedule" && text("cron", "0 2 * * *")}
      {isGitHubTrigger(trigger) &&
        !isFailedCheck &&
        text("branch", "Only on branches matching (optional, e.g. release/*)")}
      {trigger === "slack_reaction" && text("emoji", "Emoji name, e.g. robot_face")}
      {trigger !== "schedule" &&
        !isFailedCheck &&
        text("contains", "Only when the text contains (optional, e.g. @tarnwick)")}
      {text("repository", "Repository URL (optional)")}
      <div data-tip="Needs Tarnwick added to your Slack (Add to Slack above)">
        {text("channel", "Post results to Slack channel ID (optional, e.g. C0123ABCD)")}
      </div>
      <Button variant="primary" type="submit" disabled={busy}>
        {busy ? "Creating…" : "Create"}
      </Button>
    </form>
  );
}

export function filtersOf(
  { trigger, contains, branch, emoji, channel }: Fields,
  template: CloudAutomationFilters,
): CloudAutomationFilters {
  // The template's filters come first, so what was typed wins: “ b ” replaces a template's “a” by
  // “b”, while an empty field adds nothing and “a” stays. A typed branch goes out only with a
  // GitHub trigger. The emoji loses a colon at either end, so “:robot_face:” becomes “robot_face”.
  return {
    ...template,
    ...(contains.trim() && { contains: contains.trim() }),
    ...(branch.trim() && isGitHubTrigger(trigger) && { branch: branch.trim() }),
    ...(trigger === "slack_reaction" && { emoji: emoji.trim().replace(/^:|:$/g, "") }),
    ...(channel.trim() && { deliver: { slack_channel: channel.trim() } }),
  };
}
