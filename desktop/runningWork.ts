/** Nobody loses running work to a key or a click: closing the window and quitting ask first. */
import type { RunningWork } from "../src/lib/bridgeTypes.ts";
import { listen } from "./bridge.ts";
import type { HostWindow, Platform } from "./platform/types.ts";

export interface WorkGuard {
  /** How many commands run in the window's terminals. */
  setTerminalCommands(count: number): void;
}

const counted = (count: number, name: string) =>
  count > 0 ? [count === 1 ? `one ${name}` : `${count} ${name}s`] : [];

export function registerWorkGuard(platform: Platform, getWindow: () => HostWindow | null): WorkGuard {
  let work: RunningWork = { agents: 0, commands: 0 };
  let terminalCommands = 0;
  let question: Promise<boolean> | null = null;

  const describe = () =>
    [...counted(work.agents, "agent"), ...counted(work.commands + terminalCommands, "command")].join(" and ");

  /** Agents and the window's own commands go on while it is loaded anew. */
  async function ask(isReload: boolean): Promise<boolean> {
    const running = isReload ? counted(terminalCommands, "command").join() : describe();
    if (!running) return true;
    const window = getWindow();
    window?.show();
    const answer = await platform.dialogs.message(window, {
      title: isReload ? "Reload" : "Quit Tarnwick",
      message: "Something is still running",
      detail: isReload
        ? `Reloading ends the terminals, and with them ${running} in the middle of the work.`
        : `If Tarnwick closes now, it stops ${running} in the middle of the work.`,
      // The first one has the focus, and the key that asked may be pressed twice.
      buttons: ["Keep Running", isReload ? "Stop and Reload" : "Stop and Close"],
    });
    return answer === 1;
  }
  const mayClose = (isReload: boolean) => {
    question ??= ask(isReload).finally(() => {
      question = null;
    });
    return question;
  };
  const update = () => getWindow()?.setCloseGuard(describe() ? mayClose : null);

  listen(platform.ipc, "window:setWork", (_event, sent) => {
    const { agents, commands } = (sent ?? {}) as Partial<RunningWork>;
    work = { agents: Number(agents) || 0, commands: Number(commands) || 0 };
    update();
  });
  return {
    setTerminalCommands(count) {
      if (count === terminalCommands) return;
      terminalCommands = count;
      update();
    },
  };
}
