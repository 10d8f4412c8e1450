/** The dropdowns that both composers have. */
import { useEffect } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { Dropdown } from "../../app/controls/Dropdown.tsx";
import { useBranch } from "../../app/useBranch.ts";
import { useHost } from "../../app/useHost.ts";
import { useStored } from "../../app/useStored.ts";
import type { PermissionLevel } from "../../lib/orchestratorApi.ts";
import {
  getRunLocation,
  RUN_LOCATIONS,
  type RunLocation,
  refreshRunLocation,
  setRunLocation,
  subscribeRunLocation,
} from "../../services/cloudRuns/index.ts";
import { contextSizeOptions, reasoningEffortOptions } from "../../services/models/index.ts";
import { getWorkspaceRoot, onWorkspaceRootChanged } from "../../services/workspace/index.ts";
import type { Dictation } from "./input/useDictation.ts";
import type { ModelChoices } from "./input/useModelChoices.ts";
import { COMPOSER_PERMISSION_OPTIONS } from "./permission.ts";

interface PickerProps<T> {
  value: T;
  onChange(value: T): void;
}

/**
 * Dropdown values are strings: a numeric id of 8 becomes "8", and a picker with numeric ids has to
 * turn it back itself, as ContextSizePicker does.
 */
const toOption = ({ id, label, hint }: { id: string | number; label: string; hint: string }) => ({
  value: String(id),
  label,
  hint,
});

/** Where a new goal runs; one choice for all composers of the window. */
export function RunLocationPicker({ onChosen }: { onChosen(location: RunLocation): void }) {
  // Once for each mount, because another window may have stored a different choice. A picker that
  // stays open keeps its place.
  useEffect(refreshRunLocation, []);
  const location = useStored(subscribeRunLocation, getRunLocation);
  // Host and branch are looked up for this root, so labels and hints follow when the workspace
  // changes.
  const root = useStored(onWorkspaceRootChanged, getWorkspaceRoot);
  const { host } = useHost(root);
  const branch = useBranch(root);
  const places = RUN_LOCATIONS.map((place) => {
    // The cloud keeps its label. On branch main its hint gets "Starts from main." in front;
    // without a branch it stays as it is.
    if (place.id === "cloud")
      return branch ? { ...place, hint: `Starts from ${branch}. ${place.hint}` } : place;
    // With a host, the place is named after it. The spread makes a copy, so the shared
    // RUN_LOCATIONS entries aren't altered.
    return host ? { ...place, label: host, hint: `Runs on ${host}` } : place;
  });
  return (
    <Dropdown
      label="Run"
      title={places.find(({ id }) => id === location)?.hint ?? "Run"}
      showHints
      value={location}
      groups={[{ group: "Run", options: places.map(toOption) }]}
      onChange={(id) => {
        // Stored before onChosen is told, so that a callback which reads the location finds the
        // new one. The casts hold because the options are built from the ids in RUN_LOCATIONS.
        setRunLocation(id as RunLocation);
        onChosen(id as RunLocation);
      }}
    />
  );
}

/**
 * Keeps no state: the level comes from the caller and goes back to it. The tooltip is the hint of
 * the chosen level, or plain "Autonomy" for a value that isn't among the options.
 */
export function AutonomyPicker({ value, onChange }: PickerProps<PermissionLevel>) {
  const chosen = COMPOSER_PERMISSION_OPTIONS.find(({ id }) => id === value);
  return (
    <Dropdown
      label="Autonomy"
      title={chosen?.hint ?? "Autonomy"}
      showHints
      value={value}
      groups={[{ group: "Autonomy", options: COMPOSER_PERMISSION_OPTIONS.map(toOption) }]}
      onChange={(level) => onChange(level as PermissionLevel)}
    />
  );
}

/** Nothing for a model that doesn't reason. */
export function EffortPicker({
  choices,
  onChange,
}: {
  choices: ModelChoices;
  onChange(level: string): void;
}) {
  const options = reasoningEffortOptions(choices.model);
  if (options.length === 0) return null;
  // "High" is only the tooltip's wording for an effort this model doesn't list; the value given to
  // the dropdown stays unchanged.
  const chosen = options.find(({ id }) => id === choices.effort)?.label ?? "High";
  return (
    <Dropdown
      label="Thinking Effort"
      subject="Thinking"
      title={`Thinking Effort: ${chosen}`}
      align="right"
      showHints
      value={choices.effort}
      groups={[{ group: "Thinking Effort", options: options.map(toOption) }]}
      footer="Thinking tokens are billed as output at every level — the reasoning is shown because you already paid for it."
      onChange={onChange}
    />
  );
}

interface ContextSizePickerProps {
  choices: ModelChoices;
  /** Shown in the tooltip for a size that isn't offered. */
  fallback: string;
  onChange(choice: number): void;
}

/**
 * The options depend on the model, so a choice made for one may be missing for another. Then only
 * the tooltip uses the fallback, "200K" in the home composer, and the choice itself isn't changed.
 */
export function ContextSizePicker({ choices, fallback, onChange }: ContextSizePickerProps) {
  const options = contextSizeOptions(choices.model);
  const chosen = options.find(({ id }) => id === choices.contextChoice)?.label ?? fallback;
  return (
    <Dropdown
      label="Context Size"
      subject="Context"
      title={`Context Size: ${chosen}`}
      align="right"
      showHints
      value={String(choices.contextChoice)}
      groups={[{ group: "Context Size", options: options.map(toOption) }]}
      footer="Larger context may increase cost"
      onChange={(choice) => onChange(Number(choice))}
    />
  );
}

export function MicrophoneButton({ dictation, onPress }: { dictation: Dictation; onPress(): void }) {
  const { supported, listening } = dictation;
  // A dictation under way can be stopped even when supported is false: the button is disabled only
  // if neither flag is set.
  const isMissing = !supported && !listening;
  const label = listening ? "Stop dictation" : "Dictate your prompt (voice input)";
  return (
    <IconButton
      icon={listening ? "square" : "mic"}
      label={isMissing ? "Voice input unavailable" : label}
      disabled={isMissing}
      className={listening ? "composer-mic is-recording" : "composer-mic"}
      aria-pressed={listening}
      onClick={onPress}
    />
  );
}
