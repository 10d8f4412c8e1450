import { createRoot } from "react-dom/client";
import { loadSessionsFromBridge } from "./agents/storage/sessionFiles.ts";
import { AppErrorBoundary } from "./app/errors/AppErrorBoundary.tsx";
import { WindowNotices } from "./app/notices/WindowNotices.tsx";
import "./app/styles/palette.css";
import "./app/styles/base.css";
import { initOrchestratorBaseUrl } from "./services/orchestrator/index.ts";
import { endFormerTerminals } from "./services/terminals.ts";
import { MainWindow } from "./window/MainWindow.tsx";
import { receiveMenuCommands } from "./window/menuCommands.ts";
import { startPage } from "./window/start.ts";

receiveMenuCommands();
startPage();
endFormerTerminals();
// The fleet starts from the stored sessions; without them the window still works.
await Promise.all([initOrchestratorBaseUrl(), loadSessionsFromBridge()]);

const root = document.getElementById("root");
if (!root) throw new Error("The page has no root element.");
createRoot(root).render(
  <AppErrorBoundary>
    <MainWindow />
    <WindowNotices />
  </AppErrorBoundary>,
);
