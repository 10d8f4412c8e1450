/*
 * Chooses the app's theme and manages imported ones. Built-in and imported themes share one list
 * of choices, where an imported theme is named by its id behind the prefix `custom:`. Choice and
 * imports both come from subscribed stores, so importing or removing a theme updates the rows
 * without passing anything between the components.
 */
import { useRef, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { SettingsChoiceRow, SettingsRow, SettingsSection } from "../../app/controls/SettingsRows.tsx";
import { readThemeFiles } from "../../app/theme/importThemeFiles.ts";
import { getStoredTheme, onThemeChoiceChange, setTheme, type ThemeChoice } from "../../app/theme/theme.ts";
import { useStored } from "../../app/useStored.ts";
import {
  deleteCustomTheme,
  listCustomThemes,
  onCustomThemesChange,
} from "../../services/themes/customThemes.ts";

const BUILT_IN: { value: ThemeChoice; label: string }[] = [
  { value: "system", label: "System" },
  { value: "light", label: "Light" },
  { value: "dark", label: "Dark" },
  { value: "grey", label: "Grey" },
];

export function ThemeSection() {
  const chosen = useStored(onThemeChoiceChange, getStoredTheme);
  const imported = useStored(onCustomThemesChange, listCustomThemes);
  const remove = (id: string) => {
    // The prefix has to match the one used for the options: the theme with the id `a1` is worn
    // when the choice is `custom:a1`.
    const isWorn = chosen === `custom:${id}`;
    deleteCustomTheme(id);
    // Keeps the choice from naming a theme that has just been removed. Removing one that isn't
    // worn leaves the choice alone.
    if (isWorn) setTheme("system");
  };
  return (
    <SettingsSection title="Theme">
      <SettingsChoiceRow<ThemeChoice>
        label="Theme"
        description="Follow the system, pick a fixed theme, or use one you imported."
        value={chosen}
        options={[
          ...BUILT_IN,
          ...imported.map(({ id, name }) => ({ value: `custom:${id}` as const, label: name })),
        ]}
        onChange={setTheme}
      />
      <ImportRow />
      {imported.map(({ id, name, base, rules }) => (
        <SettingsRow
          key={id}
          label={name}
          description={`Imported · ${base} · ${rules.length} token ${rules.length === 1 ? "rule" : "rules"}`}
        >
          <Button aria-label={`Remove ${name}`} onClick={() => remove(id)}>
            Remove
          </Button>
        </SettingsRow>
      ))}
    </SettingsSection>
  );
}

function ImportRow() {
  const chooser = useRef<HTMLInputElement>(null);
  const [problems, setProblems] = useState<string[]>([]);
  // Good and bad files can come in one go: the problems replace those of the last attempt, and the
  // last theme that could be read is put on. If none could, `last` is undefined and the present
  // theme stays.
  const take = async (files: File[]) => {
    const { themes, problems } = await readThemeFiles(files);
    setProblems(problems);
    const last = themes.at(-1);
    if (last) setTheme(`custom:${last.id}`);
  };
  return (
    <SettingsRow
      label="Import a VS Code theme"
      description={
        <>
          Pick a theme extension (.vsix) or a theme's .json file. Both work.
          {problems.map((problem) => (
            <span key={problem} className="set-problem" role="alert">
              {problem}
            </span>
          ))}
        </>
      }
    >
      <Button onClick={() => chooser.current?.click()}>Choose file…</Button>
      <input
        ref={chooser}
        hidden
        type="file"
        multiple
        accept=".json,.vsix,application/json"
        onChange={({ target }) => {
          // Copied into an array first, as clearing the input below also empties its list of
          // files.
          const files = [...(target.files ?? [])];
          // The same file can be picked again.
          target.value = "";
          if (files.length > 0) void take(files);
        }}
      />
    </SettingsRow>
  );
}
