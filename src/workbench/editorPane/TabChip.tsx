/*
 * Shows whether suggestions come for the language and offers to snooze them, resume them or switch
 * them for that language. The settings live outside React and are read afresh at each render. What
 * keeps the chip true is therefore the hook below, which forces a render on every reported change
 * and at the end of a snooze.
 */
import { useEffect, useState } from "react";
import { MenuItem } from "../../app/menu/MenuRows.tsx";
import { loadEditorSettings, onEditorSettingsChange } from "../../services/settings/editorSettings.ts";
import {
  isTabDisabledForLanguage,
  isTabEnabledFor,
  isTabSnoozed,
  onTabPreferencesChange,
  resumeTab,
  setTabDisabledForLanguage,
  snoozeTab,
  tabSnoozedUntil,
} from "../../services/settings/tabPreferences.ts";
import { StatusMenu } from "./StatusMenu.tsx";

/** Whether suggestions come while typing, and how to be left alone for a while. */
export function TabChip({ language }: { language: string }) {
  useRedraws();
  // These are two questions: the face needs the editor setting and the preferences to agree, while
  // the last menu entry turns only on the switch for this language. So the chip may say Tab off
  // while the menu offers to disable.
  const isOn = loadEditorSettings().inlineSuggest && isTabEnabledFor(language);
  const isOff = isTabDisabledForLanguage(language);
  return (
    <StatusMenu face={isOn ? "Tab" : "Tab off"} tip="Varo-Tab status">
      {(close) => {
        const entry = (label: string, run: () => void) => (
          <MenuItem
            label={label}
            onClick={() => {
              // The menu closes before the preference changes, so its entries don't switch under
              // the pointer.
              close();
              run();
            }}
          />
        );
        return (
          <>
            {isTabSnoozed() ? (
              entry("Resume Tab", resumeTab)
            ) : (
              <>
                {entry("Snooze 5 min", () => snoozeTab(5))}
                {entry("Snooze 30 min", () => snoozeTab(30))}
              </>
            )}
            {entry(`${isOff ? "Enable" : "Disable"} Tab for ${language}`, () =>
              setTabDisabledForLanguage(language, !isOff),
            )}
          </>
        );
      }}
    </StatusMenu>
  );
}

/** Whenever a preference changes, and when the snooze is over. */
function useRedraws(): void {
  const [, redraw] = useState(0);
  // The end of the snooze is also what the effect depends on: a new snooze causes a redraw, which
  // reads the new end and replaces the timer.
  const until = tabSnoozedUntil();
  useEffect(() => {
    const again = () => redraw((count) => count + 1);
    // The 50 ms on top make the redraw come after the end, not just before it: a snooze with 10
    // seconds left redraws after 10,050 ms.
    const timer = until > Date.now() ? setTimeout(again, until - Date.now() + 50) : undefined;
    const stops = [onTabPreferencesChange(again), onEditorSettingsChange(again)];
    return () => {
      clearTimeout(timer);
      for (const stop of stops) stop();
    };
  }, [until]);
}
