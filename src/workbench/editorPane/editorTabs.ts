/** The files that are open in the editor layout, for as long as the window lives and for the next start. */

import type { IPosition } from "monaco-editor";
import { onFileMove, placeAfterMove, placesAfterMove } from "../../app/documents/fileMoves.ts";
import { placeOfFile, wholeRoot } from "../../app/documents/filePlaces.ts";
import type { FilePlace } from "../../app/documents/textDocument.ts";
import { findUnsavedText } from "../../app/documents/unsavedTexts.ts";
import { createState } from "../../lib/createState.ts";
import {
  getWorkspaceFolders,
  getWorkspaceRoot,
  loadViewState,
  onWorkspaceModelChanged,
  onWorkspaceRootChanged,
  saveViewState,
  workspaceScopeKey,
} from "../../services/workspace/index.ts";
import { goOnWriting, isStillWanted, type LineReveal, revealAt } from "../editor/lineReveal.ts";
import { findMissingFiles } from "./missingFiles.ts";
import { closeTab, isSameFile, keepOnlyTabs, openTab, type TabList } from "./tabList.ts";

const EDITOR_ACTIVITIES = ["explorer", "search", "scm", "symbols", "agent"] as const;
export type EditorActivity = (typeof EDITOR_ACTIVITIES)[number];

export interface EditorView extends TabList {
  /** What the side bar shows. */
  activity: EditorActivity;
}

const view = createState<EditorView>({ tabs: [], active: null, activity: "explorer" });

export const getEditorView = view.get;
export const onEditorViewChange = view.subscribe;

export const showActivity = (activity: EditorActivity): void => view.set({ activity });
const changeTabs = (change: (now: TabList) => TabList): void =>
  view.set((now) => {
    const next = change(now);
    return next.active === now.active ? next : { ...next, reveal: goOnWriting() };
  });
const activateEditorTab = (file: FilePlace) => changeTabs(({ tabs }) => ({ tabs, active: file }));
export const closeEditorTab = (file: FilePlace): void => changeTabs((now) => closeTab(now, file));
export const keepOnlyEditorTabs = (files: readonly FilePlace[]): void =>
  changeTabs((now) => keepOnlyTabs(now, files));

onFileMove((move) =>
  view.set(({ tabs, active, reveal }) => {
    const next = placesAfterMove(tabs, move);
    const moved = active && placeAfterMove(active, move);
    return { tabs: next, active: moved ?? next.at(-1) ?? null, reveal: moved ? reveal : undefined };
  }),
);

/** To the tab beside the shown one, around the ends. */
export function stepEditorTab(by: 1 | -1): void {
  const { tabs, active } = view.get();
  const place = tabs.findIndex((tab) => isSameFile(active, tab));
  const next = tabs[(place + by + tabs.length) % tabs.length];
  if (next) activateEditorTab(next);
}

/** A path is relative to its root, or absolute. The user goes on in the text. */
export function openEditorTab(path: string, root = "", line?: number, column?: number): void {
  const place = placeOfFile(path, wholeRoot(root) || undefined);
  view.set((now) => openTab(now, place, revealAt(line, column)));
}

/** The user goes on in its text, where they were. */
export const enterEditorTab = (file: FilePlace): void => view.set((now) => openTab(now, file, revealAt()));

/**
 * As `enterEditorTab`, unless a line of it was asked for just now. At the start only the file in which the user was gets the
 * keys. Answers whether a file is shown.
 */
export function enterShownFile(): boolean {
  const { active, reveal = AT_START } = view.get();
  if (active && !isStillWanted(reveal)) view.set({ reveal: revealAt() });
  return active !== null;
}

/** The shown file's text is about to come anew. */
export const goOnAt = ({ lineNumber, column }: IPosition, takesKeys = false): void =>
  view.set({ reveal: { ...revealAt(lineNumber, column), ...(!takesKeys && AT_START) } });

/** Shows it, while the keys stay where they are. */
export const lookAtFile = (file: FilePlace): void => view.set((now) => openTab(now, file));

/** Stands for a window that was just opened or reloaded, in which nobody has pressed anything yet. */
const AT_START: LineReveal = { askedAt: 0 };

/** The tabs of the open workspace are shown, and kept for when it is opened again. */
export function followWorkspaceTabs(): () => void {
  let scope: string | null = null;
  let isDue = false;
  const enter = () => {
    isDue = false;
    const next = workspaceScopeKey();
    if (next === scope) return;
    scope = next;
    restore();
  };
  const restore = () => {
    const stored = loadViewState(scope ?? "");
    const { activity } = view.get();
    const next = stored
      ? tabsOfState(stored)
      : { ...keepOnlyTabs(view.get(), view.get().tabs.filter(isInOpenFolder)), reveal: AT_START };
    view.set({ ...next, activity: asActivity(stored?.activity) ?? activity });
    void dropMissingFiles();
  };
  // Opening a workspace closes the last one first: only what is open in the end counts.
  const enterSoon = () => {
    if (isDue) return;
    isDue = true;
    queueMicrotask(enter);
  };
  const save = () => {
    const { tabs, active, activity } = view.get();
    if (scope)
      saveViewState(
        { tabs: [...tabs], activePath: active?.path ?? null, activeFileRoot: active?.root ?? "", activity },
        scope,
      );
  };
  enter();
  const stops = [view.subscribe(save), onWorkspaceRootChanged(enterSoon), onWorkspaceModelChanged(enterSoon)];
  return () => {
    for (const stop of stops) stop();
  };
}

/** A further folder in the window, or a name for the workspace, is no reason to close what is open. */
const isInOpenFolder = ({ root }: FilePlace) => getWorkspaceFolders().some((folder) => folder.root === root);

const asActivity = (name: string | undefined): EditorActivity | undefined =>
  EDITOR_ACTIVITIES.find((activity) => activity === name);

function tabsOfState(state: NonNullable<ReturnType<typeof loadViewState>>): TabList {
  const placeOf = ({ path, root }: FilePlace) => ({ path, root: root || getWorkspaceRoot() });
  const tabs = state.tabs.map(placeOf);
  const wanted = placeOf({ path: state.activePath ?? "", root: state.activeFileRoot });
  const active = tabs.find((tab) => isSameFile(tab, wanted));
  // Keys that were meant for another text belong into none.
  return active
    ? { tabs, active, reveal: AT_START }
    : { tabs, active: tabs.at(-1) ?? null, reveal: undefined };
}

/** Files that went away since are closed, unless the user has changes of their own in them. Keys for one belong into no other. */
async function dropMissingFiles(): Promise<void> {
  const missing = await findMissingFiles(view.get().tabs);
  for (const file of missing) if (!findUnsavedText(file)) view.set((now) => closeTab(now, file));
}
