/*
 * Lets the user choose which modules and tools the sidebar shows, and which unreleased modules to
 * preview. The states come from the modules service; switching a row writes to the service, and
 * the page follows its change event instead of keeping a copy. Opening the page also starts a sync
 * of the access rights.
 */
import { useEffect } from "react";
import { SettingsPageHeader, SettingsSection, SettingsToggleRow } from "../../app/controls/SettingsRows.tsx";
import { useStored } from "../../app/useStored.ts";
import {
  getModuleStates,
  getShownTools,
  isModulePreview,
  MODULE_INFO,
  type ModuleState,
  onModulesChange,
  RELEASED_MODULES,
  STAFF_PREVIEW_MODULES,
  setModuleHidden,
  setModulePreview,
  setToolShown,
  syncModuleAccess,
  TOOL_MODULE_IDS,
  TOOL_MODULE_INFO,
} from "../../services/modules/index.ts";

/** Page of the settings: which modules and tools the sidebar shows. */
export function ModulesPage() {
  // A module counts as on only if it is released, allowed by the organization and not hidden. The
  // user controls just the last part, and the switch is its opposite: turning it on sets hidden to
  // false.
  const modules = useStored(onModulesChange, getModuleStates);
  const shown = useStored(onModulesChange, getShownTools);
  useEffect(() => {
    // Leaving the page aborts the sync through this signal, so the request needn't outlive the
    // page that asked for it.
    const request = new AbortController();
    void syncModuleAccess(request.signal);
    return () => request.abort();
  }, []);

  // A released module needs no preview. Of previews a and b with b released, only a is offered;
  // when none is left, the whole section disappears.
  const previews = STAFF_PREVIEW_MODULES.filter((id) => !RELEASED_MODULES.has(id));
  return (
    <>
      <SettingsPageHeader
        title="Modules"
        text="Choose which Tarnwick modules appear in your sidebar. Admins can turn modules off for the whole organization in the admin console."
      />
      <SettingsSection>
        {modules.map((module) => (
          <SettingsToggleRow
            key={module.id}
            label={MODULE_INFO[module.id].label}
            description={`${MODULE_INFO[module.id].tagline} ${noteOf(module)}`.trim()}
            checked={module.released && module.orgEnabled && !module.hidden}
            disabled={module.locked || !module.released || !module.orgEnabled}
            onChange={(on) => setModuleHidden(module.id, !on)}
          />
        ))}
      </SettingsSection>
      <SettingsSection title="Tools">
        {TOOL_MODULE_IDS.map((id) => (
          <SettingsToggleRow
            key={id}
            label={TOOL_MODULE_INFO[id].label}
            description={`${TOOL_MODULE_INFO[id].tagline} Off by default.`}
            checked={shown.has(id)}
            onChange={(on) => setToolShown(id, on)}
          />
        ))}
      </SettingsSection>
      {previews.length > 0 && (
        <SettingsSection title="Early access">
          {previews.map((id) => (
            <SettingsToggleRow
              key={id}
              label={`Preview ${MODULE_INFO[id].label}`}
              description={MODULE_INFO[id].tagline}
              checked={isModulePreview(id)}
              onChange={(on) => setModulePreview(id, on)}
            />
          ))}
        </SettingsSection>
      )}
    </>
  );
}

/**
 * The first reason that applies wins: a module that is unreleased and also turned off by the
 * organization reads "Not available yet." An ordinary module gets an empty note, and the caller
 * trims the space left after the tagline.
 */
function noteOf({ locked, released, orgEnabled }: ModuleState): string {
  if (locked) return "Always on.";
  if (!released) return "Not available yet.";
  return orgEnabled ? "" : "Turned off or restricted by your organization.";
}
