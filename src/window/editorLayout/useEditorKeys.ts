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
const LONGEST_WAIT_MS = 5000;

/** A view that opens for the first time takes a moment to come. What is typed meanwhile is meant for it, not for the code. */
function openAndFocus(activity: EditorActivity): void {
  openActivity(activity);
  const since = performance.now();
  let early = "";
  const keep = (event: KeyboardEvent) => {
    const isText = [...event.key].length === 1 || event.key === "Enter" || event.key === "Backspace";
    if (!isText || event.ctrlKey || event.metaKey || event.altKey) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    early =
      event.key === "Backspace" ? early.slice(0, -1) : early + (event.key === "Enter" ? "\n" : event.key);
  };
  const end = () => window.removeEventListener("keydown", keep, true);
  const focus = () => {
    if (isCoveredByDialog()) return end();
    const field = document.querySelector<HTMLElement>(FIRST_FIELD);
    if (!field && performance.now() - since < LONGEST_WAIT_MS) return requestAnimationFrame(focus);
    end();
    field?.focus();
    if (early && field instanceof HTMLTextAreaElement) document.execCommand("insertText", false, early);
  };
  window.addEventListener("keydown", keep, true);
  window.addEventListener("pointerdown", end, { capture: true, once: true });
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
