/** The open files of the editor layout: plain data, and the steps between its states. */

import type { FilePlace } from "../../app/documents/textDocument.ts";
import type { LineReveal } from "../editor/lineReveal.ts";

export interface TabList {
  /** In the order in which they were opened. */
  tabs: readonly FilePlace[];
  active: FilePlace | null;
  /** The place to look at in the active file. */
  reveal?: LineReveal | undefined;
}

export const isSameFile = (a: FilePlace | null | undefined, b: FilePlace): boolean =>
  a?.path === b.path && a.root === b.root;

const includes = (tabs: readonly FilePlace[], file: FilePlace) => tabs.some((tab) => isSameFile(tab, file));

export const openTab = ({ tabs }: TabList, { path, root }: FilePlace, reveal?: LineReveal): TabList => ({
  tabs: includes(tabs, { path, root }) ? tabs : [...tabs, { path, root }],
  active: { path, root },
  reveal,
});

/** The last of the remaining files takes the place of an active one that closes. */
export function closeTab({ tabs, active, reveal }: TabList, file: FilePlace): TabList {
  const remaining = tabs.filter((tab) => !isSameFile(tab, file));
  return isSameFile(active, file)
    ? { tabs: remaining, active: remaining.at(-1) ?? null, reveal: undefined }
    : { tabs: remaining, active, reveal };
}

/** Keeps the files that are listed; the last of them becomes active when the active one isn't among them. */
export function keepOnlyTabs({ tabs, active, reveal }: TabList, kept: readonly FilePlace[]): TabList {
  const remaining = tabs.filter((tab) => includes(kept, tab));
  return active && includes(kept, active)
    ? { tabs: remaining, active, reveal }
    : { tabs: remaining, active: kept.at(-1) ?? null, reveal: undefined };
}
