/** Nobody loses work to a key or a click: closing the window and quitting ask first. */
import type { RunningWork } from "../src/lib/bridgeTypes.ts";
import { nameCommands, tellUnsaved } from "../src/lib/format/runningCommands.ts";
import { LEFT_RUNNING_PATH } from "../src/lib/orchestratorApi.ts";
import { listen } from "./bridge.ts";
import type { Terminals } from "./ipc/pty.ts";
import type { MainWindow } from "./mainWindow.ts";
import type { CloseGuard, Platform } from "./platform/types.ts";

const SERVICE_PATIENCE_MS = 1000;
/** A page that isn't there by then may never show anything. */
const PAGE_PATIENCE_MS = 10_000;

/** Commands of agents that have done their work, such as a server that one has started. They end with the service. */
async function leftByAgents(service: string): Promise<string[]> {
  try {
    const signal = AbortSignal.timeout(SERVICE_PATIENCE_MS);
    const reply = await fetch(`${service}${LEFT_RUNNING_PATH}`, { signal });
    return reply.ok ? ((await reply.json()) as string[]) : [];
  } catch {
    return [];
  }
}

const TOO_LARGE = "An open file is too large to be kept: save it first, or what you wrote there is lost.";
const REFUSED =
  "What you wrote and didn't save would be lost: the disk doesn't take it, perhaps because it is full.";

const counted = (count: number, name: string) =>
  count > 0 ? [count === 1 ? `one ${name}` : `${count} ${name}s`] : [];

export function registerWorkGuard(
  platform: Platform,
  { getWindow, createWindow, saveTexts }: MainWindow,
  terminals: Terminals,
  service: string,
): void {
  let work: RunningWork = { agents: 0, commands: 0, pageCommands: [], texts: 0 };
  let question: Promise<boolean> | null = null;

  async function ask(isReload: boolean, ended: string[], lost: string[]): Promise<boolean> {
    const running = new Intl.ListFormat("en").format(ended);
    const isRunning = ended.length > 0;
    const leaves = isReload ? "the window reloads" : "Tarnwick closes";
    const stops = `If ${leaves} now, it stops ${running} in the middle of the work.`;
    const window = getWindow();
    window?.show();
    const answer = await platform.dialogs.message(window, {
      title: "Tarnwick",
      message: isRunning ? "Something is still running" : "What you wrote may be lost",
      detail: [...(isRunning ? [stops] : []), ...lost].join("\n"),
      // The first one has the focus, and the key that asked may be pressed twice.
      buttons: isRunning
        ? ["Keep Running", isReload ? "Stop and Reload" : "Stop and Close"]
        : ["Stay", "Leave"],
    });
    return answer === 1;
  }
  function askOnce(...about: Parameters<typeof ask>): Promise<boolean> {
    question ??= ask(...about).finally(() => {
      question = null;
    });
    return question;
  }
  async function findEnded(isPageGone = false): Promise<string[]> {
    const commands = await Promise.all([terminals.running(), leftByAgents(service)]);
    const ofPage = isPageGone ? [] : work.pageCommands;
    return [
      ...counted(work.agents, "agent"),
      ...counted(work.commands, "command"),
      ...(isPageGone ? [] : counted(platform.downloads(), "download")),
      ...nameCommands([...ofPage, ...commands.flat()]),
    ];
  }
  const guard: CloseGuard = async (isReload, unsaved) => {
    const [ended] = await Promise.all([
      // Whatever else runs goes on when the page is loaded anew.
      isReload ? nameCommands(work.pageCommands) : findEnded(),
      saveTexts(),
    ]);
    const isStored = isReload || (await platform.saveStorage());
    const texts = [...(work.texts > 0 ? [TOO_LARGE] : []), ...(isStored ? [] : [REFUSED])];
    const lost = [...texts, ...tellUnsaved(unsaved)];
    if (ended.length === 0 && lost.length === 0) return null;
    return () => askOnce(isReload, ended, lost);
  };

  let canAsk = true;
  platform.app.on("all-windows-closed", async (isAgreed) => {
    if (process.platform === "darwin") return;
    const ended = isAgreed || !canAsk ? [] : await findEnded(true);
    if (getWindow()) return;
    if (ended.length === 0) return platform.app.quit();
    // What runs outlives the window, so nothing is lost by asking afterwards.
    createWindow();
    const patience = setTimeout(() => {
      canAsk = false;
    }, PAGE_PATIENCE_MS);
    getWindow()?.on("loaded", () => {
      clearTimeout(patience);
      getWindow()?.setCloseGuard(guard);
    });
    const mayEnd = await askOnce(false, ended, []);
    clearTimeout(patience);
    canAsk = true;
    if (mayEnd) platform.app.quit();
  });

  // Each page tells of its work as soon as it is there.
  listen(platform.ipc, "window:setWork", (_event, sent) => {
    const { agents, commands, pageCommands, texts } = (sent ?? {}) as Partial<RunningWork>;
    work = {
      agents: Number(agents) || 0,
      commands: Number(commands) || 0,
      pageCommands: pageCommands ?? [],
      texts: Number(texts) || 0,
    };
    getWindow()?.setCloseGuard(guard);
  });
}
