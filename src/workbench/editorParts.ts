/** The parts of the editor layout. With the code editor in them they are large, and loaded when they are shown. */

export { textsOf } from "../app/documents/documents.ts";
export { BrowserPane } from "./browser/BrowserPane.tsx";
export { CheckpointsDialog } from "./checkpoints/CheckpointsDialog.tsx";
export { goOnInTool, mayCloseTool } from "./closing.ts";
export { EditorSide } from "./editor/EditorSide.tsx";
export { type RepositoryOf, useRepositories } from "./editor/useRepositories.ts";
export { EditorPane } from "./editorPane/EditorPane.tsx";
export { OutlinePanel } from "./search/OutlinePanel.tsx";
export { SearchPanel } from "./search/SearchPanel.tsx";
export { terminalName, useFolderTerminal } from "./terminal/folderTerminals.ts";
export { TerminalPanel } from "./terminal/TerminalPanel.tsx";
