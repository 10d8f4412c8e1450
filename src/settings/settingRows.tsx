/** Rows that are bound to one value of the settings. A change is stored and acts at once. */
import type { ReactNode } from "react";
import {
  SettingsChoiceRow,
  type SettingsChoiceRowProps,
  SettingsToggleRow,
} from "../app/controls/SettingsRows.tsx";
import { useStored } from "../app/useStored.ts";
import {
  type AppSettings,
  loadSettings,
  onSettingsChange,
  updateSettings,
} from "../services/settings/appSettings.ts";

/**
 * Renders the component again on a settings change, which is how a row sees its own write.
 */
export const useSettings = (): Readonly<AppSettings> => useStored(onSettingsChange, loadSettings);

/**
 * Maps each setting to its own name or to never, then joins them. From `{ a: boolean; b: string
 * }`, `NamesOf<boolean>` is "a".
 */
type NamesOf<T> = { [K in keyof AppSettings]: AppSettings[K] extends T ? K : never }[keyof AppSettings];

interface SwitchSettingProps {
  name: NamesOf<boolean>;
  label: ReactNode;
  description: string;
  disabled?: boolean;
}

/**
 * Writes the one named setting and keeps no copy, so two rows with the same name agree.
 */
export function SwitchSetting({ name, ...row }: SwitchSettingProps) {
  const checked = useSettings()[name];
  return <SettingsToggleRow {...row} checked={checked} onChange={(on) => updateSettings({ [name]: on })} />;
}

/**
 * `value` and `onChange` are taken out because the row supplies them itself.
 */
type ChoiceSettingProps<K extends NamesOf<string>> = Omit<
  SettingsChoiceRowProps<AppSettings[K]>,
  "value" | "onChange"
> & { name: K };

export function ChoiceSetting<K extends NamesOf<string>>({ name, ...row }: ChoiceSettingProps<K>) {
  const value = useSettings()[name];
  return (
    <SettingsChoiceRow {...row} value={value} onChange={(choice) => updateSettings({ [name]: choice })} />
  );
}
