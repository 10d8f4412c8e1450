/*
 * Lets the user choose how commands they type are approved, and which kinds of action ask for
 * confirmation in any case. Two tables hold the texts and the stored names, and the components
 * draw a row for each entry. Nothing is kept in local state: a click writes to the permission
 * store, and the store's subscription brings the new value back as the one that is shown as
 * chosen.
 */
import { useId } from "react";
import {
  getRunMode,
  loadProtections,
  onProtectionsChanged,
  onRunModeChanged,
  type Protections,
  type RunMode,
  saveProtections,
  setRunMode,
} from "../../agents/permissions/choices.ts";
import { SettingsRow, SettingsSection, SettingsToggleRow } from "../../app/controls/SettingsRows.tsx";
import { Icon, type IconName } from "../../app/icons/Icon.tsx";
import { useStored } from "../../app/useStored.ts";
import "./runModeSection.css";

/**
 * The order here is the order on the page. Labels and stored modes don't match word for word:
 * `allowlist` is shown as “Approve Everything”. Code should therefore compare `mode`, and a label
 * can be reworded without touching what is stored.
 */
const RUN_MODES: { mode: RunMode; label: string; icon: IconName; hint: string }[] = [
  {
    mode: "auto-review",
    label: "Default Approvals",
    icon: "gauge",
    hint: "Safe, allowlisted commands run automatically. Anything risky (deletes, network, secrets) pauses for your approval. Best balance of speed and safety.",
  },
  {
    mode: "allowlist",
    label: "Approve Everything",
    icon: "lock",
    hint: "Only commands you've explicitly allowlisted run without asking. Every other command pauses for your approval first. Most cautious.",
  },
  {
    mode: "run-everything",
    label: "Bypass Approvals",
    icon: "triangle-alert",
    hint: "Every command runs automatically without prompting, except those you've explicitly denied. Fastest, but use with caution.",
  },
];

/**
 * `keyof Protections` rejects a name that the store doesn't have, but not a gap: a protection
 * added to the type gets no switch until it is listed here, and the compiler won't say so.
 */
const PROTECTIONS: { name: keyof Protections; label: string; hint: string }[] = [
  {
    name: "fileDeletion",
    label: "File deletion",
    hint: "Confirm before commands that delete files (rm, rmdir, unlink…).",
  },
  {
    name: "dotfiles",
    label: "Sensitive dotfiles",
    hint: "Confirm before touching .env, .git, .ssh, credentials and similar.",
  },
  {
    name: "externalFiles",
    label: "External files",
    hint: "Confirm before reading/writing paths outside the workspace.",
  },
  {
    name: "browser",
    label: "Browser / URLs",
    hint: "Confirm before opening URLs in the browser (open, xdg-open…).",
  },
];

/** How freely commands that the user types may run. Agents have an approval level of their own. */
export function RunModeSection() {
  const mode = useStored(onRunModeChanged, getRunMode);
  // Each switch saves this whole object with one field replaced. Turning `browser` off writes
  // `browser: false` together with the present values of the others; saving the single field would
  // drop them.
  const protections = useStored(onProtectionsChanged, loadProtections);
  return (
    <>
      <SettingsSection title="Approvals & Execution">
        <SettingsRow
          stacked
          label="Run mode"
          keywords={RUN_MODES.map(({ label }) => label).join(" ")}
          description={
            <>
              For <code>/shell</code> lines and the Commands terminal; agents follow the approval level chosen
              beside their prompt. Allowlist & deny rules live in <code>.tarnwick/permissions.json</code>.
            </>
          }
        >
          <RunModeChoice mode={mode} />
        </SettingsRow>
      </SettingsSection>
      <SettingsSection
        title="Protections"
        text="When on, these always prompt for confirmation — even on the allowlist or in “Bypass Approvals”."
      >
        {PROTECTIONS.map(({ name, label, hint }) => (
          <SettingsToggleRow
            key={name}
            label={label}
            description={hint}
            checked={protections[name]}
            onChange={(on) => saveProtections({ ...protections, [name]: on })}
          />
        ))}
      </SettingsSection>
    </>
  );
}

/**
 * The checked radio follows `mode` alone. A click calls `setRunMode`, and the mark moves once the
 * parent renders with the new mode.
 */
function RunModeChoice({ mode }: { mode: RunMode }) {
  // Radios exclude each other, and the arrow keys move between them, by their shared name. A
  // generated one keeps two such groups on the same page apart.
  const group = useId();
  return (
    <div className="run-modes" role="radiogroup" aria-label="Run mode">
      {RUN_MODES.map(({ mode: other, label, icon, hint }) => (
        <label key={other} className="run-mode">
          <input type="radio" name={group} checked={mode === other} onChange={() => setRunMode(other)} />
          <Icon name={icon} size={15} />
          <span>
            <strong>{label}</strong>
            {other === "auto-review" && <small className="set-badge">Recommended</small>}
            <small>{hint}</small>
          </span>
        </label>
      ))}
    </div>
  );
}
