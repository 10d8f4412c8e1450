/** The tools that are docked beside the conversations. */
export { DockColumn } from "./dock/DockColumn.tsx";
export {
  type FileRequest,
  getDock,
  onDockChange,
  openFile,
  openPage,
  setDockOpen,
} from "./dock/dockTabs.ts";
