/** The tools that are docked beside the conversations, and the files that are open in the editor layout. */

export { type FileRequest, wholeRoot } from "../app/documents/filePlaces.ts";
export { getPageCommands, onPageCommandsChange, turnToTool } from "./closing.ts";
export { DockColumn } from "./dock/DockColumn.tsx";
export {
  type DockState,
  getDock,
  getDockAddresses,
  getDockTerminals,
  onDockChange,
  openFile,
  openPage,
  restoreDock,
  setDockOpen,
  showTerminalIn,
  toggleDockTerminal,
} from "./dock/dockTabs.ts";
export {
  closeEditorTab,
  type EditorActivity,
  enterShownFile,
  followWorkspaceTabs,
  getEditorView,
  lookAtFile,
  onEditorViewChange,
  openEditorTab,
  showActivity,
  stepEditorTab,
} from "./editorPane/editorTabs.ts";
export { QuickOpen } from "./search/QuickOpen.tsx";
