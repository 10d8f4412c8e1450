/** Which modules and tools are on: the user's own choices, and what the organisation allows. */
import { createLocalStore, type LocalStore } from "../localStore.ts";
import {
  ALWAYS_ON_MODULES,
  MODULE_IDS,
  type ModuleId,
  RELEASED_MODULES,
  STAFF_PREVIEW_MODULES,
  TOOL_MODULE_IDS,
  type ToolId,
} from "./catalog.ts";

/**
 * A store for a subset of a fixed list of ids, used for modules and tools alike.
 */
function idListStore<T extends string>(key: string, ids: readonly T[]): LocalStore<readonly T[]> {
  // Walks the catalog instead of the stored value, which drops unknown ids and duplicates and
  // turns anything but an array into an empty list.
  const known = (stored: unknown) => ids.filter((id) => Array.isArray(stored) && stored.includes(id));
  return createLocalStore<readonly T[]>({
    key,
    read: known,
    // Always in the catalog's order, whatever order the changes came in.
    encode: (value) => JSON.stringify(known(value)),
  });
}

const hiddenModules = idListStore("tarnwick.modules.hidden", MODULE_IDS);
const orgDisabledModules = idListStore("tarnwick.modules.orgDisabled", MODULE_IDS);
const previewModules = idListStore("tarnwick.modules.preview", MODULE_IDS);
const shownTools = idListStore("tarnwick.tools.shown", TOOL_MODULE_IDS);
/**
 * Kept as the bare text "1" or "0". The decoder passes the text through, because parsed as JSON it
 * would be the number 1 and fail the comparison with "1".
 */
const staffFlag = createLocalStore<boolean>({
  key: "tarnwick.modules.staff",
  read: (stored) => stored === "1",
  encode: (staff) => (staff ? "1" : "0"),
  decode: (text) => text,
});
/**
 * What onModulesChange listens to; a new store that affects a module's or tool's state has to be
 * added here.
 */
const stores = [hiddenModules, orgDisabledModules, previewModules, shownTools, staffFlag];

export interface ModuleState {
  id: ModuleId;
  /** Can't be hidden. */
  locked: boolean;
  /**
   * Open to this user: released to everybody, switched on as a preview, or shown early to staff.
   */
  released: boolean;
  orgEnabled: boolean;
  hidden: boolean;
  visible: boolean;
}

export const getModuleStates = (): ModuleState[] => MODULE_IDS.map(moduleState);
/**
 * Takes a plain string; an id that is no module is simply not visible.
 */
export const isModuleVisible = (id: string): boolean =>
  getModuleStates().some((state) => state.id === id && state.visible);

/**
 * Works the state out from the stores on each call, so nothing has to be kept in step with them.
 */
function moduleState(id: ModuleId): ModuleState {
  const locked = ALWAYS_ON_MODULES.has(id);
  const released =
    RELEASED_MODULES.has(id) ||
    previewModules.get().includes(id) ||
    (staffFlag.get() && STAFF_PREVIEW_MODULES.includes(id));
  // A locked module ignores both lists. "build" stays enabled and shown even when the
  // organisation's list names it.
  const orgEnabled = locked || !orgDisabledModules.get().includes(id);
  const hidden = !locked && hiddenModules.get().includes(id);
  return {
    id,
    locked,
    released,
    orgEnabled,
    hidden,
    visible: released && orgEnabled && !hidden,
  };
}

/**
 * Hiding a locked module does nothing and tells no listener.
 */
export function setModuleHidden(id: ModuleId, hidden: boolean): void {
  if (!ALWAYS_ON_MODULES.has(id)) change(hiddenModules, id, hidden);
}
export const isModulePreview = (id: ModuleId): boolean => previewModules.get().includes(id);
export const setModulePreview = (id: ModuleId, on: boolean): void => change(previewModules, id, on);

export const getShownTools = (): ReadonlySet<ToolId> => new Set(shownTools.get());
export const setToolShown = (id: ToolId, shown: boolean): void => change(shownTools, id, shown);

function change<T extends string>(store: LocalStore<readonly T[]>, id: T, on: boolean): void {
  // The set keeps an id that is already listed from being added again. The order here doesn't
  // matter, since the encoder sorts by the catalog.
  store.set((ids) => (on ? [...new Set([...ids, id])] : ids.filter((other) => other !== id)));
}

/** Called after every change of a module's or tool's state. */
export function onModulesChange(listener: () => void): () => void {
  const stops = stores.map((store) => store.subscribe(listener));
  return () => {
    for (const stop of stops) stop();
  };
}

/** What the cloud says about the signed-in account. */
export function saveModuleAccess(access: { staff: boolean; orgDisabled: ModuleId[] }): void {
  // Both values replace the earlier answer in full: a module missing from the new list is allowed
  // again.
  staffFlag.set(access.staff);
  orgDisabledModules.set(access.orgDisabled);
}
