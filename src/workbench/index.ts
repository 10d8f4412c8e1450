/** The tools that are docked beside the conversations, and the files that are open in the editor layout. */
export { DockColumn } from "./dock/DockColumn.tsx";
export {
  type FileRequest,
  getDock,
  onDockChange,
  openFile,
  openPage,
  setDockOpen,
} from "./dock/dockTabs.ts";
export { wholeRoot } from "./editor/filePlaces.ts";
export { QuickOpen } from "./search/QuickOpen.tsx";
export {
  type EditorActivity,
  followWorkspaceTabs,
  getEditorView,
  onEditorViewChange,
  openEditorTab,
  showActivity,
} from "./tabs/editorTabs.ts";
