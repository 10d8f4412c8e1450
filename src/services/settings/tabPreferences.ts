/** Where and when the user wants no suggestions while typing, beyond the settings. */
import { createLocalStore } from "../localStore.ts";

const windowEvent = "tarnwick.tab.changed";

/** In milliseconds since 1970; 0: not snoozed. */
const snoozedUntil = createLocalStore<number>({
  key: "tarnwick.tab.snoozeUntil",
  // Missing or unreadable values become 0, since `Number` gives NaN or 0 for them.
  read: (stored) => Number(stored) || 0,
  encode: (until) => (until > 0 ? String(until) : null),
  windowEvent,
});

const languagesOff = createLocalStore<readonly string[]>({
  key: "tarnwick.tab.disabledLangs",
  read: (stored) => (Array.isArray(stored) ? stored.filter((id) => typeof id === "string") : []),
  windowEvent,
});

export const tabSnoozedUntil = snoozedUntil.get;
/**
 * A snooze runs out by the clock alone: nothing is written at that moment, so ask again instead of
 * waiting for a change.
 */
export const isTabSnoozed = (): boolean => snoozedUntil.get() > Date.now();
export const isTabDisabledForLanguage = (language: string): boolean => languagesOff.get().includes(language);
export const isTabEnabledFor = (language: string): boolean =>
  !isTabSnoozed() && !isTabDisabledForLanguage(language);

/**
 * Counts from now and replaces a running snooze: 5 minutes store the present time plus 300,000.
 * Zero or less ends it.
 */
export const snoozeTab = (minutes: number): void =>
  snoozedUntil.set(minutes > 0 ? Date.now() + minutes * 60_000 : 0);
export const resumeTab = (): void => snoozeTab(0);

/**
 * Taking the id out before adding it keeps it in the list at most once, however often it is
 * switched off.
 */
export const setTabDisabledForLanguage = (language: string, off: boolean): void =>
  languagesOff.set((ids) => [...ids.filter((id) => id !== language), ...(off ? [language] : [])]);

export function onTabPreferencesChange(listener: () => void): () => void {
  const stops = [snoozedUntil.subscribe(listener), languagesOff.subscribe(listener)];
  return () => {
    for (const stop of stops) stop();
  };
}
