/** Settings that can be changed from the palette at once. */

import type { IconName } from "../app/icons/Icon.tsx";
import type { PaletteCommand } from "../app/palette/CommandPalette.tsx";
import { withKeyNames } from "../lib/keyNames.ts";
import {
  type AppSettings,
  loadSettings,
  PRIVACY_MODE_DESCRIPTIONS,
  type PrivacyMode,
  privacyFlags,
  saveSettings,
} from "../services/settings/appSettings.ts";

/**
 * Maps each setting to its own key when its value is a boolean and to never otherwise; indexing
 * with keyof then drops the nevers. A setting that holds something else, such as privacyMode,
 * can't be listed in SWITCHES.
 */
type SwitchKey = {
  [K in keyof AppSettings]: AppSettings[K] extends boolean ? K : never;
}[keyof AppSettings];

interface SwitchInfo {
  key: SwitchKey;
  name: string;
  icon: IconName;
  tip: string;
}

const SWITCHES: SwitchInfo[] = [
  {
    key: "remoteControl",
    name: "Remote Control",
    icon: "smartphone",
    tip: "Watch and steer this computer's agents from your phone.",
  },
  {
    key: "keepAwake",
    name: "Keep Awake",
    icon: "sun",
    tip: "Keep the computer awake while remote control is on.",
  },
  {
    key: "systemNotifications",
    name: "Desktop Notifications",
    icon: "bell",
    tip: "A notice when an agent finishes or needs your answer.",
  },
  {
    key: "completionSound",
    name: "Completion Sound",
    icon: "bell",
    tip: "A sound when an agent finishes a task.",
  },
  {
    key: "submitWithCmdEnter",
    name: withKeyNames("Send with ⌘↵"),
    icon: "arrow-up",
    tip: "On: Enter starts a new line. Off: Enter sends.",
  },
];

/**
 * The Record type demands a name for each mode, and the order of the keys here is the order in the
 * palette.
 */
const PRIVACY_NAMES: Record<PrivacyMode, string> = {
  standard: "Standard",
  privacy: "Privacy Mode",
  ghost: "Ghost Mode",
};

/**
 * Loads the settings again at the moment of saving, so that the patch replaces its own keys only
 * and a change made since the list was built survives.
 */
const change = (patch: Partial<AppSettings>) => saveSettings({ ...loadSettings(), ...patch });

export function settingCommands(): PaletteCommand[] {
  const settings = loadSettings();
  const ghost = settings.privacyMode === "ghost";
  const switches = SWITCHES.filter(({ key }) => !(ghost && key === "remoteControl")).map(
    ({ key, name, icon, tip }): PaletteCommand => ({
      id: `setting-${key}`,
      title: `${settings[key] ? "Turn Off" : "Turn On"} ${name}`,
      section: "Settings",
      icon,
      keywords: "preferences setting switch",
      tip,
      // Writes the opposite of the value read when the list was built, so the command does what
      // its title says: "Turn Off" saves false even when run twice.
      run: () => change({ [key]: !settings[key] }),
    }),
  );
  // The mode in force is left out: under "standard" the list offers "privacy" and "ghost".
  const modes = (Object.keys(PRIVACY_NAMES) as PrivacyMode[])
    .filter((mode) => mode !== settings.privacyMode)
    .map(
      (mode): PaletteCommand => ({
        id: `privacy-${mode}`,
        title: `Privacy: ${PRIVACY_NAMES[mode]}`,
        section: "Settings",
        icon: "lock",
        keywords: "preferences setting data retention",
        tip: PRIVACY_MODE_DESCRIPTIONS[mode],
        // The mode and the flags that go with it are saved in one write.
        run: () => change({ privacyMode: mode, ...privacyFlags(mode) }),
      }),
    );
  return [...switches, ...modes];
}
