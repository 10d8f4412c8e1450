/*
 * Shows one saved automation as a list row, with its trigger, its latest start and buttons to run
 * or delete it. Both actions are left to the caller's callbacks.
 */
import { Button, IconButton } from "../../../app/controls/Button.tsx";
import { scheduleNote } from "./scheduleNote.ts";
import type { LocalAutomation } from "./store.ts";

interface LocalAutomationItemProps {
  automation: LocalAutomation;
  onRun(): void;
  onDelete(): void;
}

export function LocalAutomationItem({ automation, onRun, onDelete }: LocalAutomationItemProps) {
  const { name, prompt, trigger, schedule = "", runs } = automation;
  // Runs are kept newest first, so the first entry is the latest. "ok" tells that the agent was
  // launched, not that it finished its work.
  const lastRun = runs[0] ? `last run: ${runs[0].status}` : "never run";
  return (
    <li>
      <div>
        <strong>{name}</strong>
        <p className="automations-prompt">{prompt}</p>
        <p className="suite-hint">{`trigger: ${trigger} · ${lastRun}`}</p>
        {trigger === "schedule" && <p className="suite-hint">{scheduleNote(schedule)}</p>}
        {runs[0]?.status === "fail" && <p className="automations-failure">{runs[0].summary}</p>}
      </div>
      <Button icon="play" title="Run now" aria-label={`Run now: ${name}`} onClick={onRun}>
        Run
      </Button>
      <IconButton icon="x" label={`Delete: ${name}`} tip="Delete" onClick={onDelete} />
    </li>
  );
}
