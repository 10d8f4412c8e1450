/*
 * Decides from the hash of the page's address which window this is, prepares what that window
 * needs and then draws it inside an error boundary. The main window waits for the orchestrator's
 * base URL, the stored sessions and the tools; a small window waits for the base URL alone. Both
 * paths call startPage before they wait for anything.
 */
import { type ComponentType, type ReactNode, Suspense } from "react";
import { createRoot } from "react-dom/client";
import { loadSessionsFromBridge } from "./agents/storage/sessionFiles.ts";
import { saveBeforeLeaving } from "./app/documents/documents.ts";
import { AppErrorBoundary } from "./app/errors/AppErrorBoundary.tsx";
import { followShellNotices } from "./app/notices/shellNotices.ts";
import { WindowNotices } from "./app/notices/WindowNotices.tsx";
import "./app/styles/palette.css";
import "./app/styles/base.css";
import { initOrchestratorBaseUrl } from "./services/orchestrator/index.ts";
import { bringBackTools } from "./window/bringBackTools.ts";
import { MainWindow } from "./window/MainWindow.tsx";
import { receiveMenuCommands } from "./window/menuCommands.ts";
import { smallWindowAt } from "./window/smallWindows.tsx";
import { startPage } from "./window/start.ts";
import { createStartProgress } from "./window/startProgress.ts";

function draw(content: ReactNode): void {
  const root = document.getElementById("root");
  if (!root) throw new Error("The page has no root element.");
  // On the first render React clears whatever the root element held until then.
  createRoot(root).render(<AppErrorBoundary>{content}</AppErrorBoundary>);
}

async function openMainWindow(): Promise<void> {
  receiveMenuCommands();
  startPage();
  followShellNotices();
  saveBeforeLeaving();
  // The fleet starts from the stored sessions; without them the window still works.
  const tell = createStartProgress(document.getElementById("root"));
  // The three run side by side, and MainWindow is first rendered after all of them have finished.
  await Promise.all([initOrchestratorBaseUrl(), loadSessionsFromBridge(tell), bringBackTools()]);
  draw(
    <>
      <MainWindow />
      <WindowNotices />
    </>,
  );
}

/** Beside the main window, which has the sessions and the agents. */
async function openSmallWindow(Content: ComponentType): Promise<void> {
  startPage();
  await initOrchestratorBaseUrl();
  draw(
    <Suspense>
      <Content />
    </Suspense>,
  );
}

const smallWindow = smallWindowAt(location.hash);
await (smallWindow ? openSmallWindow(smallWindow) : openMainWindow());
