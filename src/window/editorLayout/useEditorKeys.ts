import { useEffect } from "react";
import { isCoveredByDialog, useLatest } from "../../app/popup/dismiss.ts";
import { isMac } from "../../lib/keyNames.ts";
import { requestNewAgent } from "../../services/buses.ts";
import { isVimMode } from "../../services/settings/vimMode.ts";
import { closeEditorTab, type EditorActivity, getEditorView, stepEditorTab } from "../../workbench/index.ts";
import { openActivity, showPreview, togglePane, turnToTerminal } from "./editorPanes.ts";

export interface EditorKeyTargets {
  openFiles(): void;
  openCommands(): void;
}

/** In a shell, Control and a letter belong to the programs in it; the ways out of it are kept. */
const isForShell = ({ target, metaKey, shiftKey, key }: KeyboardEvent) =>
  target instanceof Element &&
  target.closest(".xterm") !== null &&
  !metaKey &&
  !shiftKey &&
  !/^([jp`]|tab|f1)$/i.test(key);

/** There, this key archives the conversation. */
const isInThread = ({ target }: KeyboardEvent) =>
  target instanceof Element && target.closest(".thread") !== null;

function closeActiveTab(): void {
  const { active } = getEditorView();
  if (active) closeEditorTab(active);
}

/** Where the keys go on, by activity: the tree of files, the message of the next commit. */
const FIRST_FIELD = '.eside-view:not([hidden]) :is([role="tree"], .commit textarea)';
const LONGEST_WAIT_MS = 2000;

/** A view that opens for the first time takes a moment to come. */
function openAndFocus(activity: EditorActivity): void {
  openActivity(activity);
  const since = performance.now();
  const focus = () => {
    if (isCoveredByDialog()) return;
    const field = document.querySelector<HTMLElement>(FIRST_FIELD);
    if (field) field.focus();
    else if (performance.now() - since < LONGEST_WAIT_MS) requestAnimationFrame(focus);
  };
  requestAnimationFrame(focus);
}

/** Keys of the editor layout. They are heard before the code editor, which has other uses for some of them. */
export function useEditorKeys(shown: boolean, targets: EditorKeyTargets): void {
  const latest = useLatest(targets);
  useEffect(() => {
    if (!shown) return;
    const onKey = (event: KeyboardEvent) => {
      const isCommand = event.metaKey || event.ctrlKey || event.key === "F1";
      if (!isCommand || event.altKey || isCoveredByDialog() || isForShell(event)) return;
      const keys = `${event.shiftKey ? "shift+" : ""}${event.key.toLowerCase()}`;
      const actions: Record<string, (() => void) | false> = {
        f1: latest.current.openCommands,
        p: latest.current.openFiles,
        "shift+p": latest.current.openCommands,
        w: closeActiveTab,
        // The menu's own key goes by way of the shell: letters typed meanwhile would end up in the code.
        n: (event.metaKey || !isMac()) && !isVimMode() && (() => requestNewAgent()),
        tab: () => stepEditorTab(1),
        "shift+tab": () => stepEditorTab(-1),
        b: () => togglePane("sideBar"),
        j: () => togglePane("terminal"),
        "`": turnToTerminal,
        "shift+e": !isInThread(event) && (() => openAndFocus("explorer")),
        "shift+g": () => openAndFocus("scm"),
        "shift+f": () => openActivity("search"),
        i: () => openActivity("agent"),
        "shift+b": () => showPreview(),
      };
      const action = actions[keys];
      if (!action) return;
      event.preventDefault();
      event.stopPropagation();
      action();
    };
    window.addEventListener("keydown", onKey, true);
    return () => window.removeEventListener("keydown", onKey, true);
  }, [shown, latest]);
}
