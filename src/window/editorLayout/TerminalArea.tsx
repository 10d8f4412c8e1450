/*
 * Draws one panel for each terminal in the terminals store, and a tab list once there are at least
 * two. Which terminal is active lives in that store, while the wish to type lives in editorPanes
 * as terminalAsked; closing and choosing change the first and then the second. A panel counts as
 * shown only when both agree, whereas the `shown` prop goes to the folder hook alone.
 */
import { IconButton } from "../../app/controls/Button.tsx";
import { AppErrorBoundary } from "../../app/errors/AppErrorBoundary.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { showError } from "../../app/notices/notices.ts";
import { useStored } from "../../app/useStored.ts";
import {
  goOnInTool,
  mayCloseTool,
  TerminalPanel,
  terminalName,
  useFolderTerminal,
} from "../../workbench/editorParts.ts";
import {
  getEditorPanes,
  onEditorPanesChange,
  openTerminal,
  setEditorPanes,
  showPreview,
} from "./editorPanes.ts";
import {
  closeTerminal,
  getTerminals,
  markTerminalUsed,
  nameOfTerminal,
  onTerminalsChange,
  showFolderTerminal,
  showTerminal,
} from "./terminals.ts";

/** One terminal beside the other; all go on while another one, or none, is shown. */
export function TerminalArea({ shown }: { shown: boolean }) {
  // Opened by itself, or with the whole layout, it leaves the focus where it is.
  const { terminalAsked } = useStored(onEditorPanesChange, getEditorPanes);
  // `active` is an id, not a position, so closing a neighbour does not move the choice. `root`
  // serves only to name the tabs.
  const { list, active, root } = useStored(onTerminalsChange, getTerminals);
  useFolderTerminal(shown, showFolderTerminal);
  // Failures are not caught here; both close buttons pass them on to showError.
  const close = async (id: number) => {
    // Nothing is changed before the answer has come, so a refusal leaves the terminal and the
    // panes as they were.
    if (!(await mayCloseTool(nameOfTerminal(id)))) return;
    closeTerminal(id);
    // Read again after the wait and the close, because the values of the render still contain the
    // closed terminal. These inner names hide the outer ones.
    const { list, active } = getTerminals();
    // With two terminals, closing one gives true: the area stays open and the other one is asked
    // to take the keys. Closing the last gives false, which folds the whole area and clears the
    // wish to type.
    const areLeft = list.length > 0;
    // The next one takes the keys when it is on the screen; one that was there already takes them now.
    setEditorPanes({ terminal: areLeft, terminalAsked: areLeft });
    if (areLeft) goOnInTool(nameOfTerminal(active));
  };
  // Works for the active tab too: the store may then have nothing to change, but the keys still go
  // to the terminal.
  const choose = (id: number) => {
    // Comes first, so that once terminalAsked is set the chosen panel is the one that matches it,
    // not the one shown before.
    showTerminal(id);
    // After a reload its shell may still be to come, and then takes the keys.
    setEditorPanes({ terminalAsked: true });
    // The same name that the panel was given below, built from the terminal's id.
    goOnInTool(nameOfTerminal(id));
  };
  return (
    <div className="eterms">
      <div
        className="eterms-list"
        role="tablist"
        aria-label="Terminals"
        aria-orientation="vertical"
        hidden={list.length < 2}
      >
        {list.map((terminal, index) => (
          <div key={terminal.id} className={`eterms-tab ${terminal.id === active ? "is-active" : ""}`}>
            <button
              type="button"
              role="tab"
              aria-selected={terminal.id === active}
              data-tip={terminal.cwd}
              onClick={() => choose(terminal.id)}
            >
              <Icon name="terminal" size={13} />
              <span>{terminalName(terminal.cwd, root, `Terminal ${index + 1}`)}</span>
            </button>
            <IconButton
              icon="x"
              size={12}
              label="Close terminal"
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => void close(terminal.id).catch(showError)}
            />
          </div>
        ))}
      </div>
      {list.map(({ id, cwd }) => (
        <div key={id} className="eterms-view" role="tabpanel" aria-label="Terminal" hidden={id !== active}>
          <AppErrorBoundary>
            <TerminalPanel
              name={nameOfTerminal(id)}
              cwd={cwd}
              shown={terminalAsked && id === active}
              onUsed={() => markTerminalUsed(id)}
              tools={
                <>
                  <IconButton icon="plus" label="New terminal" onClick={() => openTerminal()} />
                  <IconButton
                    icon="x"
                    label="Close terminal"
                    onClick={() => void close(id).catch(showError)}
                  />
                </>
              }
              onPreview={showPreview}
            />
          </AppErrorBoundary>
        </div>
      ))}
    </div>
  );
}
