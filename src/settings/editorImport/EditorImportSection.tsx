/*
 * Offers one import button per entry of IMPORT_SOURCES and shows below them what the last import
 * brought. A press goes through run, which marks the source as busy, to bring, which awaits
 * importFromEditor and stores its summary. resultTexts then turns that summary into labelled rows
 * inside the status region. Without the desktop bridge the buttons stay disabled and the
 * descriptions say why.
 */
import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { SettingsRow, SettingsSection } from "../../app/controls/SettingsRows.tsx";
import { showError } from "../../app/notices/notices.ts";
import { useAction } from "../../app/useAction.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";
import {
  type EditorImportSummary,
  IMPORT_SOURCES,
  type ImportSource,
  importFromEditor,
} from "./importFromEditor.ts";

/**
 * The most skipped keys that are spelled out before the rest is given as a count.
 */
const LISTED = 12;

export function EditorImportSection() {
  const { doing, run } = useAction();
  // Null means that no import has finished since the last press; a result whose summary is null
  // means that one finished and found nothing.
  const [result, setResult] = useState<{ name: string; summary: EditorImportSummary | null } | null>(null);
  const isDesktop = getDesktopBridge() !== null;
  const bring = async (source: ImportSource) => {
    // Clears the earlier result first, so that it isn't shown while the next import runs or after
    // that one fails.
    setResult(null);
    // The state is set only after the await, so a rejected import skips it and ends in showError
    // at the button.
    setResult({ name: IMPORT_SOURCES[source], summary: await importFromEditor(source) });
  };
  return (
    <SettingsSection title="Import From Another Editor">
      {(Object.keys(IMPORT_SOURCES) as ImportSource[]).map((source) => (
        <SettingsRow
          key={source}
          label={`Import from ${IMPORT_SOURCES[source]}`}
          description={
            isDesktop
              ? `Bring across your editor settings and colour themes from ${IMPORT_SOURCES[source]} on this machine.`
              : "Available in the desktop app, which can read the other editor's settings on this machine."
          }
        >
          <Button
            aria-label={`Import from ${IMPORT_SOURCES[source]}`}
            busy={doing === source}
            disabled={!isDesktop || doing !== null}
            onClick={() => void run(() => bring(source).catch(showError), source)}
          >
            {doing === source ? "Importing…" : "Import"}
          </Button>
        </SettingsRow>
      ))}
      <div role="status">
        {result &&
          resultTexts(result.name, result.summary).map(([label, text]) => (
            <SettingsRow key={label} stacked label={label} description={text} />
          ))}
      </div>
    </SettingsSection>
  );
}

/**
 * The labels double as React keys in the section, so they must stay distinct within one result.
 */
function resultTexts(name: string, summary: EditorImportSummary | null): [label: string, text: string][] {
  if (!summary) return [["Nothing to import", `No ${name} configuration was found on this machine.`]];
  const { applied, themes, selectedTheme, extensions, hadKeybindings, skipped } = summary;
  // A text of false marks a row to leave out. With no themes, `themes.length > 0 && …` gives false
  // and the Themes row goes; the Settings row has a text in both cases and so remains.
  const rows: [string, string | false][] = [
    [
      "Settings",
      applied.length === 0
        ? "No settings with an equivalent here were set."
        : `${applied.length} ${applied.length === 1 ? "setting" : "settings"} applied.`,
    ],
    [
      "Themes",
      themes.length > 0 &&
        `${themes.length} installed. ${selectedTheme ? `Now using ${selectedTheme}.` : "Choose one under Appearance."}`,
    ],
    [
      "Extensions",
      extensions.length > 0 &&
        `${extensions.length} found. Extensions do not run here, so these were listed and not installed — the themes among them were.`,
    ],
    [
      "Keybindings",
      hadKeybindings &&
        "Custom keybindings were found. Shortcuts are not remappable here yet, so these could not be brought across.",
    ],
    ["Not imported", skipped.length > 0 && `These were set and have no equivalent here: ${listOf(skipped)}.`],
  ];
  // The type predicate tells TypeScript that the false texts are gone, which a plain filter on a
  // boolean may not.
  return rows.filter((row): row is [string, string] => row[1] !== false);
}

function listOf(keys: readonly string[]): string {
  // With 15 keys, more is 3, so 12 are joined and ", and 3 more" follows. With 12 or fewer it is
  // zero or negative and nothing is added.
  const more = keys.length - LISTED;
  return keys.slice(0, LISTED).join(", ") + (more > 0 ? `, and ${more} more` : "");
}
