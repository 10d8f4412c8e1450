import { useEffect } from "react";
import { standInAt } from "../../app/lostFocus.ts";
import { isCoveredByDialog, onCommandKey, useLatest } from "../../app/popup/dismiss.ts";
import { typeAhead } from "../../app/typeAhead.ts";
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

/** Where the keys go on, by activity: the tree of files, the message of the next commit, what an agent is told. */
const SHOWN_VIEW = ".eside-view:not([hidden])";
const FIRST_FIELD = `${SHOWN_VIEW} :is([role="tree"], .commit textarea)`;
const AGENT_FIELD = ".apanel-body:not([hidden]) .composer textarea";
/** What a view says that has none, as outside of a repository. */
const NO_FIELD = `${SHOWN_VIEW} :is(.empty, .scm-none)`;
const LONGEST_WAIT_MS = 5000;

function openAndFocus(activity: EditorActivity, firstField = FIRST_FIELD): void {
  openActivity(activity);
  const since = performance.now();
  const typed = typeAhead();
  const { signal, end } = typed;
  const focus = () => {
    if (signal.aborted) return;
    const field = document.querySelector<HTMLElement>(firstField);
    const hasNone = document.querySelector(NO_FIELD) !== null;
    // The field takes no text while a commit is being made.
    const isComing = field?.matches(":disabled") ?? (!hasNone && performance.now() - since < LONGEST_WAIT_MS);
    if (isComing && !isCoveredByDialog()) return requestAnimationFrame(focus);
    end();
    if (isCoveredByDialog()) return;
    if (field) field.focus();
    else standInAt(document.querySelector(SHOWN_VIEW));
    typed.giveTo(field);
  };
  for (const turn of ["pointerdown", "focusin"])
    window.addEventListener(turn, end, { capture: true, signal });
  requestAnimationFrame(focus);
}

/** Keys of the editor layout. They are heard before the code editor, which has other uses for some of them. */
export function useEditorKeys(shown: boolean, targets: EditorKeyTargets): void {
  const latest = useLatest(targets);
  useEffect(() => {
    if (!shown) return;
    const onKey = (event: KeyboardEvent) => {
      if (event.altKey || isForShell(event)) return;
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
        i: () => openAndFocus("agent", AGENT_FIELD),
        "shift+b": () => showPreview(),
      };
      const action = actions[keys];
      if (!action) return;
      event.preventDefault();
      event.stopPropagation();
      action();
    };
    return onCommandKey(onKey, { early: true });
  }, [shown, latest]);
}
