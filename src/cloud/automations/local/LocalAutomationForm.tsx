/*
 * Shows the form that makes a local automation and hands its fields to onCreate, without saving
 * anything itself. Each field lives in a draft under its own key. Choosing the schedule trigger
 * opens one more field, and scheduleNote tells under the form when that schedule would run next.
 * The folder is left for the caller to add.
 */
import { Button } from "../../../app/controls/Button.tsx";
import { Dropdown } from "../../../app/controls/Dropdown.tsx";
import { toOptions } from "../../../app/controls/options.ts";
import { TextArea, TextField } from "../../../app/controls/TextField.tsx";
import { useDraft } from "../../../app/useDraft.ts";
import { scheduleNote } from "./scheduleNote.ts";
import type { LocalTrigger, NewAutomation } from "./store.ts";

/**
 * The first of each pair must be a LocalTrigger: the dropdown's value is cast to that type without
 * a check.
 */
const TRIGGERS = [
  ["manual", "Manual"],
  ["onSave", "On save (local-only)"],
  ["schedule", "Schedule (local-only)"],
] as const;

export function LocalAutomationForm({ onCreate }: { onCreate(fields: Omit<NewAutomation, "root">): void }) {
  const [name, setName] = useDraft("name of a local automation", "");
  const [prompt, setPrompt] = useDraft("local automation", "");
  const [trigger, setTrigger] = useDraft<LocalTrigger>("trigger of a local automation", "manual");
  const [schedule, setSchedule] = useDraft("schedule of a local automation", "");
  const create = () => {
    // A blank prompt is the only thing that stops creation. An empty name is allowed, since the
    // store puts "Untitled automation" in its place.
    if (!prompt.trim()) return;
    // A schedule typed before the user switched to another trigger stays in its draft but isn't
    // passed on; spreading false adds no field.
    onCreate({ name, prompt, trigger, ...(trigger === "schedule" && { schedule }) });
    // Only name and prompt are emptied. Trigger and schedule stay as chosen for the next
    // automation.
    setName("");
    setPrompt("");
  };
  return (
    <form
      className="suite-card automations-form"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault();
        create();
      }}
    >
      <TextField
        autoFocus
        aria-label="Automation name"
        placeholder="Automation name"
        value={name}
        onChange={({ target }) => setName(target.value)}
      />
      <TextArea
        rows={3}
        aria-label="What should the agent do?"
        placeholder="What should the agent do?"
        value={prompt}
        onChange={({ target }) => setPrompt(target.value)}
      />
      <div className="suite-bar">
        <Dropdown
          label="Trigger"
          className="is-framed"
          value={trigger}
          groups={toOptions(TRIGGERS)}
          onChange={(value) => setTrigger(value as LocalTrigger)}
        />
        {trigger === "schedule" && (
          <TextField
            className="automations-schedule"
            aria-label="Schedule"
            placeholder="e.g. every day at 9am"
            value={schedule}
            onChange={({ target }) => setSchedule(target.value)}
          />
        )}
        <Button variant="primary" type="submit">
          Create
        </Button>
      </div>
      {trigger === "schedule" && schedule.trim() && <p role="status">{scheduleNote(schedule)}</p>}
      {trigger !== "manual" && (
        <p className="suite-hint">Schedule and on-save triggers only fire while this app is open.</p>
      )}
    </form>
  );
}
