/** How freely commands that the user types may run, and what is asked about all the same. */
import { createLocalStore } from "../../services/localStore.ts";

export type RunMode = "auto-review" | "allowlist" | "run-everything";
const RUN_MODES: readonly unknown[] = ["auto-review", "allowlist", "run-everything"];

const runMode = createLocalStore<RunMode>({
  key: "tarnwick.runMode",
  // A missing or unknown name falls back to "auto-review", so getRunMode answers one of the three
  // modes.
  read: (stored) => (RUN_MODES.includes(stored) ? (stored as RunMode) : "auto-review"),
  // The name is kept as bare text, without the quotes that JSON would put around it.
  encode: (mode) => mode,
  decode: (text) => text,
});
export const getRunMode = runMode.get;
export const setRunMode = (mode: RunMode): void => runMode.set(mode);
export const onRunModeChanged = runMode.subscribe;

export interface Protections {
  fileDeletion: boolean;
  dotfiles: boolean;
  externalFiles: boolean;
  browser: boolean;
}
const ALL_ON: Protections = { fileDeletion: true, dotfiles: true, externalFiles: true, browser: true };

const protections = createLocalStore<Protections>({
  key: "tarnwick.protections",
  // Stored switches are laid over ALL_ON, so one that is absent from the stored object counts as
  // on: { browser: false } leaves the other three true.
  read: (stored) => (typeof stored === "object" && stored !== null ? { ...ALL_ON, ...stored } : ALL_ON),
});
export const loadProtections = protections.get;
export const saveProtections = (value: Protections): void => protections.set(value);
export const onProtectionsChanged = protections.subscribe;
